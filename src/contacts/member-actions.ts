/*
 * Provides what a contact entry offers towards its person: sharing the entry, opening the
 * conversation, calling and sending a video. Apart from sharing, the actions go through forMember,
 * which clears the old status text, needs a matched member and shows failures as text. Calls and
 * videos work with the same PageMessages object. A video is prepared first, then its conversation
 * is looked up, and then the message is handed over for sending.
 */
import { onFileChosen } from "../kit/chosen-file";
import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { CallMode } from "../model/call-records";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { createContactCalls } from "./contact-calls";
import type { ContactActions } from "./contact-menu";
import type { ContactsPage } from "./contacts-page";
import { findMemberChat, openMemberChat } from "./member-chat";
import { createPageMessages, type PageMessages } from "./page-messages";
import { shareContact } from "./share-contact";

const longestSeconds = 300;

/** Sends a video from this device to a member without opening the conversation. */
function createVideoSending({ api, tell }: Pick<ContactsPage, "api" | "tell">, messages: PageMessages) {
  const chooser = elementOf(html`<input type="file" accept="video/*" hidden>`) as HTMLInputElement;
  document.body.append(chooser);
  let isPreparing = false;

  async function prepareVideo(file: File): Promise<File> {
    const { prepareAttachment } = await onDemand(import("../media/video"));
    const video = await prepareAttachment(file, longestSeconds);
    // The accept attribute is only a hint for the file dialog, so the type is checked on the
    // prepared file.
    if (!video.type.startsWith("video/")) throw new Error("Выберите видео");
    return video;
  }

  async function sendVideo(file: File, peer: string, name: string): Promise<void> {
    isPreparing = true;
    try {
      tell("Подготавливаем видео…");
      const video = await prepareVideo(file);
      // The target is the id of the conversation, not of the member; if there is none yet, this
      // starts one.
      const target = await findMemberChat({ api }, peer);
      const id = uuid();
      const message = { id, revision: id, scope: "chat", target, chatName: name, body: "", file: video } as const;
      tell("Отправляем видео…");
      // The promise is kept without awaiting it, so that isPreparing can be cleared and another
      // video chosen while this one still waits for the server.
      const sent = messages.send(message, tell);
      isPreparing = false;
      tell((await sent) ? "Видео отправлено в QUILBA." : "Отправка видео отменена.");
    } finally {
      isPreparing = false;
    }
  }

  return (peer: string, name: string): void => {
    if (isPreparing) {
      tell("Подождите, предыдущее видео ещё подготавливается.");
      return;
    }
    // One file input serves all entries, so the peer and name are bound just before it opens.
    // Failures are caught here, because forMember has already returned when a file is chosen.
    onFileChosen(chooser, (file) => sendVideo(file, peer, name).catch((error: unknown) => tell(messageOf(error))));
    chooser.click();
  };
}

/** The actions that lead from an entry to the person: conversations and calls. */
export function createMemberActions(page: ContactsPage): ContactActions {
  const { owner, tell } = page;
  const messages = createPageMessages(owner);
  const calls = createContactCalls(page, messages);
  const sendVideo = createVideoSending(page, messages);
  // loaded at once to receive calls while the page is open; if it fails, pressing a call button tries again
  calls.ready().catch(unheard);

  const forMember =
    (act: (member: AddressBookMatch, name: string) => unknown) =>
    async ({ name }: AddressBookContact, match: AddressBookMatch | undefined): Promise<void> => {
      // removes the text about the last action
      tell("");
      try {
        // Without a match, nothing happens beyond clearing the text. The await brings rejected
        // promises into the catch as well as direct throws.
        if (match) await act(match, name);
      } catch (error) {
        tell(messageOf(error));
      }
    };
  const call = (mode: CallMode) =>
    forMember(({ member, canCall }, name) =>
      canCall
        ? calls.call(member, name, mode)
        : tell("Контакт не разрешил входящие звонки. Можно написать ему в QUILBA."),
    );

  return {
    share: (contact) => shareContact(page, contact),
    write: forMember(({ member }) => {
      tell("Открываем…");
      return openMemberChat(page, member);
    }),
    audioCall: call("audio"),
    videoCall: call("video"),
    sendVideo: forMember(({ member }, name) => sendVideo(member, name)),
  };
}
