import { changesOf } from "../forms/changes";
import { bindDraft, type KeptContent } from "../forms/draft-binding";
import { type FormFields, fillFields, readFields } from "../forms/form-fields";
import { isEditedForm } from "../kit/edited-forms";
import { elementsOf, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { sameData } from "../kit/same-data";
import type { ClaimedDevice } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import { createNoteDrafts, type NoteDraft, type NoteDraftValue } from "./note-drafts";
import type { Note } from "./note-records";

/** The draft of the form in which a note is written. An older one waits behind a button above the fields. */

export interface NoteDraftBindingOptions {
  /** The form has the fields `body`, `notebook`, `due`, `pinned` and `calendar`. */
  form: HTMLFormElement;
  owner: string;
  /** Null for a new note. */
  note: Note | null;
  /** The topic that the form was opened in. */
  notebook: string;
  getOwner: () => string | null;
  /** The lifetime of the dialog with the form. */
  life: Lifetime;
  drafts?: ReturnType<typeof createNoteDrafts>;
  device?: ClaimedDevice;
}

export function bindNoteDraft({
  form,
  owner,
  note,
  notebook,
  getOwner,
  life,
  drafts = createNoteDrafts(),
  device = offlineStore,
}: NoteDraftBindingOptions) {
  const target = { id: note?.id ?? null, notebook };
  const baseRevision = note?.revision ?? null;
  const [line, restore] = elementsOf(
    html`<small role="status"></small><button class="text-button" data-icon="refresh" type="button" hidden>Восстановить черновик</button>`,
  ) as [HTMLElement, HTMLButtonElement];
  form.prepend(line, restore);

  const shown: FormFields = note ? readFields(form) : {};
  const readNote = (): NoteDraftValue => ({
    ...(readFields(form) as Omit<NoteDraftValue, "baseRevision" | "shown">),
    baseRevision,
    shown,
  });

  function fillNote({ value }: NoteDraft): NoteDraftValue {
    const { baseRevision: _, shown: before, ...typed } = value;
    // everything else may have been changed on another device since
    const fields = { ...shown, ...changesOf<FormFields>(before, typed) } as FormFields;
    const { options } = form.elements.namedItem("notebook") as HTMLSelectElement;
    if (![...options].some((option) => option.value === fields.notebook))
      throw new Error("Папка черновика недоступна. Сначала выберите папку.");
    fillFields(form, fields);
    // the date field is shown or hidden when its box changes
    for (const box of form.querySelectorAll("[type=checkbox]"))
      box.dispatchEvent(new Event("change", { bubbles: true }));
    return value;
  }

  function showState([newest]: readonly NoteDraft[], isKept: boolean): void {
    restore.hidden = !newest;
    if (!newest) draft.say(isKept ? "Черновик сохранён на устройстве" : "");
    else if (newest.value.baseRevision === baseRevision) draft.say("Есть сохранённый черновик");
    else draft.say("Есть черновик прежней версии. Восстановление заменит поля этой формы.");
  }

  const draft = bindDraft<NoteDraftValue, NoteDraft>({
    form,
    owner,
    device,
    life,
    line,
    isCurrent: () => getOwner() === owner,
    drafts: {
      read: () => drafts.read(owner, target),
      save: (value, token, epoch) => drafts.save(owner, target, value, token, epoch),
      clear: (token, epoch) => drafts.clear(owner, token, epoch),
    },
    read: readNote,
    fill: fillNote,
    // a note needs a text or a file
    isWorthKeeping: ({ body }) => isEditedForm(form) && (body.trim() !== "" || Boolean(note?.media)),
    show: showState,
    title: "Черновики заметки",
    describe: ({ value: { body } }) => ({ text: body.slice(0, 200) }),
  });
  restore.onclick = draft.offerOthers;

  return {
    flush: draft.flush,

    /** Removes the draft when the queue has the note. A text that was changed since stays. */
    acknowledge: async ({ token, value }: KeptContent<NoteDraftValue>): Promise<boolean> =>
      sameData(value, readNote()) && draft.forget(token),
  };
}
