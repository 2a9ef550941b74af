import { orElse } from "../kit/faults";
import { fileChanged } from "../store/kept-file";
import { inspectMedia, MEDIA_BYTES, MediaLimits } from "./media-policy";

const refusal = (text: string) => Object.assign(new Error(text), { status: 409 });

/**
 * Whether a chosen file is too large, or a video too long, to be sent in one piece. `isCurrent` tells whether the
 * account and conversation are still those in which the file was chosen.
 */
export async function requiresStagedAttachment(
  file: File,
  { isCurrent = () => true }: { isCurrent?: () => boolean } = {},
): Promise<boolean> {
  const needCurrent = () => {
    if (!isCurrent()) throw refusal("Аккаунт или переписка изменились. Файл не отправлен.");
  };
  needCurrent();
  if (file.size > MEDIA_BYTES) return true;
  if (!file.type.startsWith("video/") && !/\.(mp4|mov|m4v|webm)$/i.test(file.name)) return false;
  const bytes = await file.arrayBuffer().catch(orElse(null));
  needCurrent();
  if (bytes?.byteLength !== file.size) throw refusal(fileChanged);
  const media = inspectMedia(bytes);
  return media?.video === true && media.seconds > MediaLimits.videoSeconds;
}
