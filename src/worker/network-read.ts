/** One read of the network. The deadline covers the reply and what the consumer reads of it; nothing is sent twice. */
export interface NetworkReadOptions {
  fetcher?: (request: Request) => Promise<Response>;
  timeoutMs?: number;
}

export async function networkRead<Result>(
  request: Request,
  options: NetworkReadOptions & { consume: (response: Response) => Promise<Result> },
): Promise<Result>;
export async function networkRead(request: Request, options?: NetworkReadOptions): Promise<Response>;
export async function networkRead<Result>(
  request: Request,
  {
    fetcher = (copy) => fetch(copy),
    timeoutMs = 8000,
    consume,
  }: NetworkReadOptions & { consume?: (response: Response) => Promise<Result> } = {},
): Promise<Result | Response> {
  const controller = new AbortController();
  const { signal } = controller;
  let stop = (_text: string, _name: string) => {};
  const stopped = new Promise<never>((_, reject) => {
    stop = (text, name) => {
      controller.abort();
      reject(new DOMException(text, name));
    };
  });
  const cancel = () => stop("Запрос отменён", "AbortError");

  async function read(): Promise<Result | Response> {
    signal.throwIfAborted();
    // a copied no-cors request loses its Range header, and with it the place in a recording
    const mode = request.mode === "no-cors" ? "same-origin" : undefined;
    const response = await fetcher(new Request(request, { signal, mode }));
    if (signal.aborted) {
      await response.body?.cancel();
      signal.throwIfAborted();
    }
    return consume ? consume(response) : response;
  }

  const timer = setTimeout(() => stop("Нет ответа от сервера", "TimeoutError"), timeoutMs);
  request.signal.addEventListener("abort", cancel);
  if (request.signal.aborted) cancel();
  try {
    return await Promise.race([stopped, read()]);
  } catch (error) {
    controller.abort();
    throw error;
  } finally {
    clearTimeout(timer);
    request.signal.removeEventListener("abort", cancel);
  }
}
