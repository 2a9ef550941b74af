/*
 * Turns a request for microphone and camera into one that can be cancelled and has a deadline. The
 * browser's own request can't be withdrawn, so the caller is let go early, while `isOver` tells
 * the request still running to release whatever opens later.
 */
import { withDeadline } from "../kit/deadline";
import { releaseStream } from "../media/camera";

export interface MediaRequestOptions {
  signal?: AbortSignal;
  getUserMedia?: (constraints: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs?: number;
}

const cancelled = () => Object.assign(new Error("Запрос микрофона или камеры отменён"), { name: "AbortError" });

const late = () =>
  Object.assign(
    new Error("Ответ на запрос микрофона или камеры не получен. Проверьте разрешения и повторите действие."),
    { name: "TimeoutError" },
  );

/**
 * Asks for the microphone and the camera. If they open after the request has been cancelled, they are released at
 * once.
 */
export async function requestCallMedia(
  constraints: MediaStreamConstraints,
  {
    signal,
    getUserMedia = (wanted) => navigator.mediaDevices.getUserMedia(wanted),
    timeoutMs = 20_000,
  }: MediaRequestOptions = {},
): Promise<MediaStream> {
  if (signal?.aborted) throw cancelled();
  let isOver = false;

  async function request(): Promise<MediaStream> {
    // Gives a cancellation in the same turn the chance to prevent the browser's question
    // altogether.
    await null;
    if (isOver) throw cancelled();
    const stream = await getUserMedia(constraints);
    // Nobody receives this stream any more: the race was settled by the cancellation or cut off by
    // the deadline.
    if (isOver) releaseStream(stream);
    return stream;
  }

  let stop = () => {};
  const stopped = new Promise<never>((_, reject) => {
    stop = () => {
      isOver = true;
      reject(cancelled());
    };
  });
  signal?.addEventListener("abort", stop);
  try {
    return await withDeadline(
      timeoutMs,
      () => Promise.race([request(), stopped]),
      () => {
        isOver = true;
        return late();
      },
    );
  } finally {
    // Harmless after success, as `request` has already passed its last check.
    isOver = true;
    signal?.removeEventListener("abort", stop);
  }
}
