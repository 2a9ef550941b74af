/*
 * Connects the form of a new community with a draft kept on the device. The fields are read into
 * plain texts, checked again when they come back from the store, and written into the form by
 * name. The hidden requestId is one of these values, so a restored draft brings its id back too.
 */
import type { FormDraftOptions } from "../forms/form-draft";
import { type KeptFields, keepFields } from "../forms/kept-fields";
import { uuid } from "../kit/ids";
import { isRecord, messageOf } from "../kit/records";

/** Keeps an unfinished community on the device, with the id under which it will be founded. */

const fieldNames = [
  ...(["requestId", "title", "topic", "format", "description", "rules", "access"] as const),
  ...(["country", "city", "district", "lat", "lng", "radius"] as const),
];

/** The values of the form, as texts. */
export type GroupForm = Partial<Record<(typeof fieldNames)[number], string>>;

const fieldOf = (form: HTMLFormElement, name: string) =>
  form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement | null;

/**
 * A name without a field in the form gets no entry, so a form with just requestId, title and
 * description gives three texts, not thirteen.
 */
const valuesOf = (form: HTMLFormElement): GroupForm =>
  Object.fromEntries(fieldNames.flatMap((name) => (fieldOf(form, name) ? [[name, fieldOf(form, name)?.value]] : [])));

function fillForm(form: HTMLFormElement, values: GroupForm): void {
  for (const [name, value] of Object.entries(values)) {
    const field = fieldOf(form, name);
    if (field) field.value = value;
  }
  // the map has to show the restored point
  fieldOf(form, "lat")?.dispatchEvent(new Event("territory-restored", { bubbles: true }));
}

/**
 * Drops unknown names and values that are not texts; only something that is no record at all is
 * refused.
 */
function readGroupForm(value: unknown): GroupForm {
  if (!isRecord(value)) throw new Error("Сохранённый черновик группы требует проверки");
  return Object.fromEntries(
    fieldNames.flatMap((name) => (typeof value[name] === "string" ? [[name, value[name]]] : [])),
  );
}

export interface GroupDraftOptions extends Pick<FormDraftOptions<GroupForm>, "owner" | "store" | "isCurrent"> {
  /** Shows whether the draft is saved. */
  tell: (text: string) => void;
}

export type GroupCreateDraft = KeptFields<GroupForm>;

export async function bindGroupCreateDraft(
  form: HTMLFormElement,
  { tell, ...device }: GroupDraftOptions,
): Promise<GroupCreateDraft> {
  const draft = await keepFields<GroupForm>(form, {
    ...device,
    scope: "group",
    target: "demo-new-group-form",
    maxLength: 10_000,
    read: readGroupForm,
    // The texts are carried over but the id is not, or the renewed draft would go out under the id
    // of the earlier one.
    renew: (values) => ({ ...values, requestId: uuid() }),
    // Passes the id alone, so that what stands in the other fields is left as it is.
    onRenewed: ({ requestId = "" }) => fillForm(form, { requestId }),
    valuesOf,
    fillForm,
    onSaved: (failure) => tell(failure ? messageOf(failure) : "Черновик группы сохранён на устройстве"),
  });
  if (draft.isRestored)
    tell(draft.hasVersions ? "Есть отдельные версии черновика из другой вкладки" : "Черновик группы восстановлен");
  return draft;
}
