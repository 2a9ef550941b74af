import type { Api, ApiCallOptions } from "../app/app";
import { orElse, reportFault } from "../kit/faults";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { createKnownAnswers } from "../kit/known-answers";
import { isRecord, statusOf, textOf } from "../kit/records";
import { ApiError, readFailed, requestJson, writeUnconfirmed } from "../kit/request-json";
import type { InboxRow, ThreadPage } from "../model/chat-records";
import type { MarkedConversation } from "../worker/offline-message-marks";
import { offlineCacheKey } from "../worker/offline-policy";
import type { ThreadOfflineAccess } from "../worker/thread-offline-access";

export interface ApiOptions {
  getOwner: () => string | null;
  /** The saved right to read a conversation without a network. */
  access: Pick<ThreadOfflineAccess, "capture" | "confirm" | "reject">;
  offlineEpoch: () => Promise<number>;
  /** Notes on the device what the server has hidden or deleted; false when that was not stored. */
  rememberAction: (action: MarkedConversation & { message: string; action: string }) => Promise<boolean>;
  /** Removes the copy of the attachment of a message that is gone. */
  clearCopies: (message: MarkedConversation & { message: string }) => Promise<unknown>;
  notice: (text: string) => void;
  /** A page of this group is on its way to the screen. */
  watchGroup: (owner: string, target: string) => void;
  /** Fresh rows of the signed-in account's chat list. */
  onInbox: (owner: string, rows: Partial<InboxRow>[]) => void;
  /** The session of the signed-in account has ended. */
  onSignedOut: () => void;
  /** The server has somebody else signed in here than this page believes. */
  onOtherAccount: () => void;
  request?: typeof requestJson;
}

const threadPath = "thread?";
/** Who has waited for a silent server in vain gets the device's copies at once for so long. */
const silenceMs = 30_000;

interface Answer {
  data: unknown;
  headers: Headers;
  /** A copy from this device: it says nothing about what the server thinks now. */
  isSaved: boolean;
}

/** The client of /api/. Some paths leave a trace on the device: those have a function of their own. */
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
  // what was read without a network is old by now
  window.addEventListener("quilba-online", () => {
    silentUntil = 0;
  });

  /** One exchange; every failure is a sentence for the user. */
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
      // a read is refused so for no other reason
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
    const { data, isSaved } = await ask("inbox", account);
    if (!isSaved && account && account === getOwner() && Array.isArray(data)) onInbox(account, data.filter(isRecord));
    return data;
  }

  /** Every answer of the server also decides whether the device may go on showing its copies of the group. */
  async function askGroup(
    path: string,
    account: string,
    group: string,
    options: ApiCallOptions | undefined,
  ): Promise<Answer> {
    const url = `/api/${path}`;
    // the decision belongs to the account that the device has now
    const begin = async () => ({ epoch: await offlineEpoch(), capture: await access.capture(account, url) });
    // a browser that refuses storage has no copies, and can read the group all the same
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
      return answer; // the disk is full: the server decides anew with each poll
    }
    watchGroup(account, group);
    return answer;
  }

  /** A page of a conversation; it knows whether it is a copy, or else under which path its copy lies. */
  async function readThread(path: string, account: string | null, options?: ApiCallOptions): Promise<unknown> {
    const query = new URLSearchParams(path.slice(threadPath.length));
    const isGroup = account !== null && query.get("scope") === "group";
    const { data, isSaved } = await (isGroup
      ? askGroup(path, account, query.get("target") ?? "", options)
      : ask(path, account, undefined, options));
    if (!isRecord(data)) return data;
    if (isSaved) return { ...data, offlineCache: true };
    // hidden, so that neither a copy nor a comparison of the page carries it along
    const value = offlineCacheKey(`/api/${path}`);
    return Object.defineProperty(data, "localHistoryPath" satisfies keyof ThreadPage, { value });
  }

  /** What was hidden or deleted must not come back from a copy on this device. */
  async function actOnMessage(form: Record<string, unknown>, owner: string): Promise<unknown> {
    // the server can act also where the device store is closed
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
   * Reads /api/ plus `path`; with a body, also null, posts it. Made for one account: a late call cannot act for another.
   * A read gives the same object for as long as the server's answer stays the same: nobody changes it in place.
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
