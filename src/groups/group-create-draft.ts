import { type FormDraft, type FormDraftOptions, openFormDraft } from "../forms/form-draft";
import { uuid } from "../kit/ids";
import { isRecord, messageOf } from "../kit/records";
import { DraftConflictError } from "../store/draft-store";

/** Keeps an unfinished community on the device, with the id under which it will be founded. */

const fieldNames = [
  ...(["requestId", "title", "topic", "format", "description", "rules", "access"] as const),
  ...(["country", "city", "district", "lat", "lng", "radius"] as const),
];

/** What the form holds, as texts. */
export type GroupForm = Partial<Record<(typeof fieldNames)[number], string>>;

const fieldOf = (form: HTMLFormElement, name: string) =>
  form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement | null;

export const valuesOf = (form: HTMLFormElement): GroupForm =>
  Object.fromEntries(fieldNames.flatMap((name) => (fieldOf(form, name) ? [[name, fieldOf(form, name)?.value]] : [])));

function fillForm(form: HTMLFormElement, values: GroupForm): void {
  for (const [name, value] of Object.entries(values)) {
    const field = fieldOf(form, name);
    if (field) field.value = value;
  }
}

function readGroupForm(value: unknown): GroupForm {
  if (!isRecord(value)) throw new Error("Сохранённый черновик группы требует проверки");
  return Object.fromEntries(
    fieldNames.flatMap((name) => (typeof value[name] === "string" ? [[name, value[name]]] : [])),
  );
}

export interface GroupDraftOptions extends Pick<FormDraftOptions<GroupForm>, "owner" | "store" | "isCurrent"> {
  /** Says how the draft does. */
  tell: (text: string) => void;
}

/** Fills the form with what was kept, and keeps what is typed into it from now on. */
export async function bindGroupCreateDraft(
  form: HTMLFormElement,
  { tell, isCurrent = () => form.isConnected, ...device }: GroupDraftOptions,
) {
  let draft: FormDraft<GroupForm> | undefined;
  let edits = 0;

  async function save(): Promise<void> {
    if (!draft) return;
    const edit = edits;
    const text = await draft.save(valuesOf(form)).then(() => "Черновик группы сохранён на устройстве", messageOf);
    if (edit === edits && isCurrent()) tell(text);
  }
  const edited = () => {
    edits += 1;
    void save();
  };
  form.addEventListener("input", edited);
  form.addEventListener("change", edited);

  draft = await openFormDraft<GroupForm>({
    ...device,
    isCurrent,
    scope: "group",
    target: "demo-new-group-form",
    maxLength: 10_000,
    read: readGroupForm,
    renew: (values) => ({ ...values, requestId: uuid() }),
    onRenewed: ({ requestId = "" }) => fillForm(form, { requestId }),
  });
  const { value, hasVersions } = draft;
  // whoever has begun to write meanwhile means what he writes
  if (edits > 0) void save();
  else if (value) {
    fillForm(form, value);
    tell(hasVersions ? "Есть отдельные версии черновика из другой вкладки" : "Черновик группы восстановлен");
  }

  const { versions, submit } = draft;
  return {
    versions,

    /** What stands in the form is kept beside it. */
    async restore(revision: string, expected: string): Promise<void> {
      // a letter typed now would belong to neither of the two
      form.inert = true;
      try {
        await draft.save(valuesOf(form)).catch((error: unknown) => {
          if (!(error instanceof DraftConflictError)) throw error;
        });
        const restored = await draft.restore(revision, expected);
        if (!isCurrent()) return;
        fillForm(form, restored);
        tell("Выбранная версия восстановлена. Предыдущая версия сохранена отдельно.");
      } finally {
        form.inert = false;
      }
    },

    /** Sends what stands in the form now. */
    submit: <Reply>(send: (values: GroupForm) => Promise<Reply>): Promise<Reply> => submit(valuesOf(form), send),
  };
}

export type GroupCreateDraft = Awaited<ReturnType<typeof bindGroupCreateDraft>>;
