/*
 * Lets the user choose a video, prepares it, finds the chat with the member and passes the message
 * to `messages.send`. All calls of the returned function share one hidden file input and the
 * `isPreparing` flag, which turns away a new choice while a video is being prepared.
 */
import { onFileChosen } from "../kit/chosen-file";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { ContactsPage } from "./contacts-page";
import { findMemberChat } from "./member-chat";
import type { PageMessages } from "./page-messages";

const longestSeconds = 300;

/** Sends a member a video of this device, without a way through their conversation. */
export function createVideoSending({ api, tell }: Pick<ContactsPage, "api" | "tell">, messages: PageMessages) {
  const chooser = elementOf(html`<input type="file" accept="video/*" hidden>`) as HTMLInputElement;
  document.body.append(chooser);
  let isPreparing = false;

  async function prepare(file: File): Promise<File> {
    const { prepareAttachment } = await onDemand(import("../media/video"));
    const video = await prepareAttachment(file, longestSeconds);
    // `accept` on the input is only a hint to the file picker, so a file of another kind can still
    // arrive here.
    if (!video.type.startsWith("video/")) throw new Error("Выберите видео");
    return video;
  }

  async function send(file: File, peer: string, name: string): Promise<void> {
    isPreparing = true;
    try {
      tell("Подготавливаем видео…");
      const video = await prepare(file);
      const target = await findMemberChat({ api }, peer);
      const id = uuid();
      const message = { id, revision: id, scope: "chat", target, chatName: name, body: "", file: video } as const;
      tell("Отправляем видео…");
      const sent = messages.send(message, tell);
      // The flag falls as soon as the sending has begun, not when it ends: the next video can be
      // chosen while this one is still on its way.
      isPreparing = false;
      tell((await sent) ? "Видео отправлено в QUILBA." : "Отправка видео отменена.");
    } finally {
      // Needed when preparing or finding the chat fails: a flag left at true would turn away every
      // later video.
      isPreparing = false;
    }
  }

  return (peer: string, name: string): void => {
    if (isPreparing) {
      tell("Подождите, предыдущее видео ещё подготавливается.");
      return;
    }
    onFileChosen(chooser, (file) => send(file, peer, name).catch((error: unknown) => tell(messageOf(error))));
    chooser.click();
  };
}
