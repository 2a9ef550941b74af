import { requiresStagedAttachment } from "./attachment-route";
import { enforceMedia, MEDIA_BYTES, tooLarge } from "./media-policy";
import { prepareAttachment } from "./video";

/**
 * What a message can carry of a chosen file: the file itself, or its video made smaller. Refuses with a sentence.
 * `isCurrent`: the conversation that it was chosen in is still there.
 */
export async function prepareForMessage(file: File, isCurrent: () => boolean): Promise<File> {
  if (await requiresStagedAttachment(file, { isCurrent })) {
    // a long video says so, when it is small enough
    if (file.size <= MEDIA_BYTES) enforceMedia(await file.arrayBuffer());
    throw new Error(tooLarge);
  }
  return prepareAttachment(file);
}
