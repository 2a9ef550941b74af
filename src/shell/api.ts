import type { InboxRow, ThreadPage } from "../chats/chat-records";
import { isRecord } from "../kit/records";
import type { MarkedConversation } from "../worker/offline-message-marks";
import { offlineCacheKey } from "../worker/offline-policy";
import type { ThreadOfflineAccess } from "../worker/thread-offline-access";
import { ApiError, readFailed, requestJson, writeUnconfirmed } from "./request-json";

export interface ApiOptions {
  getOwner: () => string | null;
  /** The saved right to read a conversation without a network. */
  access: Pick<ThreadOfflineAccess, "capture" | "confirm" | "reject">;
  offlineEpoch: () => Promise<number>;
  /** Notes on the device what the server has hidden or deleted; false when that was not stored. */
  rememberAction: (action: MarkedConversation & { message: string; action: string }) => Promise<boolean>;
  notice: (text: string) => void;
  /** A page of this group is on its way to the screen. */
  watchGroup: (owner: string, target: string) => void;
  /** Fresh rows of the signed-in account's chat list. */
  onInbox: (owner: string, rows: InboxRow[]) => void;
  /** The session of the signed-in account has ended. */
  onSignedOut: () => void;
  request?: typeof requestJson;
}

export function createApi(options: ApiOptions) {
  const {
    getOwner,
    access,
    offlineEpoch,
    rememberAction,
    notice,
    watchGroup,
    onInbox,
    onSignedOut,
    request = requestJson,
  } = options;

  async function exchange(url: string, options: RequestInit) {
    try {
      return await request(url, options);
    } catch (error) {
      if (error instanceof Error && error.name === "TimeoutError") throw error;
      throw new Error(options.method === "POST" ? writeUnconfirmed : readFailed);
    }
  }

  /** What was hidden or deleted must not come back from a copy on this device. */
  async function remember(owner: string, epoch: number, sent: Record<string, unknown>): Promise<void> {
    const conversation = { owner, epoch, scope: String(sent.scope), target: String(sent.target) };
    const mark = { ...conversation, message: String(sent.message), action: String(sent.action) };
    const isStored = await rememberAction(mark).catch(() => false);
    if (!isStored && getOwner() === owner)
      notice("На сервере действие выполнено, но отметка удаления на устройстве пока не сохранена.");
  }

  /** Reads /api/ plus `path`; with a body, also null, posts it. Made for one account: a late call cannot act for another. */
  return async (path: string, body?: unknown, expectedAccount: string | null = getOwner()): Promise<unknown> => {
    const url = `/api/${path}`;
    const query = body === undefined && path.startsWith("thread?") ? path.slice("thread?".length) : null;
    const group = query !== null && new URLSearchParams(query).get("scope") === "group" && expectedAccount;
    // what the reply says of the access belongs to the account that the device has now
    const epoch = group ? await offlineEpoch() : 0;
    const capture = group ? await access.capture(group, url) : null;

    const action = path === "message-action" && expectedAccount && isRecord(body) ? body : null;
    // the server can act also where the device store is closed
    const actionEpoch = action ? await offlineEpoch().catch(() => -1) : 0;

    const headers: Record<string, string> = {};
    if (expectedAccount) headers["x-quilba-account"] = expectedAccount;
    const write = {
      method: "POST",
      body: JSON.stringify(body),
      headers: { ...headers, "content-type": "application/json" },
    };
    const { response, data } = await exchange(url, body === undefined ? { headers } : write);

    if (!response.ok) {
      if (response.status === 401 && expectedAccount && expectedAccount === getOwner()) onSignedOut();
      if (group && response.status === 403) await access.reject(group, url, epoch);
      const text = isRecord(data) && typeof data.error === "string" && data.error;
      throw new ApiError(text || "Не удалось загрузить данные", response.status);
    }
    if (action && expectedAccount) await remember(expectedAccount, actionEpoch, action);
    const saved = response.headers.has("x-quilba-offline");
    if (group && query !== null) {
      if (!saved) await access.confirm(group, capture, epoch, response.headers);
      watchGroup(group, new URLSearchParams(query).get("target") ?? "");
    }
    if (path === "inbox" && body === undefined && !saved && expectedAccount && expectedAccount === getOwner())
      onInbox(expectedAccount, data as InboxRow[]);
    if (query === null || !isRecord(data)) return data;
    if (saved) return { ...data, offlineCache: true };
    // hidden, so that neither a copy nor a comparison of the page carries it along
    Object.defineProperty(data, "localHistoryPath" satisfies keyof ThreadPage, { value: offlineCacheKey(url) });
    return data;
  };
}
