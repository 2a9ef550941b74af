import { openDialog } from "../kit/dialogs";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { isRecord, messageOf } from "../kit/records";
import { createTextDraftStore, DraftConflictError, type TextDraft, type TextDraftView } from "../store/draft-store";
import * as offlineStore from "../store/offline-store";
import { restoreContactCountry } from "./contact-countries";

/** Keeps an unfinished entry on the device: it survives a reload, a closed page and a save without a network. */

const scope = "chat";
/** Apart from every conversation: no message is ever sent from it. */
const target = "demo-contact-form-v1";
const texts = ["name", "phone", "email", "comment", "info"];
const fieldNames = ["id", "phone_country", ...texts];
const region = "__country_region";

type FormValues = Record<string, string>;

const fieldOf = (form: HTMLFormElement, name: string) =>
  form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement | null;

const countryOf = (form: HTMLFormElement) => fieldOf(form, "phone_country") as HTMLSelectElement | null;

function bodyOf(form: HTMLFormElement): string {
  const values = Object.fromEntries(fieldNames.map((name) => [name, fieldOf(form, name)?.value ?? ""]));
  return JSON.stringify({ ...values, [region]: countryOf(form)?.selectedOptions[0]?.dataset.region ?? "" });
}

function readBody(body: string): FormValues {
  const values: unknown = JSON.parse(body);
  if (!isRecord(values)) throw new Error("Сохранённый контакт повреждён.");
  return Object.fromEntries(
    Object.entries(values).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
  );
}

const hasText = (values: FormValues): boolean => texts.some((name) => values[name]);

function fillForm(form: HTMLFormElement, values: FormValues): void {
  for (const name of ["id", ...texts]) {
    const field = fieldOf(form, name);
    if (field) field.value = values[name] ?? "";
  }
  const country = countryOf(form);
  if (country) restoreContactCountry(country, values.phone_country ?? "", values[region] ?? "");
  form.hidden = !hasText(values);
}

/** A version that can't be read is none. */
function summaryOf({ body }: TextDraft): string | null {
  try {
    const values = readBody(body);
    return texts.flatMap((name) => values[name] || []).join(" · ") || "Пустая форма";
  } catch {
    return null;
  }
}

export interface ContactFormDraft {
  /** The device has what the form holds now. */
  settled: () => Promise<void>;
}

export async function bindContactFormDraft(
  form: HTMLFormElement,
  status: HTMLElement,
): Promise<ContactFormDraft | undefined> {
  const initial = bodyOf(form);
  const { owner, epoch } = await offlineStore.offlineIdentity();
  if (!owner || !form.isConnected) return undefined;
  const drafts = createTextDraftStore();
  let edits = 0;
  let isReady = false;
  let saved: string | null = null;
  let versions: HTMLElement | undefined;

  const isCurrent = async () => form.isConnected && (await offlineStore.offlineOwner()) === owner;
  const tell = (text: string) => {
    status.textContent = text;
  };

  async function save(): Promise<void> {
    const body = bodyOf(form);
    if (!isReady || !form.isConnected || body === saved) return;
    saved = body;
    try {
      if (await isCurrent()) await drafts.save(owner ?? "", scope, target, body, uuid(), epoch);
    } catch (error) {
      // the next edit tries again
      if (saved === body) saved = null;
      // who has closed the form has nothing left to lose
      if (form.hidden || !(await isCurrent().catch(() => false))) return;
      tell(`Черновик формы: ${messageOf(error)}`);
      if (error instanceof DraftConflictError) offerVersions();
    }
  }

  async function restore(version: TextDraft, current: TextDraftView, edit: number): Promise<boolean> {
    const view = await drafts.restore(owner ?? "", scope, target, version.revision, current.revision, epoch);
    if (edit !== edits || !form.isConnected) return false;
    fillForm(form, readBody(view.body));
    saved = bodyOf(form);
    return true;
  }

  async function openVersions(): Promise<void> {
    const edit = edits;
    const current = await drafts.inspect(owner ?? "", scope, target);
    if (!current || !(await isCurrent())) return;
    const rows = [current, ...current.conflicts].flatMap((version) => {
      const summary = summaryOf(version);
      return summary === null ? [] : [{ version, summary }];
    });
    const dialog =
      openDialog(html`<dialog class="sheet draft-versions" aria-label="Версии контакта"><h2>Версии контакта</h2>
      <p role="status"></p>
      ${rows.map(
        ({ summary }) => html`<section><div class="draft-text" dir="auto" tabindex="0">${summary}</div>
          <div class="dialog-actions"><button class="secondary" type="button" data-restore>Восстановить</button></div></section>`,
      )}
      <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
    for (const [index, button] of dialog.querySelectorAll<HTMLButtonElement>("[data-restore]").entries())
      button.onclick = async () => {
        const version = rows[index]?.version;
        if (!version || edit !== edits || !form.isConnected) return dialog.close();
        button.disabled = true;
        try {
          if (await restore(version, current, edit)) tell("Версия формы восстановлена. Другие копии сохранены.");
          dialog.close();
        } catch (error) {
          const line = dialog.querySelector("[role=status]");
          if (line) line.textContent = messageOf(error);
          button.disabled = false;
        }
      };
  }

  function offerVersions(): void {
    if (versions?.isConnected) return;
    versions = elementOf(html`<button class="text-button" type="button">Сохранённые версии формы</button>`);
    versions.onclick = () => openVersions().catch((error: unknown) => tell(messageOf(error)));
    status.after(versions);
  }

  let writing = Promise.resolve();
  const edited = () => {
    edits += 1;
    writing = save();
  };
  form.addEventListener("input", edited);
  form.addEventListener("change", edited);

  try {
    const draft = await drafts.read(owner, scope, target);
    saved = draft?.body ?? null;
    if (!(await isCurrent())) return undefined;
    if (edits === 0 && bodyOf(form) === initial && draft?.body) {
      fillForm(form, readBody(draft.body));
      if (!form.hidden) tell("Восстановлен незавершённый контакт.");
    }
    if (draft && draft.conflicts.length > 0) offerVersions();
  } catch (error) {
    tell(`Черновик формы недоступен: ${messageOf(error)}`);
    return undefined;
  }
  isReady = true;
  if (edits > 0 || bodyOf(form) !== initial) void save();
  // its fields are still full when it says that it is being reset
  form.addEventListener("reset", () => {
    edits += 1;
    writing = Promise.resolve().then(save);
  });
  window.addEventListener("pagehide", () => void save());
  return { settled: () => writing };
}
