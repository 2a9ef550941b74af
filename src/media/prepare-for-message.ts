import { requiresStagedAttachment } from "./attachment-route";
import { enforceMedia, MEDIA_BYTES, MediaLimits, tooLarge } from "./media-policy";
import { prepareAttachment } from "./video";

export interface PreparedFile {
  file: File;
  /** Too large, or as a video too long, to go to the server in one piece. */
  isLarge: boolean;
}

/**
 * What a message can carry of a chosen file: the file itself, or its video made smaller. Refuses with a sentence.
 * `isCurrent`: the conversation that it was chosen in is still there. `canBeLarge`: large files can be sent from here.
 */
export async function prepareForMessage(
  file: File,
  isCurrent: () => boolean,
  canBeLarge: boolean,
): Promise<PreparedFile> {
  const isLarge = await requiresStagedAttachment(file, { isCurrent });
  if (!isLarge) return { file: await prepareAttachment(file), isLarge };
  if (!canBeLarge) {
    // a long video says so, when it is small enough
    if (file.size <= MEDIA_BYTES) enforceMedia(await file.arrayBuffer());
    throw new Error(tooLarge);
  }
  if (file.size > MediaLimits.largeBytes) throw new Error("Выберите файл до 512 МиБ");
  return { file, isLarge };
}
