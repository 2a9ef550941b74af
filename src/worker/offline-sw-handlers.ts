import { differenceStatus, takesDifference, wish } from "../kit/answer-difference";
import { orElse, reportFault, unheard } from "../kit/faults";
import { isSavedCopy } from "../kit/fresh-read";
import { lackHeader } from "../kit/may-lack";
import { isRecord } from "../kit/records";
import { serverTime } from "../kit/server-time";
import { isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { createAnswerTags } from "./answer-tags";
import { createKeptTime, seenMs } from "./kept-time";
import { createLineState } from "./line-state";
import { type NetworkReadOptions, networkRead } from "./network-read";
import { type NetworkStateDetail, offlineCacheKey, offlineError, offlineMediaPath } from "./offline-policy";
import { createOfflineReadRetry } from "./offline-read-retry";
import { type AccessCapture, createSavedAccess } from "./saved-access";
import { type AnswerStore, findSavedAnswer, type SavedAnswer } from "./saved-answer";
import { type Answer, updateSavedCopy, type WaitUntil } from "./saved-copies";
import { isReadAhead, refuse, type SavedRead } from "./saved-read";
import { followWrittenAccount } from "./written-account";
import { createWrittenSince } from "./written-since";

export { readMediaCacheBlob } from "./media-copy";

/**
 * The saved-data answers: reads come from the network first and from the encrypted copy of the signed-in account when
 * the network is gone, slow or failing. A write is sent exactly once, or not at all.
 */

export type NetworkNotice = (
  offline: boolean,
  saved?: number,
  detail?: Pick<NetworkStateDetail, "savedFallback" | "reason">,
) => void;

export interface OfflineHandlerOptions {
  fetcher?: (request: Request) => Promise<Response>;
  readTimeoutMs?: number;
  /** How long a read that the device can answer waits for the network. */
  cachedReadTimeoutMs?: number;
  store?: Pick<
    typeof offlineStore,
    | "offlineEpoch"
    | "offlineOwner"
    | "offlineIdentity"
    | "loadSnapshot"
    | "loadSnapshots"
    | "listSnapshots"
    | "saveSnapshot"
    | "saveCopy"
    | "extendCopy"
    | "saveBlobSnapshot"
    | "updateSnapshot"
    | "removeSnapshot"
    | "activateOfflineOwner"
    | "parkOfflineOwner"
    | "suspendSnapshots"
    | "clearOfflineOwner"
    | "inspectDownloadedChatFiles"
    | "removeDownloadedChatFiles"
  > &
    AnswerStore;
  notify?: NetworkNotice;
  clock?: () => number;
  isOnline?: () => boolean;
}

/**
 * Why the device answers: no network, a reply that is still on its way, a failing server, or a result that came too
 * late.
 */
type Reason = "network" | "pending" | "server" | "stale";

const isProbe = ({ headers }: Request) => headers.get("x-quilba-connectivity-probe") === "1";

/** Whole files, and pieces of large ones. */
const isUpload = ({ pathname }: URL): boolean => pathname.startsWith("/api/upload");

const isTimeout = (error: unknown): boolean => error instanceof DOMException && error.name === "TimeoutError";

export function createOfflineHandlers({
  fetcher = (request) => fetch(request),
  readTimeoutMs = 8000,
  cachedReadTimeoutMs = 1200,
  store = offlineStore,
  notify = () => undefined,
  clock = Date.now,
  isOnline = () => navigator.onLine !== false,
}: OfflineHandlerOptions = {}) {
  const network: NetworkReadOptions = { fetcher, timeoutMs: readTimeoutMs };
  const retry = createOfflineReadRetry<"network" | "server">({ clock });
  const access = createSavedAccess(store);
  const tags = createAnswerTags();
  const keepTime = createKeptTime(store);
  const writtenSince = createWrittenSince();
  const line = createLineState({ clock, isOnline });

  function tellPages(reason: Reason, saved?: number): void {
    if (reason === "network") notify(true, saved);
    else if (reason !== "stale")
      notify(reason === "pending" && line.hasFailed(), saved, { savedFallback: true, reason });
  }

  /**
   * The device's own answer. A copy carries the tag of the server's answer, so that the next read needn't transfer it
   * again.
   */
  async function findAnswer(read: SavedRead): Promise<SavedAnswer | null> {
    const tag = tags.ofCopy(read);
    await keepTime(read, seenMs.copies).catch(unheard);
    const answer = await findSavedAnswer(store, access, read);
    // what the server would call unchanged is not on the device any more
    if (answer?.isTrimmed) tags.forgetAll();
    // a newer copy may have come meanwhile
    if (answer?.whole && tag !== null && tag === tags.ofCopy(read, answer.whole))
      answer.response.headers.set("etag", tag);
    return answer;
  }

  /** The saved copy; null when the device has none that it may show. */
  async function findCopy(read: SavedRead, reason: Reason): Promise<Response | null> {
    const answer = await findAnswer(read);
    if (!answer?.response.ok) return null;
    tellPages(reason, answer.saved);
    return answer.response;
  }

  /** The device's last word: a saved copy, or the reason why there is none. */
  async function answerSaved(read: SavedRead, reason: Reason): Promise<Response> {
    const answer = await findAnswer(read);
    if (!answer || answer.response.ok) tellPages(reason, answer?.saved);
    if (answer) return answer.response;
    return offlineError(
      reason === "server"
        ? "Сервер временно не смог загрузить эти данные. Сохранённой копии нет."
        : "Нет связи. Эти данные ещё не сохранены на устройстве.",
    );
  }

  /**
   * The picture, sound or film of a message, when the device has it: the one that was sent from here, or that was shown
   * before. It never changes, so nobody waits and pays for it again.
   */
  async function findShownFile(read: SavedRead): Promise<Response | null> {
    const { request, url } = read;
    const isOfMessage = url.pathname === "/api/chat-file" && url.searchParams.has("message");
    if (!isOfMessage || !["image", "audio", "video"].includes(request.destination)) return null;
    const answer = await findAnswer(read).catch(orElse(null));
    return answer?.response.ok ? answer.response : null;
  }

  /**
   * The request for the network. It names the account whose data the device holds, so that the server refuses any
   * other.
   */
  function requestFor(read: SavedRead): Request {
    const { request, url, owner } = read;
    const headers = new Headers(request.headers);
    const isMe = url.pathname === "/api/me";
    if (owner && !isMe && !headers.has("x-quilba-account")) headers.set("x-quilba-account", owner);
    // the body of "/api/me" is always needed: it names the account, and opens the device for it
    if (isMe || !tags.hasSeen(read)) headers.delete("if-none-match");
    // the preparation has made sure that the copy is there
    const tag = isReadAhead(request) ? tags.ofCopy(read) : null;
    if (tag !== null) headers.set("if-none-match", tag);
    // a difference must fit the copy, too. Without a tag the server only gets ready to compare its next answer
    headers.delete(wish.name);
    if (takesDifference(request.headers) && (tags.canGrow(read) || !headers.has("if-none-match")))
      headers.set(wish.name, wish.value);
    // the server can't tell any more that an image wants it
    if (request.destination === "image") headers.set(lackHeader, "1");
    // an image or a recording is asked for in a mode that silently drops the header
    return new Request(request, { headers, mode: "same-origin" });
  }

  /** Brings the saved data into line with the server's reply, and gives the page its reply. */
  async function settle(
    read: SavedRead,
    captured: AccessCapture,
    answer: Answer,
    waitUntil?: WaitUntil,
  ): Promise<Response> {
    const { response, data } = answer;
    try {
      if (response.status === 401) await store.suspendSnapshots(read.epoch);
      else {
        const closed = await access.settle(read, captured, response, data);
        if (closed) return closed;
        await tags.keep(read, response, (growing) => updateSavedCopy(store, read, answer, growing, waitUntil));
      }
    } catch (error) {
      reportFault(error);
      // the device keeps what it had
    }
    return response;
  }

  async function readApi(read: SavedRead, waitUntil?: WaitUntil): Promise<Response> {
    const { request, url, owner, epoch, key } = read;
    const isMedia = offlineMediaPath(url.pathname);
    const isForced = isProbe(request);
    const retryKey = JSON.stringify([owner, epoch, key]);
    if (line.isCutOff() && !(isForced && url.pathname === "/api/me")) {
      line.giveUp();
      return answerSaved(read, "network");
    }
    const cooling = isMedia || isForced ? null : retry.cooling(retryKey);
    const copy = cooling && (await findCopy(read, cooling.reason));
    if (copy) return copy;

    const captured = await access.capture(read);
    if (captured instanceof Response) return captured;
    const isOutdated = line.watchOutcomes();
    const askedAt = Date.now();
    const isStale = async () => !(await isCurrentIdentity(store, read).catch(orElse(true))) || isOutdated();
    let response: Response;
    let data: unknown;
    try {
      [response, data] = await networkRead(requestFor(read), {
        ...network,
        consume: async (reply: Response): Promise<[Response, unknown]> => {
          const isJson = !isMedia && reply.ok && reply.status !== 206;
          return [reply, isJson ? await reply.clone().json() : undefined];
        },
      });
    } catch (error) {
      if (request.signal.aborted) throw error;
      if ((isTimeout(error) && line.isFull()) || (await isStale())) return answerSaved(read, "stale");
      line.noteOutcome(false);
      if (!isMedia) retry.failed(retryKey, "network");
      return answerSaved(read, "network");
    }
    if (isSavedCopy(response)) {
      if (await isCurrentIdentity(store, read)) return response;
      return refuse(409, "Аккаунт изменился. Откройте сохранённые данные заново.");
    }
    if (response.status >= 500) {
      if (await isStale()) return answerSaved(read, "stale");
      line.noteOutcome(true);
      if (!isMedia) retry.failed(retryKey, "server");
      return answerSaved(read, "server");
    }
    line.noteOutcome(true);
    if (!isMedia) {
      serverTime.follow(response, askedAt);
      await keepTime(read, seenMs.answers).catch(unheard);
    }
    if (isForced) retry.clearAll();
    else retry.clear(retryKey);
    notify(false);
    const reply = await settle(read, captured, { response, data }, waitUntil);
    // the copy was replaced or deleted meanwhile: what the page shows must be on the device, so both get the whole answer
    const isLoose = reply.status === differenceStatus && tags.ofCopy(read) !== reply.headers.get("etag");
    return isLoose ? readApi(read, waitUntil) : reply;
  }

  /**
   * Reads "/api/me". When two replies name different accounts, the first one switches the device, and the second one
   * would leave the page with an account that the device refuses. So the server is asked once more which account is
   * signed in.
   */
  async function readAccount(read: SavedRead, waitUntil?: WaitUntil): Promise<Response> {
    const reply = await readApi(read, waitUntil);
    if (!reply.ok || isSavedCopy(reply)) return reply;
    const { owner, epoch } = await store.offlineIdentity();
    if (owner === null || epoch === read.epoch) return reply;
    const account: unknown = await reply.clone().json();
    return isRecord(account) && account.id !== owner ? readApi({ ...read, owner, epoch }, waitUntil) : reply;
  }

  async function readWithoutStore(request: Request): Promise<Response> {
    try {
      return await networkRead(request, network);
    } catch (error) {
      reportFault(error);
      return offlineError("Нет связи, а локальное хранилище недоступно.");
    }
  }

  /** Called when the server has answered a write. */
  function written(path: string): void {
    line.noteOutcome(true);
    retry.clearAll();
    // after a change the user wants to see its result, so reads wait for the server again. A shared place is written
    // every few seconds by itself
    if (path !== "/api/chat-live-locations") line.isSlow = false;
    writtenSince.written(path);
    notify(false);
  }

  return {
    /** For a write that was sent without `mutation`. */
    written,

    /** For files that leave without `mutation`. */
    pieceLeaves: line.pieceLeaves,
    fileLeaves: line.fileLeaves,

    /** Answers a GET of saved data. */
    async api(request: Request, url: URL, waitUntil?: WaitUntil): Promise<Response> {
      const identity = await store.offlineIdentity().catch(orElse(null));
      if (!identity) return readWithoutStore(request);
      const account = request.headers.get("x-quilba-account");
      if (account && identity.owner && account !== identity.owner)
        return refuse(409, "Аккаунт изменился. Обновите экран.");
      const read: SavedRead = { request, url, key: offlineCacheKey(url), ...identity, callBegins: line.callBegins };
      const shown = await findShownFile(read);
      if (shown) return shown;
      const mayOvertake = cachedReadTimeoutMs < readTimeoutMs && isOnline() && !isProbe(request);
      const started = clock();
      const copy = writtenSince.begin(JSON.stringify([read.owner, read.key]));
      const answer = url.pathname === "/api/me" ? readAccount(read, waitUntil) : readApi(read, waitUntil);
      const reading = answer.then((reply) => {
        if (isSavedCopy(reply)) return reply;
        copy.answered();
        if (clock() - started < cachedReadTimeoutMs) line.isSlow = false;
        return reply;
      });
      // the page adds to a history what the user has just done in it, so its old copy does no harm
      const isOld = (copy.isOld && url.pathname !== "/api/thread") || tags.isBehind(read);
      if (!mayOvertake || isOld || offlineMediaPath(url.pathname)) return reading;

      let timer: ReturnType<typeof setTimeout> | undefined;
      const late = new Promise<null>((resolve) => {
        timer = setTimeout(resolve, line.isSlow ? cachedReadTimeoutMs / 8 : cachedReadTimeoutMs, null);
      });
      const first = await Promise.race([reading, late]).finally(() => clearTimeout(timer));
      // a refusal by the device doesn't end a read that the network may still answer
      const reply = first ?? (await findCopy(read, "pending").catch(orElse(null)));
      if (!reply) return reading;
      if (!first) {
        line.isSlow = true;
        try {
          waitUntil?.(reading.catch(unheard));
        } catch (error) {
          reportFault(error);
          // the event is over: the read goes on for as long as the browser lets the worker run
        }
      }
      return reply;
    },

    /**
     * Sends a request of any other method, exactly once. Each one tries: after a lost answer the line may be back, and
     * nobody presses a button to hear what the device believes.
     */
    async mutation(request: Request, url: URL): Promise<Response> {
      if (line.isCutOff()) {
        notify(true);
        return offlineError("Нет сети. Отправка и изменения недоступны. Текст остаётся в черновике.");
      }
      if (url.pathname === "/api/calls") line.beginCall();
      const identity = await store.offlineIdentity().catch(orElse(null));
      const isOutdated = line.watchOutcomes();
      const askedAt = Date.now();
      let response: Response;
      const endUpload = isUpload(url) ? line.beginUpload() : undefined;
      try {
        response = await fetcher(request);
        serverTime.follow(response, askedAt);
      } catch (error) {
        // a request that the page itself has aborted says nothing about the network
        if (request.signal.aborted) throw error;
        if (!isOutdated()) {
          line.noteOutcome(false);
          notify(true);
        }
        return offlineError(
          "Подтверждение отправки не получено. Текст остаётся в черновике; проверьте результат после подключения перед повторной отправкой.",
        );
      } finally {
        endUpload?.();
      }
      written(url.pathname);
      // the page gets the reply even if the device can't store what follows from it
      if (identity) await followWrittenAccount(store, url, response, identity, network).catch(unheard);
      return response;
    },

    /** Notes that the server was reached by another way. Answers false when the account has changed since. */
    async confirmNetworkReachable(epoch: number): Promise<boolean> {
      if ((await store.offlineEpoch()) !== epoch) return false;
      line.noteOutcome(true);
      retry.clearAll();
      notify(false, undefined, { reason: "verified-api" });
      return true;
    },
  };
}
