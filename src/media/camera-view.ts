import { elementOf, html } from "../kit/html";
import { jpegOf } from "./jpeg";

/** Shows the camera's picture without its sound. */
export function cameraPreview(stream: MediaStream): HTMLVideoElement {
  const video = elementOf(html`<video autoplay muted playsinline></video>`) as HTMLVideoElement;
  video.muted = true;
  video.srcObject = stream;
  return video;
}

/** Takes the current frame as a photo of at most this width. */
export async function takePhoto(
  video: HTMLVideoElement,
  name: string,
  mostWidth = Number.POSITIVE_INFINITY,
): Promise<File> {
  const scale = Math.min(1, mostWidth / video.videoWidth);
  const canvas = document.createElement("canvas");
  canvas.width = Math.round(video.videoWidth * scale);
  canvas.height = Math.round(video.videoHeight * scale);
  canvas.getContext("2d")?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return jpegOf(canvas, name);
}
