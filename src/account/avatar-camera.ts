import { type CameraOptions, createCamera } from "../media/camera";

export type Facing = "user" | "environment";

export interface AvatarCameraOptions extends CameraOptions {
  /** False while a call or a recording needs the camera. */
  canCapture?: () => boolean;
}

/** The side that the camera reports; null when it reports none. */
const facingOf = (stream: MediaStream): string | null => stream.getVideoTracks()[0]?.getSettings().facingMode ?? null;

/** The camera for a photo of oneself: the front one unless the other one is asked for, and then no other. */
export function createAvatarCamera({ canCapture = () => true, ...options }: AvatarCameraOptions = {}) {
  const camera = createCamera(options);
  return {
    stop: camera.stop,

    /** Null when the camera was stopped or opened anew before it was ready. */
    async open(facing: Facing = "user"): Promise<{ stream: MediaStream; facing: string | null } | null> {
      camera.stop();
      if (!canCapture()) throw new Error("Камера сейчас занята звонком или записью.");
      const facingMode = facing === "user" ? { ideal: facing } : { exact: facing };
      const side = { ideal: 1280 };
      const stream = await camera.open({ audio: false, video: { facingMode, width: side, height: side } });
      if (!stream) return null;
      const reported = facingOf(stream);
      if (facing === "environment" && reported && reported !== facing) {
        camera.stop();
        throw new Error("Задняя камера не переключилась. Выберите фронтальную или фото из галереи.");
      }
      return { stream, facing: reported };
    },
  };
}
