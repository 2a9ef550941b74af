import { isRecord, recordsOf, textOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { serverNow } from "../kit/server-time";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineIdentity } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";
import { keptReads, type ReadForEach } from "../worker/kept-reads";
import { offlineCacheKey } from "../worker/offline-policy";
import { removeEndedCopies, removeUnshownFiles } from "./ended-copies";
import { createKeptReading, type KeptReadingOptions } from "./kept-reading";
import type { MediaSpace } from "./offline-space";
import { openPreparedChats, type PreparedChat, type PreparedChats, type PreparedStore } from "./prepared-chats";

/**
 * Reads everything that the app needs without a network, one request after another. The service worker keeps the
 * copies; the run looks into the store whether they are there, and ends as soon as the account has changed.
 */

export interface PreparationResult {
  /** Whether everything is on the device. */
  complete: boolean;
  /** How many conversations were read up to their first message. */
  completed: number;
  attachments?: number;
  missingAttachments?: number;
  /** How many attachments were left out to save space. */
  spaceDeferred?: number;
  /** Set when the run has stopped because a call or a recording needs the line. */
  paused?: true;
}

export interface PreparationStep {
  completed: number;
  total: number;
  attachments: number;
  missingAttachments: number;
}

export interface OfflineDataOptions {
  fetcher?: Fetcher;
  store?: KeptReadingOptions["store"] & PreparedStore;
  /** The files to skip. A caller that keeps this map spares the next run the files that this one couldn't download. */
  leftOut?: KeptReadingOptions["leftOut"];
  /** False when only the conversations are to be read. */
  withSections?: boolean;
  onProgress?: (step: PreparationStep) => void;
  timeoutMs?: number;
  canContinue: () => boolean;
  space: () => Promise<MediaSpace>;
  /** Called with the conversations that the server lists, as "scope/id", and the time of the question. */
  onListed?: (identity: OfflineIdentity, chats: ReadonlySet<string>, askedAt: number) => Promise<void>;
}

/** Ends a run early. The saved copies stay, and the next run goes on from there. */
class RunEnded extends Error {
  constructor(readonly result: PreparationResult) {
    super("preparation ended");
  }
}

const isShortId = (id: unknown): id is string => typeof id === "string" && id.length >= 1 && id.length <= 200;
const isRunOut = (expires: unknown) => typeof expires === "number" && expires <= serverNow();

/** When the first message of a page, or of a quote in it, disappears; null when none will. */
function endOf(page: unknown): number | null {
  const messages = recordsOf(isRecord(page) ? page.messages : []);
  const quotes = recordsOf(messages.map(({ reply }) => reply));
  const ends = [...messages, ...quotes].flatMap(({ expires }) => (typeof expires === "number" ? [expires] : []));
  return ends.length > 0 ? Math.min(...ends) : null;
}

/** The fields with which a search begins in the town of this account. */
function townOf(me: unknown): string {
  const { country, city }: Record<string, unknown> = isRecord(me) && isRecord(me.profile) ? me.profile : {};
  const known = Object.entries({ country: textOf(country).trim(), city: textOf(city).trim() });
  return String(new URLSearchParams(known.filter(([, value]) => value)));
}

export async function warmOfflineData({
  fetcher = (url, options) => fetch(url, options),
  store = offlineStore,
  leftOut = new Map(),
  withSections = true,
  onProgress = () => {},
  timeoutMs = 10_000,
  canContinue,
  space,
  onListed = async () => {},
}: OfflineDataOptions): Promise<PreparationResult> {
  const reading = createKeptReading({ fetcher, store, timeoutMs, leftOut });
  const counts = { completed: 0, attachments: 0, missingAttachments: 0, spaceDeferred: 0 };
  const handledFiles = new Set<string>();
  /** How many attachments were skipped because the user has deleted their copies. */
  let clearedFiles = 0;

  const unfinished = () => new RunEnded({ complete: false, completed: counts.completed });

  function checkpoint(): void {
    if (!canContinue()) throw new RunEnded({ complete: false, paused: true, ...counts });
  }

  async function keep(path: string): Promise<unknown> {
    const data = await reading.keep(path);
    if (data === undefined) throw unfinished();
    return data;
  }

  async function keepList(path: string): Promise<Record<string, unknown>[]> {
    const list = await keep(path);
    if (!Array.isArray(list)) throw unfinished();
    return list.filter(isRecord);
  }

  async function keepFile(path: string): Promise<void> {
    if (handledFiles.has(path)) return;
    handledFiles.add(path);
    if (await reading.hasFile(path)) counts.attachments += 1;
    else if (await reading.isCleared(path)) clearedFiles += 1;
    else if (!(await space()).allowed) counts.spaceDeferred += 1;
    else {
      const outcome = await reading.keepFile(path);
      if (outcome === "here") counts.attachments += 1;
      if (outcome === "missing") counts.missingAttachments += 1;
    }
  }

  /** Saves the attachments of messages or notes. `address` gives the fields that name the file of a record. */
  async function keepFiles(items: unknown[], address: (id: string) => Record<string, string>): Promise<void> {
    for (const item of items) {
      if (!isRecord(item) || !item.media) continue;
      checkpoint();
      if (isShortId(item.id)) await keepFile(`chat-file?${new URLSearchParams(address(item.id))}`);
      else counts.missingAttachments += 1;
    }
  }

  /** Reads again the saved cards of a conversation, such as polls, so that none seems open after its end. */
  async function keepCards(conversation: Record<string, string>): Promise<void> {
    for (const [path, { isAlone }] of Object.entries(keptReads)) {
      const address = `${path}?${new URLSearchParams(conversation)}`;
      if (isAlone && (await reading.isKept(address))) await reading.keep(address);
    }
  }

  /**
   * Saves the history of a conversation, from the newest page to the first one, and answers the paths of the copies. Of
   * the pages on the device only those are read again that have changed, or from which a message has disappeared.
   */
  async function keepHistory(scope: string, target: string, held: PreparedChat | null, isSame: boolean) {
    const pages = new Set<string>();
    const ends: number[] = [];
    let cursor: unknown = "";
    let changed: unknown = isSame ? null : "";
    while (cursor !== null) {
      checkpoint();
      const path = `thread?${new URLSearchParams({ scope, target, ...(cursor !== "" && { before: String(cursor) }) })}`;
      const key = offlineCacheKey(`/api/${path}`);
      if (typeof cursor !== "string" || cursor.length > 3000 || pages.has(key)) throw new Error("Invalid history page");
      pages.add(key);
      const kept = cursor === changed ? undefined : await reading.copyOf(path);
      const copy = isRunOut(endOf(kept)) ? undefined : kept;
      const page = copy ?? (await keep(held ? `${path}&since=${held.revision}` : path));
      if (!isRecord(page) || !Array.isArray(page.messages)) throw new Error("Invalid history page");
      if (copy === undefined && page.cards) await keepCards({ scope, target });
      const messages = page.messages.filter((item) => isRecord(item) && !item.deleted && !isRunOut(item.expires));
      await keepFiles(messages, (message) => ({ scope, target, message }));
      ends.push(endOf(page) ?? Number.POSITIVE_INFINITY);
      cursor = page.nextCursor || null;
      if (copy === undefined) changed = page.changedCursor === undefined ? cursor : page.changedCursor;
    }
    return { pages, ends: Math.min(...ends) };
  }

  async function keepConversation(
    { scope, id, revision }: Record<string, unknown>,
    prepared: PreparedChats,
  ): Promise<void> {
    const held = prepared.get(`${scope}/${id}`);
    const isSame = held !== null && held.revision === revision;
    if (isSame) {
      const { here, left } = prepared.filesOf(`${scope}/${id}`, held);
      if (!isRunOut(held.ends) && (left === 0 || !(await space()).allowed)) {
        counts.attachments += here;
        counts.spaceDeferred += left;
        return;
      }
    }
    const before = { ...counts, clearedFiles };
    const { pages, ends } = await keepHistory(String(scope), String(id), held, isSame);
    if (typeof revision !== "number") return;
    const attachments = counts.attachments - before.attachments;
    const missing = counts.missingAttachments - before.missingAttachments;
    const left = missing + counts.spaceDeferred - before.spaceDeferred + clearedFiles - before.clearedFiles;
    await prepared.set(`${scope}/${id}`, { revision, attachments, left, ends }, pages);
  }

  async function keepConversations(identity: OfflineIdentity): Promise<void> {
    const askedAt = Date.now();
    const chats = (await keepList("inbox")).filter(
      ({ scope, id }) => (scope === "chat" || scope === "group") && typeof id === "string",
    );
    const listed = new Set(chats.map(({ scope, id }) => `${scope}/${id}`));
    await onListed(identity, listed, askedAt);
    const prepared = await openPreparedChats(store, identity);
    prepared.keepOnly(listed);
    try {
      for (const chat of chats) {
        await keepConversation(chat, prepared);
        counts.completed += 1;
        const { completed, attachments, missingAttachments } = counts;
        onProgress({ completed, total: chats.length, attachments, missingAttachments });
      }
    } finally {
      await prepared.save();
    }
    await prepared.removeNeedlessPages();
  }

  async function keepForEach(path: string, rows: Record<string, unknown>[], { as, views = [{}], file }: ReadForEach) {
    for (const id of new Set(rows.map((row) => row.id))) {
      if (!isShortId(id)) throw unfinished();
      for (const view of views) {
        checkpoint();
        const address = `${path}?${new URLSearchParams({ [as]: id, ...view })}`;
        if (file) await keepFiles(await keepList(address), (row) => ({ [file]: row }));
        else await keep(address);
      }
    }
  }

  /** Saves everything but the conversations. */
  async function keepSections(identity: OfflineIdentity): Promise<void> {
    const startedAt = Date.now();
    const answers = new Map<string, unknown>();
    const town = townOf(await reading.copyOf("me"));
    for (const [path, { ahead, opensInTown }] of Object.entries(keptReads)) {
      if (!ahead) continue;
      checkpoint();
      if (opensInTown && town) await keep(`${path}?${town}`);
      if (ahead === true) answers.set(path, await keep(path));
      else if (!("list" in ahead)) {
        for (const view of ahead.views) {
          checkpoint();
          await keep(`${path}?${new URLSearchParams(view)}`);
        }
      } else {
        const rows = answers.get(ahead.list);
        if (!Array.isArray(rows)) throw unfinished();
        await keepForEach(path, rows.filter(isRecord), ahead);
      }
    }
    const { ask } = reading;
    for (const path of await removeEndedCopies({ store, identity, lists: answers, startedAt, ask })) {
      checkpoint();
      await reading.keep(path);
    }
    await removeUnshownFiles(store, identity, startedAt);
  }

  async function keepAll(): Promise<PreparationResult> {
    const identity = await reading.open();
    if (!identity) throw unfinished();
    await keepConversations(identity);
    if (withSections) await keepSections(identity);
    const isWhole = counts.missingAttachments === 0 && counts.spaceDeferred === 0;
    return { complete: isWhole && (await isCurrentIdentity(store, identity)), ...counts };
  }

  try {
    return await keepAll();
  } catch (error) {
    if (error instanceof RunEnded) return error.result;
    throw error;
  }
}
