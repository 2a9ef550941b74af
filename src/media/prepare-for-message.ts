import { requiresStagedAttachment } from "./attachment-route";
import { MediaLimits } from "./media-policy";
import { prepareAttachment } from "./video";

export interface SendableFile {
  file: File;
  /** Too large, or as a video too long, to go to the server in one piece. */
  isLarge: boolean;
}

/**
 * What a message can carry of a chosen file: the file itself, or its video made smaller. Refuses with a sentence.
 * `isCurrent`: the conversation that it was chosen in is still there.
 */
export async function prepareForMessage(file: File, isCurrent: () => boolean): Promise<SendableFile> {
  if (file.size > MediaLimits.largeBytes) throw new Error("Выберите файл до 512 МиБ");
  const isLarge = await requiresStagedAttachment(file, { isCurrent });
  return { file: isLarge ? file : await prepareAttachment(file), isLarge };
}
