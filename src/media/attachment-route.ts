import { orElse } from "../kit/faults";
import { fileChanged } from "../store/kept-file";
import { inspectMedia, MEDIA_BYTES, MediaLimits } from "./media-policy";

const refusal = (text: string) => Object.assign(new Error(text), { status: 409 });

/**
 * Whether a chosen file is too large, or as a video too long, to go to the server in one piece. `isCurrent`: the account
 * and the conversation that it was chosen in are still there.
 */
export async function requiresStagedAttachment(
  file: File,
  { isCurrent = () => true }: { isCurrent?: () => boolean } = {},
): Promise<boolean> {
  const check = () => {
    if (!isCurrent()) throw refusal("Аккаунт или переписка изменились. Файл не отправлен.");
  };
  check();
  if (file.size > MEDIA_BYTES) return true;
  if (!file.type.startsWith("video/") && !/\.(mp4|mov|m4v|webm)$/i.test(file.name)) return false;
  const bytes = await file.arrayBuffer().catch(orElse(null));
  check();
  if (bytes?.byteLength !== file.size) throw refusal(fileChanged);
  const media = inspectMedia(bytes);
  return media?.video === true && media.seconds > MediaLimits.videoSeconds;
}
