import type { ApiCallOptions, CurrentAccount } from "../app/app";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { createKnownAnswers } from "../kit/known-answers";
import { isRecord, textOf } from "../kit/records";
import { ApiError, type Fetcher, requestJson } from "../kit/request-json";

export interface AccountApiOptions {
  fetcher?: Fetcher;
  /** The address before each path; "/api/" by default. */
  prefix?: string;
  onUnauthorized?: () => void;
  /** The id of the page's account. Without it the first request has to ask the server who is signed in. */
  known?: string | null;
  readTimeoutMs?: number;
  writeTimeoutMs?: number;
}

const isAccount = (value: unknown): value is CurrentAccount =>
  isRecord(value) && typeof value.id === "string" && value.id !== "" && value.id.length <= 200;

/**
 * The JSON client of the pages outside the app. It learns the account once and names it in every request: after a
 * switch in another tab the server refuses requests for the old account. While the server's answer stays the same, each
 * read returns the same object, so callers must not change it.
 */
export function createAccountApi({
  fetcher = (url, options) => fetch(url, options),
  prefix = "/api/",
  onUnauthorized = () => {},
  known = null,
  readTimeoutMs = 8_000,
  writeTimeoutMs = 20_000,
}: AccountApiOptions = {}) {
  if (!/^\/api\/([a-z0-9-]+\/)*$/.test(prefix)) throw new Error("Неверный адрес кабинета");
  let reading: Promise<CurrentAccount> | null = null;
  const answers = createKnownAnswers();

  async function request(
    url: string,
    options: RequestInit,
    { onCopy, timeoutMs = options.method === "POST" ? writeTimeoutMs : readTimeoutMs }: ApiCallOptions = {},
  ): Promise<unknown> {
    const isWrite = options.method === "POST";
    const known = isWrite ? undefined : answers.find(null, url);
    const headers = { ...(options.headers as Record<string, string>), ...(known && { "if-none-match": known.tag }) };
    const ownSite: RequestInit = { ...options, headers, credentials: "same-origin", cache: "no-store" };
    const reply = await requestJson(url, ownSite, { fetcher, timeoutMs });
    const { response, data } = reply;
    if (response.status === 401) onUnauthorized();
    if (isSavedCopy(response)) onCopy?.();
    if (response.ok || (known && response.status === 304))
      return isWrite ? data : answers.take(null, url, reply, known);
    const { error, code }: Record<string, unknown> = isRecord(data) ? data : {};
    throw new ApiError(textOf(error) || "Не удалось выполнить запрос", response.status, textOf(code));
  }

  async function readIdentity(): Promise<CurrentAccount> {
    try {
      const account = await request("/api/me", {});
      if (!isAccount(account)) throw new Error("Не удалось определить аккаунт кабинета");
      if (known !== null && account.id !== known) throw new ApiError("Аккаунт изменился. Обновите экран.", 409);
      return account;
    } catch (error) {
      reading = null; // lets the next call ask again
      throw error;
    }
  }

  async function identity(): Promise<CurrentAccount> {
    reading ??= readIdentity();
    return reading;
  }

  /** Reads the prefix plus `path`, or posts the body there. Null counts as a body. */
  async function api(path: string, body?: unknown, options: ApiCallOptions = {}): Promise<unknown> {
    if (prefix === "/api/" && path === "me" && body === undefined) return identity();
    if (!path || path.startsWith("/") || path.includes("://") || path.includes("..")) {
      throw new Error("Неверный адрес запроса");
    }
    const headers = { "x-quilba-account": known ?? (await identity()).id };
    if (body === undefined)
      return request(
        prefix + path,
        { headers: options.serverFirst ? { ...networkFirst, ...headers } : headers },
        options,
      );
    const write = {
      method: "POST",
      headers: { ...headers, "content-type": "application/json" },
      body: JSON.stringify(body),
      keepalive: options.outlivesPage === true,
    };
    return request(prefix + path, write, options);
  }

  return Object.assign(api, { identity });
}
