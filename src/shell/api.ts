import type { Api, ApiCallOptions } from "../app/app";
import { growsByRows, wish, wishToWorker } from "../kit/answer-difference";
import { orElse, reportFault } from "../kit/faults";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { createKnownAnswers } from "../kit/known-answers";
import { isRecord, statusOf, textOf } from "../kit/records";
import { ApiError, readFailed, requestJson, writeUnconfirmed } from "../kit/request-json";
import { invitationsHeader, type ThreadPage } from "../model/chat-records";
import type { MarkedConversation } from "../worker/offline-message-marks";
import { offlineCacheKey } from "../worker/offline-policy";
import type { ThreadOfflineAccess } from "../worker/thread-offline-access";

export interface ApiOptions {
  getOwner: () => string | null;
  /** Stores on the device whether a conversation may be read offline. */
  access: Pick<ThreadOfflineAccess, "capture" | "confirm" | "reject">;
  offlineEpoch: () => Promise<number>;
  /** Stores on the device that a message was hidden or deleted. Returns false when that has failed. */
  rememberAction: (action: MarkedConversation & { message: string; action: string }) => Promise<boolean>;
  /** Removes the copies of a deleted message's attachment from the device. */
  clearCopies: (message: MarkedConversation & { message: string }) => Promise<unknown>;
  notice: (text: string) => void;
  /** Called before a page of a group is shown, to watch whether the user still has access. */
  watchGroup: (owner: string, target: string) => void;
  /**
   * Called with the chat list of the signed-in account whenever the server has answered: the same one while it holds.
   * `invitations` is another text when those to groups are others.
   */
  onInbox: (owner: string, rows: readonly unknown[], invitations: string | null) => void;
  /** Called when the session of the account has ended. */
  onSignedOut: () => void;
  /** Called when another account has signed in on this device. */
  onOtherAccount: () => void;
  request?: typeof requestJson;
}

const threadPath = "thread?";
/** For this time after a vain wait for the server, reads get the copies on the device at once. */
const silenceMs = 30_000;

interface Answer {
  data: unknown;
  headers: Headers;
  /** Whether this is a saved copy from the device, which may be out of date. */
  isSaved: boolean;
}

/** The client of /api/. Requests that also change data on the device have functions of their own. */
export function createApi({
  getOwner,
  access,
  offlineEpoch,
  rememberAction,
  clearCopies,
  notice,
  watchGroup,
  onInbox,
  onSignedOut,
  onOtherAccount,
  request = requestJson,
}: ApiOptions) {
  const answers = createKnownAnswers();
  let silentUntil = 0;
  // with the connection back, reads wait for the server again
  window.addEventListener("quilba-online", () => {
    silentUntil = 0;
  });

  /** Sends one request. Every error has a text for the user. */
  async function ask(
    path: string,
    account: string | null,
    body?: unknown,
    { outlivesPage: keepalive = false, serverFirst = false, timeoutMs }: ApiCallOptions = {},
  ): Promise<Answer> {
    const isWaiting = serverFirst && performance.now() >= silentUntil;
    const headers: Record<string, string> = isWaiting ? { ...networkFirst } : {};
    if (account) headers["x-quilba-account"] = account;
    const isRead = body === undefined;
    const known = isRead ? answers.find(account, path) : undefined;
    if (known) headers["if-none-match"] = known.tag;
    if (isRead && growsByRows(path))
      headers[navigator.serviceWorker?.controller ? wishToWorker : wish.name] = wish.value;
    if (!isRead) headers["content-type"] = "application/json";
    const options = isRead ? { headers } : { method: "POST", headers, body: JSON.stringify(body), keepalive };
    const reply = await request(`/api/${path}`, options, { timeoutMs }).catch((error: unknown) => {
      if (error instanceof Error && error.name === "TimeoutError") throw error;
      throw new Error(isRead ? readFailed : writeUnconfirmed);
    });
    const { response, data } = reply;
    if (!response.ok && !(known && response.status === 304)) {
      const isOwn = account !== null && account === getOwner();
      if (response.status === 401 && isOwn) onSignedOut();
      // for reads, 409 always means another account
      if (response.status === 409 && isOwn && isRead) onOtherAccount();
      const text = isRecord(data) && typeof data.error === "string" && data.error;
      throw new ApiError(
        text || "Не удалось загрузить данные",
        response.status,
        isRecord(data) ? textOf(data.code) : "",
      );
    }
    const isSaved = isSavedCopy(response);
    if (!isSaved) silentUntil = 0;
    else if (isWaiting) silentUntil = performance.now() + silenceMs;
    return { data: isRead ? answers.take(account, path, reply, known) : data, headers: response.headers, isSaved };
  }

  async function readInbox(account: string | null): Promise<unknown> {
    const { data, headers, isSaved } = await ask("inbox", account);
    if (!isSaved && account && account === getOwner() && Array.isArray(data))
      onInbox(account, data, headers.get(invitationsHeader));
    return data;
  }

  /** Reads from a group. The answer also decides whether the device may keep its copies of the group. */
  async function askGroup(
    path: string,
    account: string,
    group: string,
    options: ApiCallOptions | undefined,
  ): Promise<Answer> {
    const url = `/api/${path}`;
    // remembers the current sign-in, so that a late answer can't decide for another one
    const begin = async () => ({ epoch: await offlineEpoch(), capture: await access.capture(account, url) });
    // without storage in the browser there are no copies to decide about
    const begun = await begin().catch(orElse(null));
    const answer = await ask(path, account, undefined, options).catch(async (error: unknown) => {
      if (begun && statusOf(error) === 403) await access.reject(account, url, begun.epoch);
      throw error;
    });
    if (!begun) return answer;
    try {
      if (!answer.isSaved) await access.confirm(account, begun.capture, begun.epoch, answer.headers);
    } catch (error) {
      reportFault(error);
      return answer; // the device is full; the next poll tries again
    }
    watchGroup(account, group);
    return answer;
  }

  /** Reads a page of a conversation, and notes on it whether it is a saved copy, and where its copy is stored. */
  async function readThread(path: string, account: string | null, options?: ApiCallOptions): Promise<unknown> {
    const query = new URLSearchParams(path.slice(threadPath.length));
    const isGroup = account !== null && query.get("scope") === "group";
    const { data, isSaved } = await (isGroup
      ? askGroup(path, account, query.get("target") ?? "", options)
      : ask(path, account, undefined, options));
    if (!isRecord(data)) return data;
    // not enumerable, so that copies and comparisons of the page ignore it
    const value = offlineCacheKey(`/api/${path}`);
    const page = isSaved ? { ...data, offlineCache: true } : data;
    return Object.defineProperty(page, "localHistoryPath" satisfies keyof ThreadPage, { value });
  }

  /** Hides or deletes a message, and its copies on the device, so that it can't reappear offline. */
  async function actOnMessage(form: Record<string, unknown>, owner: string): Promise<unknown> {
    // the request must also work when the device store can't be opened
    const epoch = await offlineEpoch().catch(orElse(-1));
    const { data } = await ask("message-action", owner, form);
    const conversation = { owner, epoch, scope: String(form.scope), target: String(form.target) };
    const message = String(form.message);
    const isStored = await rememberAction({ ...conversation, message, action: String(form.action) }).catch(
      orElse(false),
    );
    if (!isStored && getOwner() === owner)
      notice("На сервере действие выполнено, но отметка удаления на устройстве пока не сохранена.");
    const isDeletion = form.action === "delete";
    if ((!isDeletion && form.action !== "hide") || !isRecord(data) || data.ok !== true) return data;
    await clearCopies({ ...conversation, message }).catch(() => {
      if (isDeletion && getOwner() === owner)
        notice("Сообщение удалено. Локальная очистка будет повторена при обновлении переписки.");
    });
    return data;
  }

  /**
   * Reads /api/ plus `path`, or posts the body there; null counts as a body. Each request names its account, so a late
   * one can't act for another. While the answer stays the same, each read returns the same object: never change it.
   */
  const api: Api = async (path, body, expectedAccount = getOwner(), options) => {
    if (body === undefined && path === "inbox") return readInbox(expectedAccount);
    if (body === undefined && path.startsWith(threadPath)) return readThread(path, expectedAccount, options);
    if (path === "message-action" && isRecord(body) && expectedAccount) return actOnMessage(body, expectedAccount);
    const { data, isSaved } = await ask(path, expectedAccount, body, options);
    if (isSaved) options?.onCopy?.();
    return data;
  };
  return api;
}
