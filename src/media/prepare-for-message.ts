import { requiresStagedAttachment } from "./attachment-route";
import { tooLarge } from "./media-policy";
import { prepareAttachment } from "./video";

/**
 * What a message can carry of a chosen file: the file itself, or its video made smaller. Refuses with a sentence.
 * `isCurrent`: the conversation that it was chosen in is still there.
 */
export async function prepareForMessage(file: File, isCurrent: () => boolean): Promise<File> {
  if (await requiresStagedAttachment(file, { isCurrent })) throw new Error(tooLarge);
  return prepareAttachment(file);
}
