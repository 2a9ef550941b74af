/*
 * Reads the picture of a message, draws a sticker from it and saves that in the library of the
 * owner, asking between the slow steps whether the result is still wanted.
 */
import type { IsCurrent } from "../chats/thread-dialog";
import { readMessageFile } from "../media/message-file";
import { makePhotoSticker } from "../media/sticker-drawing";
import { createStickerLibrary } from "../media/sticker-library";
import type { ChatMessage } from "../model/chat-records";
import { offlineEpoch } from "../store/offline-store";

/** Makes a sticker of the picture in a message and keeps it. False: nobody waits for it any more. */
export async function saveAsSticker(
  { media_mime = "" }: Pick<ChatMessage, "media_mime">,
  url: string,
  owner: string,
  isCurrent: IsCurrent,
): Promise<boolean> {
  // Taken before the slow steps, so that the save refers to the state of the store at the start.
  const epoch = await offlineEpoch();
  const picture = await readMessageFile(url, { owner, unavailable: "Изображение недоступно", silenceMs: 8000 });
  if (!isCurrent()) return false;
  const file = new File([picture ?? ""], "Стикер из сообщения.png", { type: picture?.type || media_mime });
  const sticker = await makePhotoSticker(file);
  if (!isCurrent()) return false;
  await createStickerLibrary().save(owner, sticker, epoch);
  // The sticker is already saved here, even if the answer is false.
  return isCurrent();
}
