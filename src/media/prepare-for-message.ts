import { requiresStagedAttachment } from "./attachment-route";
import { MediaLimits } from "./media-policy";
import { prepareAttachment } from "./video";

export interface SendableFile {
  file: File;
  /** The file is too large, or the video too long, to be sent in one piece. */
  isLarge: boolean;
}

/**
 * Returns the chosen file in a form that a message can carry; a video may be made smaller. Fails with a sentence for
 * the user. `isCurrent` tells whether the conversation is still the same.
 */
export async function prepareForMessage(file: File, isCurrent: () => boolean): Promise<SendableFile> {
  if (file.size > MediaLimits.largeBytes) throw new Error("Выберите файл до 512 МиБ");
  const isLarge = await requiresStagedAttachment(file, { isCurrent });
  return { file: isLarge ? file : await prepareAttachment(file), isLarge };
}
