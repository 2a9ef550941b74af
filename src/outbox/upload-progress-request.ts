export interface ProgressUploadOptions {
  body: XMLHttpRequestBodyInit;
  headers?: Record<string, string>;
  timeoutMs?: number;
  signal?: AbortSignal;
  onProgress?: (progress: Pick<ProgressEvent, "loaded" | "total" | "lengthComputable">) => void;
}

export interface ProgressUploadReply {
  /** Whether the status is from 200 to 299. */
  ok: boolean;
  status: number;
  json: () => Promise<unknown>;
}

/**
 * Sends a file, or a piece of one, in one request and reports its progress, which `fetch` can't. A service worker that
 * answers the request would hide the progress.
 */
export async function uploadProgressRequest(
  url: string,
  { body, headers = {}, timeoutMs = 300_000, signal, onProgress }: ProgressUploadOptions,
): Promise<ProgressUploadReply> {
  const request = new XMLHttpRequest();
  const stop = () => request.abort();
  const exchange = new Promise<void>((resolve, reject) => {
    const failWith = (text: string) => () => reject(new Error(text));
    request.onload = () => resolve();
    request.onerror = failWith("Соединение прервалось. Подтверждение загрузки не получено.");
    request.ontimeout = failWith("Загрузка превысила время ожидания. Проверьте подключение и повторите.");
    request.onabort = failWith("Загрузка остановлена. Файл остаётся выбранным.");
    request.upload.onprogress = ({ loaded, total, lengthComputable }) => {
      try {
        onProgress?.({ loaded, total, lengthComputable });
      } catch {
        // an error in the display of the progress must not stop the upload
      }
    };
    request.open("POST", url);
    request.timeout = timeoutMs;
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    signal?.addEventListener("abort", stop);
    request.send(body);
    // a request that hasn't been sent has nothing to abort
    if (signal?.aborted) stop();
  });
  try {
    await exchange;
  } finally {
    signal?.removeEventListener("abort", stop);
  }
  const { status, responseText } = request;
  try {
    const data: unknown = JSON.parse(responseText);
    return { ok: status >= 200 && status < 300, status, json: async () => data };
  } catch {
    throw new Error("Нет подтверждения загрузки. Файл остаётся выбранным.");
  }
}
