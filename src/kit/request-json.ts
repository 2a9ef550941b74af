import { withDeadline } from "./deadline";
import { demoOfflineRequest } from "./demo-offline-request";
import { reportFault } from "./faults";
import { measureDemoRead } from "./read-timing";
import { messageOf, statusOf } from "./records";

/** An exchange of JSON with the own server: one deadline over connection, headers and body; nothing is repeated. */
export interface JsonReply {
  response: Response;
  data: unknown;
}

export type Fetcher = (url: string, options?: RequestInit) => Promise<Response>;

/** A refusal of the server: its own sentence, and the status. A `code` tells apart what shares a status. */
export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code = "",
  ) {
    super(message);
  }
}

/** The code of a refusal that is the device's own: it can't ask the server now whether something may still be read. */
export const unconfirmedAccess = "access-unconfirmed";

export const readFailed = "Не удалось связаться с сервером. Проверьте интернет и повторите.";
/** For whoever has written no message: without a network the service worker speaks of those. */
export const failureText = (error: unknown, fallback?: string): string =>
  statusOf(error) === 503 ? readFailed : messageOf(error, fallback);

/** The same failure, in these words. */
export function failPlainly(error: unknown): never {
  throw new Error(failureText(error), { cause: error });
}
export const writeUnconfirmed = "Нет подтверждения от сервера. Проверьте результат перед повторной отправкой.";

/** Answers whatever the status is: judging it is the caller's business. */
export async function requestJson(
  url: string,
  options: RequestInit = {},
  { fetcher = demoOfflineRequest, timeoutMs = 20_000 }: { fetcher?: Fetcher; timeoutMs?: number } = {},
): Promise<JsonReply> {
  const late = () => {
    const error = new Error(options.method === "POST" ? writeUnconfirmed : readFailed);
    error.name = "TimeoutError";
    return error;
  };
  const exchange = async (deadline: AbortSignal): Promise<JsonReply> => {
    const signal = options.signal ? AbortSignal.any([options.signal, deadline]) : deadline;
    const response = await fetcher(url, { ...options, signal });
    // the caller has the answer already: such a reply has no body
    if (response.status === 304) return { response, data: undefined };
    try {
      return { response, data: (await response.json()) as unknown };
    } catch (error) {
      reportFault(error);
      throw new Error("Сервер временно недоступен. Попробуйте позже.");
    }
  };
  return measureDemoRead(url, options, () => withDeadline(timeoutMs, exchange, late));
}
