/*
 * Keeps a form's topic and text as a draft on the device and turns them into a mailto link. Input
 * and submit share one save routine, which works through a queue and drops a save that newer
 * typing has overtaken. A counter of edits ties the parts together: a step that comes back after a
 * wait changes the text or the status only if the counter still has the number it began with. The
 * stored draft is read from the start, but the handlers are set before its end is awaited, so
 * typing meanwhile is not lost.
 */
import { FieldError, showFieldError } from "../forms/field-error";
import { followSaving } from "../forms/kept-mark";
import { openVersions } from "../forms/version-list";
import { createChain } from "../kit/chain";
import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import {
  createSuggestionDraftStore,
  longestSuggestion,
  type SuggestionDevice,
  type SuggestionKind,
  type SuggestionView,
  suggestionKinds,
} from "./suggestion-drafts";

/** The letter to the support: the person's own mail program sends it. */
export function suggestionEmail(kind: string, text: string, address: string = __OPERATOR__.supportMail): string {
  if (!suggestionKinds.some((one) => one === kind)) throw new Error("Выберите тему");
  const body = text.trim();
  // The limits hold for the trimmed text: four letters between spaces are refused, five pass.
  if (body.length < 5 || body.length > longestSuggestion)
    throw new Error(`Опишите пожелание: от 5 до ${longestSuggestion} символов`);
  // Both parts are encoded, or a character of the text could end its field: "a&b" has to arrive as
  // "a%26b".
  return `mailto:${address}?subject=${encodeURIComponent(`QUILBA — ${kind}`)}&body=${encodeURIComponent(body)}`;
}

export interface SuggestionFormOptions {
  /** Holds a form with `kind`, `text` and a status line. */
  root: HTMLElement;
  owner: string;
  store: SuggestionDevice & Pick<OfflineStore, "offlineEpoch">;
  /**
   * Asked again after waits, because the form may have lost its place or its owner by then.
   */
  isCurrent: () => boolean;
  openEmail: (link: string) => void;
}

const conflictText = "В другом окне есть новый черновик. Ваша версия сохранена отдельно — откройте «Другие версии».";
const copyText = "Скопируйте текст перед выходом.";

const mostPreview = 240;

/** Keeps what is being written on the device. Resolves when the stored text stands in the form. */
export async function mountSuggestionForm({
  root,
  owner,
  store,
  isCurrent,
  openEmail,
}: SuggestionFormOptions): Promise<void> {
  const part = partsOf(root);
  const form = part<HTMLFormElement>("form");
  const [kind, text] = [part<HTMLSelectElement>("[name=kind]"), part<HTMLTextAreaElement>("[name=text]")];
  const status = part("[role=status]");
  const versions = elementOf(html`<button class="secondary" type="button" hidden>Другие версии</button>`);
  form.after(versions);

  const drafts = createSuggestionDraftStore({ store, owner, epoch: store.offlineEpoch() });
  // Each save awaits this same promise, so when the reading fails, the saves fail too and the
  // status asks the person to copy the text.
  const reading = drafts.read();
  const queue = createChain();
  let edits = 0;
  /** The stored text came when another one stood in the form already: nobody has seen it. */
  let isUnseen = false;

  const currentValue = () => ({ kind: kind.value as SuggestionKind, text: text.value.slice(0, longestSuggestion) });
  const isLatest = (edit: number) => isCurrent() && edit === edits;

  function showVersions(view: SuggestionView | null): void {
    const count = view?.copies.length ?? 0;
    versions.hidden = count === 0;
    versions.textContent = `Другие версии (${count})`;
  }

  function fillIn(view: SuggestionView): void {
    kind.value = view.kind;
    text.value = view.text;
  }

  /** Tells the outcome, unless something newer has been typed since. */
  async function saveDraft(told: { saved?: string; conflict: string }): Promise<void> {
    // Number and value are taken together, before the queue. Two quick inputs make 1 and 2: if the
    // first job gets its turn only after the second input, it sees 1 against 2, returns null and
    // writes nothing.
    const edit = edits;
    const value = currentValue();
    try {
      const saving = queue(async () => {
        await reading;
        // the next save in the queue has a newer text
        if (edit !== edits) return null;
        const saved = await drafts.save(value, { keepsCurrent: isUnseen });
        // Cleared only after a save that succeeded; after a failure the next one passes the same
        // flag again.
        isUnseen = false;
        return saved;
      });
      const done = await followSaving(form, saving);
      if (!done || !isLatest(edit)) return;
      showVersions(done.row);
      if (done.conflict) status.textContent = told.conflict;
      else if (told.saved) status.textContent = told.saved;
    } catch (error) {
      if (isLatest(edit)) status.textContent = `${messageOf(error, "Черновик не сохранён.")} ${copyText}`;
    }
  }

  form.oninput = () => {
    if (!isCurrent()) return;
    edits += 1;
    status.textContent = "Сохраняем черновик…";
    void saveDraft({ saved: "Черновик сохранён на устройстве", conflict: conflictText });
  };

  form.onsubmit = (event) => {
    event.preventDefault();
    if (!isCurrent()) return;
    try {
      // The link comes first: a text that is refused throws here, before anything is saved or
      // opened.
      const link = suggestionEmail(kind.value, text.value);
      void saveDraft({ conflict: `Для отправки нажмите «Отправить» в почтовой программе. ${conflictText}` });
      openEmail(link);
      // Set after the call, yet a conflict can still replace it, since the save reports only after
      // a wait.
      status.textContent = "Открываем почтовую программу. Нажмите «Отправить» в письме. Черновик здесь сохранится.";
    } catch (error) {
      showFieldError(new FieldError(messageOf(error), text), form);
    }
  };

  function chooseVersion(view: SuggestionView): void {
    const edit = edits;
    const copies = view.copies.map(({ id, kind, text }) => ({
      revision: id,
      text: `${kind}: ${text.slice(0, mostPreview)}`,
      async remove() {
        const left = await drafts.remove(id);
        if (isCurrent() && left) showVersions(left);
      },
    }));
    openVersions("Версии пожелания", copies, async (id) => {
      if (!isLatest(edit)) return;
      const restored = await drafts.restore(id, view);
      if (!isLatest(edit) || !restored) return;
      // A restored version counts as an edit, so saves that still wait with the earlier text are
      // dropped. Setting the fields from code fires no input event and starts no save.
      edits += 1;
      fillIn(restored);
      showVersions(restored);
      status.textContent = "Версия восстановлена. Предыдущий текст сохранён отдельно.";
    });
  }

  versions.onclick = async () => {
    const edit = edits;
    try {
      // Goes through the queue so that the saves before it are done when the copies are listed.
      const view = await queue(() => drafts.inspect());
      if (isLatest(edit) && view) chooseVersion(view);
    } catch (error) {
      if (isLatest(edit)) status.textContent = messageOf(error);
    }
  };

  try {
    const view = await reading;
    // This await was registered before any save could wait for the same promise, so the flag is
    // set before those saves go on.
    isUnseen = edits > 0;
    if (!isLatest(0)) return;
    showVersions(view);
    if (view) fillIn(view);
  } catch (error) {
    reportFault(error);
    if (isLatest(0))
      status.textContent = "Черновик не удалось восстановить. Можно написать пожелание и открыть письмо.";
  }
}
