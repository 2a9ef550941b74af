/*
 * Loads the current text and its copies once, shows them, and works with that snapshot until the
 * dialog closes. One click handler reads the data attributes of the pressed button and sends a
 * restore or a deletion through `act`, which locks the buttons, waits for the store and then runs
 * the follow-up on the screen. Meanwhile input, page changes and `pagehide` trigger a check that
 * closes the dialog once the edited revision or the conversation is another one. One lifetime owns
 * the listeners, the observer and the element, and ends with the dialog.
 */
import { openDialog } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { ChatScope } from "../model/chat-address";
import { discardDraftVersion, inspectDraftVersions, restoreDraftVersion, type TextDraftView } from "./draft-store";

/**
 * Lets the user choose which saved text goes into the message field. The dialog closes as soon as the draft changes.
 */

export interface DraftVersionsOptions {
  document?: Document;
  owner: string;
  scope: ChatScope;
  target: string;
  /** Whether the screen that opened the dialog still shows the same conversation of the same account. */
  isCurrent: () => boolean;
  /** The revision that is being edited now. */
  getRevision: () => string | null | undefined;
  onRestore: (draft: TextDraftView) => void;
  /**
   * Gets the number of copies left after a deletion, 0 when the last one went.
   */
  onCopiesChanged?: (count: number) => void;
  notice: (text: string) => void;
}

const discardButton = (revision: string): Markup =>
  html`<button class="secondary danger" type="button" data-discard="${revision}">Удалить эту копию</button>`;

/**
 * The placeholder is only shown: a version is used by its revision, so an empty text is restored
 * as empty.
 */
const section = (title: string, body: string, revision: string, discard?: Markup): Markup => html`<section>
  <h3>${title}</h3>
  <div class="draft-text" dir="auto" tabindex="0">${body || "Пустой текст"}</div>
  <div class="dialog-actions"><button class="secondary" type="button" data-use="${revision}">Использовать эту версию</button>${discard}</div>
</section>`;

const dialogMarkup = ({ body, revision, conflicts }: TextDraftView): Markup =>
  html`<dialog class="sheet draft-versions" aria-label="Сохранённые версии черновика">
  <h2>Версии черновика</h2>
  <p>Выберите текст для поля сообщения. При выборе другой версии текущая сохранится в этом списке.</p>
  <p class="draft-status" role="status"></p>
  ${section("Текущий сохранённый текст", body, revision)}
  ${conflicts.map((copy, index) =>
    section(`Отдельная версия ${index + 1}`, copy.body, copy.revision, discardButton(copy.revision)),
  )}
  <button type="button" data-close aria-label="Закрыть">Закрыть</button>
</dialog>`;

/** Gives undefined when there was nothing to choose, and so no dialog. */
export async function openDraftVersions({
  document: page = document,
  owner,
  scope,
  target,
  isCurrent,
  getRevision,
  onRestore,
  onCopiesChanged,
  notice,
}: DraftVersionsOptions): Promise<HTMLDialogElement | undefined> {
  // Taken before the first wait, so that typing while the versions load is noticed and no dialog
  // opens for an outdated draft.
  const edited = getRevision();
  const isSameDraft = () => isCurrent() && getRevision() === edited;
  const draft = await inspectDraftVersions(owner, scope, target);
  if (!isSameDraft()) return undefined;
  if (!draft) {
    notice("Сохранённых версий пока нет");
    return undefined;
  }

  const dialog = openDialog(dialogMarkup(draft));
  const life = createLifetime();
  const isValid = () => dialog.isConnected && isSameDraft();
  let busy = false;

  // The browser fires a dialog's close event later, so the lifetime is ended here at once; closing
  // with Escape reaches it through that event instead.
  function close(): void {
    dialog.close();
    life.end();
  }

  function say(text: string): void {
    const status = dialog.querySelector(".draft-status");
    if (status) status.textContent = text;
  }

  /** Runs the function that `work` answers, if the dialog is still about the same draft then. */
  async function act(work: () => Promise<() => void>): Promise<void> {
    // Set before the first wait, so a second click is ignored from the moment the first one is
    // handled.
    busy = true;
    const buttons = dialog.querySelectorAll("button");
    for (const button of buttons) button.disabled = true;
    try {
      const finish = await work();
      // A dialog that closed meanwhile doesn't undo the stored change; only the follow-up on the
      // screen is left out.
      if (isValid()) finish();
    } catch (error) {
      if (isValid()) say(messageOf(error));
    } finally {
      busy = false;
      if (dialog.isConnected) for (const button of buttons) button.disabled = false;
    }
  }

  const use = (revision: string, shown: TextDraftView) =>
    act(async () => {
      // The shown revision goes along: if it was "main" and another window has since saved
      // "newer", the store throws and `act` shows the message.
      const restored = await restoreDraftVersion(owner, scope, target, revision, shown.revision);
      return () => {
        onRestore(restored);
        close();
      };
    });

  const discard = (revision: string, shown: TextDraftView) =>
    act(async () => {
      const left = await discardDraftVersion(owner, scope, target, revision, shown.revision);
      return () => {
        onCopiesChanged?.(left.conflicts.length);
        close();
        notice("Отдельная копия удалена");
      };
    });

  life.listen(dialog, "click", ({ target: pressed }) => {
    const button = pressed instanceof Element ? pressed.closest("button") : null;
    if (!button || busy) return;
    const { use: chosen, discard: unwanted } = button.dataset;
    // Closing comes before the validity check, so it works for an outdated draft too, but not
    // while an action runs.
    if (button.matches("[data-close]")) close();
    else if (!isValid()) return;
    else if (chosen !== undefined) void use(chosen, draft);
    else if (unwanted === undefined) return;
    else if (button.matches("[data-armed]")) void discard(unwanted, draft);
    else {
      // The first press only arms this button; the attribute makes its next press match
      // `[data-armed]` and delete. Each copy is armed on its own.
      button.dataset.armed = "";
      button.textContent = "Подтвердить удаление копии";
      say("Будет удалена только эта отдельная версия текста. Текущий черновик останется.");
    }
  });
  life.listen(dialog, "close", life.end);
  life.own(() => dialog.remove());

  const check = () => {
    if (!isValid()) close();
  };
  // The conversation or the revision can change without an input event, so changes of the page
  // prompt the check as well.
  const changes = new MutationObserver(check);
  changes.observe(page.body, { childList: true, characterData: true, subtree: true });
  life.own(() => changes.disconnect());
  // Capturing at the document sees the input even when a handler further down stops it.
  life.listen(page, "input", check, { capture: true });
  if (page.defaultView) life.listen(page.defaultView, "pagehide", check);
  return dialog;
}
