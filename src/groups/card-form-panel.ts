/*
 * Runs the dialog in which a new card is written, whatever its kind: the caller supplies the
 * texts, the fields and the draft. The panel opens at once, the draft is loaded, and then the form
 * is drawn with the saved versions to choose from. Typing saves the draft, and sending hands it
 * over to the server and closes the panel. Since the user may leave during any wait, isCurrent is
 * asked again before the panel is touched.
 */
import type { App } from "../app/app";
import type { FormDraft } from "../forms/form-draft";
import { followSaving } from "../forms/kept-mark";
import { tellWhenLeft } from "../forms/left-form";
import { versionList } from "../forms/version-list";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { openChatPanel } from "./chat-panel";

export interface CardForm<Draft extends object> {
  title: string;
  /** The path below /api/. */
  path: string;
  texts: { opening: string; notOpened: string; restored: string; versions: string; unconfirmed: string };
  openDraft: (place: ChatAddress & { owner: string; isCurrent: () => boolean }) => Promise<FormDraft<Draft>>;
  /** The label by which the user recognises a saved version. */
  nameOf: (draft: Draft) => string;
  draw: (frame: CardFormFrame<Draft>) => HTMLFormElement;
}

export interface CardFormFrame<Draft> {
  /**
   * Null when the device has no draft to start from.
   */
  initial: Draft | null;
  isCurrent: () => boolean;
  cancel: () => void;
  onDraftChange: (draft: Draft) => Promise<unknown>;
  /** Creates the card. The device keeps `draft` until the server has confirmed it. */
  send: (draft: Draft, card: object) => Promise<void>;
}

/** Opens the dialog for a new card in the open conversation, such as a poll or an event. */
export async function openCardForm<Draft extends object>(app: App, form: CardForm<Draft>): Promise<void> {
  const { state } = app;
  const owner = app.getOwner();
  const row = state.chats.find(({ id }) => id === state.chat);
  // Without an account or an open conversation nothing happens, not even a message.
  if (!owner || !row) return;
  // Fixed at the opening, so the card goes to this conversation whatever is chosen later.
  const address: ChatAddress = { scope: row.scope, target: row.id };
  const panel = openChatPanel(app, {
    title: form.title,
    content: html`<p class="hint" role="status">${form.texts.opening}</p>`,
    owner,
    chat: row.id,
  });
  const { root, isCurrent } = panel;

  // Runs again after a version is restored and then builds the whole form anew from the draft.
  async function drawForm(draft: FormDraft<Draft>): Promise<void> {
    const versions = await draft.versions();
    if (!isCurrent()) return;
    const initial = draft.value;
    // A single version is offered only if the draft reports hasVersions; two or more are always
    // offered.
    const hasChoice = versions.length > 1 || (draft.hasVersions && versions.length > 0);
    const status = elementOf(html`<p class="hint" role="status">${initial && form.texts.restored}</p>`);
    const choice = versionList({
      hint: form.texts.versions,
      versions: versions.map(({ revision, value, isCurrent }) => ({
        revision,
        label: `Восстановить: ${form.nameOf(value)}`,
        remove: isCurrent ? undefined : () => draft.remove(revision),
      })),
      // The draft takes over the version first, because drawForm reads its value and its versions
      // again.
      async restore(revision) {
        await draft.restore(revision);
        await drawForm(draft);
      },
      tell: (text) => status.replaceChildren(text),
    });
    const lock = () => {
      choice.disabled = true;
    };
    // The form must not report a change while it is being drawn: onDraftChange uses the finished
    // fields, which exist only after draw has returned.
    const fields = form.draw({
      initial,
      isCurrent,
      cancel: panel.close,
      async onDraftChange(value) {
        // other versions can only be restored before something new is typed
        lock();
        await followSaving(fields, draft.save(value));
      },
      async send(value, card) {
        // Throws instead of returning, so that the form doesn't take the card for sent.
        if (!isCurrent()) throw new Error("Переписка изменилась");
        lock();
        // The address and the action come last, so fields of the same name in the card can't
        // replace them.
        const body = { ...card, ...address, action: "create" };
        // If this fails, nothing is sent.
        await draft.takeOver(value);
        const place = { isCurrent, notice: app.notice, text: form.texts.unconfirmed };
        await tellWhenLeft(() => draft.submit(value, () => app.api(form.path, body, owner)), place);
        // The card exists by now, but a user who has gone elsewhere must not have the view
        // changed.
        if (!isCurrent()) return;
        panel.close();
        await app.press({ newestMessages: "" });
      },
    });
    root.replaceChildren(status, ...(hasChoice ? [choice] : []), fields);
  }

  try {
    const draft = await form.openDraft({ ...address, owner, isCurrent });
    if (isCurrent()) await drawForm(draft);
  } catch (error) {
    // A failure to open the draft or to draw it the first time takes the place of the opening
    // text; once the user has left, it is dropped.
    if (isCurrent())
      root.replaceChildren(
        elementOf(html`<p class="form-error error" role="alert">${form.texts.notOpened}${messageOf(error)}</p>`),
      );
  }
}
