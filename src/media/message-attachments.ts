/*
 * Opens the dialog for adding something to a message and routes each of its buttons to a file
 * picker, the camera, a form elsewhere in the app, or a view inside the dialog. Every press takes
 * a new ticket, and slow work checks its ticket before it touches the dialog, so a late answer
 * can't disturb a newer choice. The camera, the tickets and the mounted view are tied to one
 * lifetime that ends when the dialog closes. Forms are reached through events on the document,
 * which the section's listeners turn into app actions.
 */
import type { App } from "../app/app";
import { announce } from "../kit/announce";
import { closeWhenGone, openDialog } from "../kit/dialogs";
import { fill, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import { createTickets, type Ticket } from "../kit/ticket";
import { type AttachmentCameraOptions, createAttachmentCamera } from "./attachment-camera";
import { type AttachmentItem, attachmentMenuMarkup, contactDraft } from "./attachment-menu";
import { findAttachmentTarget } from "./attachment-target";
import { mountChatLocation } from "./chat-location";

interface AttachmentContactsOptions {
  api: App["api"];
  view: HTMLElement;
  tell: (text: string) => void;
  isCurrent: () => boolean;
  onChosen: (contact: Record<string, unknown>) => void;
}

/**
 * Anything but an array counts as an empty book, and entries without a non-empty name are dropped.
 * Phone and email are not checked here; contactDraft throws if they are unusable.
 */
const readContacts = (reply: unknown): Record<string, unknown>[] =>
  Array.isArray(reply) ? reply.filter(isRecord).filter(({ name }) => typeof name === "string" && name) : [];

/**
 * The line breaks keep the end of one field from running into the next, and join turns a missing
 * field into empty text.
 */
const searchable = ({ name, phone, email }: Record<string, unknown>) => foldText([name, phone, email].join("\n"));

/** Lets the user choose somebody from the address book. */
async function showContacts({ api, view, tell, isCurrent, onChosen }: AttachmentContactsOptions): Promise<void> {
  fill(view, html``);
  tell("Загружаем контакты…");
  const contacts = readContacts(await api("address-book"));
  // Another button may have been pressed during the request, and its view must not be overwritten.
  if (!isCurrent()) return;
  const isEmpty = contacts.length === 0;
  const search = html`<div class="inbox-search"><input type="search" placeholder="Найти контакт" aria-label="Найти контакт" autocomplete="off"></div>`;
  fill(
    view,
    html`${!isEmpty && search}<div class="attach-contacts">${contacts.map(
      ({ name }) => html`<button class="choice" type="button">${String(name)}</button>`,
    )}<p${!isEmpty && html` hidden`}>Контактов не найдено</p></div>`,
  );
  tell(isEmpty ? "" : "Выберите контакт. Имя, телефон и почта добавятся в черновик; отправка — стрелкой.");

  // Rows, contacts and search texts share one index. Searching only hides rows and does not
  // reorder or remove them, so the index stays valid.
  const rows = [...view.querySelectorAll<HTMLElement>(".choice")];
  const field = view.querySelector("input");
  const nobody = view.querySelector("p");
  const texts = contacts.map(searchable);
  if (field)
    field.oninput = () => {
      const isFound = createTextSearch(field.value);
      for (const [index, row] of rows.entries()) row.hidden = !isFound(texts[index] ?? "");
      if (nobody) nobody.hidden = rows.some((row) => !row.hidden);
    };
  for (const [index, row] of rows.entries())
    row.onclick = () => {
      const contact = contacts[index];
      if (contact) onChosen(contact);
    };
}

export interface AttachmentMenuOptions extends Pick<App, "api">, Pick<AttachmentCameraOptions, "recovery"> {}

/** The dialog "Прикрепить" with everything that can be added to a message. */
export function openAttachmentMenu({ api, recovery }: AttachmentMenuOptions): void {
  const target = findAttachmentTarget();
  if (!target) return;
  const dialog = openDialog(attachmentMenuMarkup());
  const life = createLifetime();
  // Covers every way of closing, since the browser fires this event for all of them.
  life.listen(dialog, "close", life.end);
  const part = partsOf(dialog);
  const tell = (text: string) => {
    part(":scope > [role=status]").textContent = text;
  };
  const camera = createAttachmentCamera({ dialog, life, target, tell, recovery });

  function choose(accept: string): void {
    dialog.close();
    // The target was checked above, but the type checker does not carry that into a hoisted
    // function, hence the `?.`.
    target?.choose(accept);
  }

  /** Polls, events and live positions have forms of their own. */
  function openForm(event: keyof typeof formActions): void {
    dialog.close();
    announce(document, event);
  }

  /** Adds text to the message that is being written, without sending it. */
  function addText(text: () => string): void {
    // The text comes as a function so that an error from building it is caught here too. On any
    // failure the dialog stays open and shows the reason.
    try {
      if (!target?.addText(text())) throw new Error("Сообщение слишком длинное. Сначала отправьте текущий текст.");
      dialog.close();
    } catch (error) {
      tell(messageOf(error));
    }
  }

  let closeView = (): void => undefined;
  // The wrapper reads the variable only when the dialog ends, so it reaches the view mounted last.
  life.own(() => closeView());

  const choices = createTickets(() => life.ended);
  const items: Record<AttachmentItem, (choice: Ticket) => void | Promise<void>> = {
    gallery: () => choose("image/*,video/*"),
    photo: () => camera.open("photo"),
    video: () => camera.open("video"),
    doc: () => choose(""),
    emoji() {
      dialog.close();
      target.openStickers();
    },
    poll: () => openForm("quilba-create-poll"),
    event: () => openForm("quilba-create-event"),
    contact({ isCurrent }) {
      camera.stop();
      return showContacts({
        api,
        view: part("[data-view]"),
        tell,
        isCurrent,
        onChosen: (person) => addText(() => contactDraft(person)),
      });
    },
    location() {
      camera.stop();
      tell("");
      // Keeps what ends the location view. It is not reset after use, so it may run again at later
      // presses and at closing.
      closeView = mountChatLocation(part("[data-view]"), {
        api,
        append: (text) => addText(() => text),
        shareLive: () => openForm("quilba-share-live-location"),
        isCurrent: target.isCurrent,
      });
    },
  };
  let busy: HTMLElement | null = null;
  // At most one button is busy; the previous one is freed first. The attribute alone does not
  // block clicks, so the click handler compares the button itself.
  function setBusy(button: HTMLElement | null): void {
    if (busy) busy.ariaDisabled = null;
    busy = button;
    if (busy) busy.ariaDisabled = "true";
  }
  for (const [name, act] of Object.entries(items)) {
    const button = part(`[data-${name}]`);
    button.onclick = async () => {
      if (button === busy) return;
      setBusy(button);
      closeView();
      // Taking a ticket outdates the previous choice, whose late errors are then dropped and whose
      // end leaves the busy mark alone.
      const choice = choices.take();
      try {
        await act(choice);
      } catch (error) {
        if (choice.isCurrent()) tell(messageOf(error));
      } finally {
        // if another button was pressed meanwhile, that one is busy now
        if (choice.isCurrent()) setBusy(null);
      }
    };
  }

  // Fired when the user dismisses the dialog, for instance with Escape, but not by dialog.close().
  dialog.addEventListener("cancel", (event) => {
    // a running film is finished and attached first, and then closes the dialog
    if (camera.finish()) event.preventDefault();
  });
  // after a change of screen or conversation there is nothing to attach to
  closeWhenGone(dialog, target.isCurrent);
}

/** The action of the app behind each of these events. */
const formActions = {
  "quilba-create-poll": "createPoll",
  "quilba-create-event": "createEvent",
  "quilba-share-live-location": "shareLiveLocation",
} as const;

/**
 * Call it once per app: each call adds further listeners to the document, and a second set would
 * press every action twice.
 */
export function openSection(app: App) {
  for (const [event, action] of Object.entries(formActions))
    document.addEventListener(event, () => {
      // Nobody awaits an event listener, so a failed action has to be reported from here.
      app.press({ [action]: "" }).catch((error: unknown) => app.notice(messageOf(error)));
    });
  return { actions: { attach: () => openAttachmentMenu({ api: app.api }) } };
}
