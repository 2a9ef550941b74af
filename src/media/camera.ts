import { withDeadline } from "../kit/deadline";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { type MediaKind, mediaPermissionMessage } from "./media-access";

/** The camera of this device, as whoever takes a photo or films uses it. */

export function releaseStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

export interface CameraOptions {
  getUserMedia?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs?: number;
  /** The sentence when nobody has answered in time. */
  late?: string;
}

async function askDevice(wanted: MediaStreamConstraints): Promise<MediaStream> {
  if (!navigator.mediaDevices) throw new Error("Камера недоступна. Выберите фото из галереи.");
  return navigator.mediaDevices.getUserMedia(wanted);
}

/** One stream at a time. What comes when nobody waits for it any more is released at once: no camera goes on looking. */
export function createCamera({
  getUserMedia = askDevice,
  timeoutMs = 20_000,
  late = "Камера не ответила. Повторите запрос доступа.",
}: CameraOptions = {}) {
  const requests = createTickets();
  let stream: MediaStream | null = null;

  function stop(): void {
    requests.expire();
    releaseStream(stream);
    stream = null;
  }

  return {
    stop,

    /** Null when it was stopped, or opened anew, before it came. */
    async open(wanted: MediaStreamConstraints): Promise<MediaStream | null> {
      stop();
      const request = requests.take();
      async function ask() {
        const opened = await getUserMedia(wanted);
        if (request.isCurrent()) stream = opened;
        else releaseStream(opened);
      }
      try {
        await withDeadline(timeoutMs, ask, () => new Error(late));
      } catch (error) {
        if (!request.isCurrent()) return null;
        stop();
        throw error;
      }
      return request.isCurrent() ? stream : null;
    },
  };
}

export const isRefusal = (error: unknown): boolean => error instanceof DOMException && error.name === "NotAllowedError";

/** Our own errors have a sentence, those of the platform a name. */
export function cameraFailure(error: unknown, kind: MediaKind = "камере"): string {
  if (!(error instanceof DOMException)) return messageOf(error);
  return isRefusal(error) && kind === "камере"
    ? "Камера запрещена. Разрешите её для QUILBA в настройках приложения или браузера."
    : mediaPermissionMessage(kind, error);
}
