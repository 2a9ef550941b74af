import { withDeadline } from "../kit/deadline";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { type MediaKind, mediaPermissionMessage } from "./media-access";

/** Opens and releases the camera and the microphone of this device. */

export function releaseStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

export interface CameraOptions {
  getUserMedia?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs?: number;
  /** The error text when the user hasn't answered in time. */
  late?: string;
}

async function askDevice(wanted: MediaStreamConstraints): Promise<MediaStream> {
  if (!navigator.mediaDevices) throw new Error("Камера недоступна. Выберите фото из галереи.");
  return navigator.mediaDevices.getUserMedia(wanted);
}

/**
 * Holds one stream at a time. A stream that opens after nobody needs it any more is released at once, so that the
 * camera doesn't stay on.
 */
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

    /** Null when the camera was stopped, or opened again, before this stream was ready. */
    async open(wanted: MediaStreamConstraints): Promise<MediaStream | null> {
      stop();
      const request = requests.take();
      async function askForDevices() {
        const opened = await getUserMedia(wanted);
        if (request.isCurrent()) stream = opened;
        else releaseStream(opened);
      }
      try {
        await withDeadline(timeoutMs, askForDevices, () => new Error(late));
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

/** The text for a failed camera: our own errors already have a sentence, those of the platform only a name. */
export function cameraFailure(error: unknown, kind: MediaKind = "камере"): string {
  if (!(error instanceof DOMException)) return messageOf(error);
  return isRefusal(error) && kind === "камере"
    ? "Камера запрещена. Разрешите её для QUILBA в настройках приложения или браузера."
    : mediaPermissionMessage(kind, error);
}
