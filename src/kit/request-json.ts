import { withDeadline } from "./deadline";
import { demoOfflineRequest } from "./demo-offline-request";
import { reportFault } from "./faults";
import { lackHeader } from "./may-lack";
import { measureDemoRead } from "./read-timing";
import { messageOf, statusOf } from "./records";
import { serverTime } from "./server-time";

/** The reply to a JSON request. */
export interface JsonReply {
  response: Response;
  data: unknown;
}

export type Fetcher = (url: string, options?: RequestInit) => Promise<Response>;

/** The server has refused a request. Carries its text and status, and perhaps a `code` that names the reason. */
export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code = "",
  ) {
    super(message);
  }
}

/** The code of the device's own refusal: it can't ask the server whether the user may still read this. */
export const unconfirmedAccess = "access-unconfirmed";

export const readFailed = "Не удалось связаться с сервером. Проверьте интернет и повторите.";
/** The text for a failed action that wasn't a message. Offline, the service worker's own text is about messages. */
export const failureText = (error: unknown, fallback?: string): string =>
  statusOf(error) === 503 ? readFailed : messageOf(error, fallback);

/** How a form tells its failure: only one whose draft the device has keeps the text that the service worker speaks of. */
export const failureTextIn = (form: HTMLFormElement): typeof failureText =>
  form.matches("[data-draft]:not([data-unkept])") ? messageOf : failureText;

/** Throws the error again, with the text of `failureText`. */
export function failPlainly(error: unknown): never {
  throw new Error(failureText(error), { cause: error });
}
export const writeUnconfirmed = "Нет подтверждения от сервера. Проверьте результат перед повторной отправкой.";

/** Sends a request once, with one time limit for connection and body. It returns refusals too: check the status. */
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
    const askedAt = Date.now();
    const response = await fetcher(url, { ...options, signal });
    // a file of the app may come from a cache, with the time of its download
    if (/^\/(api|auth)\//.test(url)) serverTime.follow(response, askedAt);
    // an empty answer proves nothing, except to somebody who has said that there may be none
    const isLack = response.status === 204 && new Headers(options.headers).has(lackHeader);
    if (isLack || response.status === 304) return { response, data: undefined };
    try {
      return { response, data: (await response.json()) as unknown };
    } catch (error) {
      reportFault(error);
      throw new Error("Сервер временно недоступен. Попробуйте позже.");
    }
  };
  return measureDemoRead(url, options, () => withDeadline(timeoutMs, exchange, late));
}
