import { withDeadline } from "../kit/deadline";
import { isRecord } from "../kit/records";
import { type Fetcher, requestJson } from "../kit/request-json";
import * as offlineStore from "../store/offline-store";
import { keptReads, type ReadForEach } from "../worker/kept-reads";
import { offlineCacheKey } from "../worker/offline-policy";
import type { MediaSpace } from "./offline-space";

/**
 * Reads everything that the app needs without a network, one request after another. The service worker keeps the
 * copies; the run looks into the store whether they are there, and ends as soon as the account has changed.
 */

export interface PreparationResult {
  /** Everything is on the device. */
  complete: boolean;
  /** Conversations read to their first message. */
  completed: number;
  attachments?: number;
  missingAttachments?: number;
  /** Attachments left out to save space. */
  spaceDeferred?: number;
  /** A call or a recording needed the line. */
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
  epoch?: () => Promise<number>;
  owner?: () => Promise<string | null>;
  snapshot?: (owner: string, path: string) => Promise<{ value: unknown } | null>;
  onProgress?: (step: PreparationStep) => void;
  timeoutMs?: number;
  canContinue: () => boolean;
  space: () => Promise<MediaSpace>;
}

/** Ends a run before its time: what is saved stays, and the next run goes on from there. */
class RunEnded extends Error {
  constructor(readonly result: PreparationResult) {
    super("preparation ended");
  }
}

const isShortId = (id: unknown): id is string => typeof id === "string" && id.length >= 1 && id.length <= 200;
const isRunOut = (expires: unknown) => typeof expires === "number" && expires <= Date.now();

export async function warmOfflineData({
  fetcher = (url, options) => fetch(url, options),
  epoch = offlineStore.offlineEpoch,
  owner = offlineStore.offlineOwner,
  snapshot = offlineStore.loadSnapshot,
  onProgress = () => {},
  timeoutMs = 10_000,
  canContinue,
  space,
}: OfflineDataOptions): Promise<PreparationResult> {
  let account = "";
  let startEpoch = 0;
  const counts = { completed: 0, attachments: 0, missingAttachments: 0, spaceDeferred: 0 };
  const handledFiles = new Set<string>();

  const unfinished = () => new RunEnded({ complete: false, completed: counts.completed });
  const isValid = async () => (await epoch()) === startEpoch && (await owner()) === account;

  function checkpoint(): void {
    if (!canContinue()) throw new RunEnded({ complete: false, paused: true, ...counts });
  }

  /** The server's answer; undefined when it refuses. */
  async function read(path: string): Promise<unknown> {
    // a copy from the device is no use here: the line may take as long as it needs
    const headers: Record<string, string> = { "x-quilba-connectivity-probe": "1" };
    if (account) headers["x-quilba-account"] = account;
    const { response, data } = await requestJson(
      `/api/${path}`,
      { cache: "no-store", headers },
      { fetcher, timeoutMs },
    );
    if (response.status === 401 || response.headers.has("x-quilba-offline")) throw new Error("No answer of the server");
    return response.ok ? data : undefined;
  }

  async function savedCopy(path: string): Promise<{ value: unknown } | null> {
    if (!(await isValid())) return null;
    const copy = await snapshot(account, offlineCacheKey(`/api/${path}`));
    return (await isValid()) ? copy : null;
  }

  async function keep(path: string): Promise<unknown> {
    const data = await read(path);
    if (data === undefined || !(await savedCopy(path))) throw unfinished();
    return data;
  }

  async function keepList(path: string): Promise<Record<string, unknown>[]> {
    const list = await keep(path);
    if (!Array.isArray(list)) throw unfinished();
    return list.filter(isRecord);
  }

  const holdsFile = async (path: string) => (await savedCopy(path))?.value instanceof Blob;

  async function fetchFile(path: string): Promise<boolean> {
    const headers = { "x-quilba-account": account, "x-quilba-offline-prepare": "1" };
    const response = await withDeadline(
      timeoutMs,
      (signal) => fetcher(`/api/${path}`, { cache: "no-store", headers, signal }),
      () => new Error("Не удалось сохранить вложение для работы без сети"),
    );
    // the worker has sealed its copy before it answered
    await response.body?.cancel();
    return response.ok && response.status !== 206 && holdsFile(path);
  }

  async function keepFile(path: string): Promise<void> {
    if (handledFiles.has(path)) return;
    handledFiles.add(path);
    if (await holdsFile(path)) counts.attachments += 1;
    else if (!(await isValid())) counts.missingAttachments += 1;
    else if (!(await space()).allowed) counts.spaceDeferred += 1;
    else if (await fetchFile(path)) counts.attachments += 1;
    else counts.missingAttachments += 1;
  }

  /** The attachments of messages or notes; `address` names the record that carries the file. */
  async function keepFiles(items: unknown[], address: (id: string) => Record<string, string>): Promise<void> {
    for (const item of items) {
      if (!isRecord(item) || !item.media) continue;
      checkpoint();
      if (isShortId(item.id)) await keepFile(`chat-file?${new URLSearchParams(address(item.id))}`);
      else counts.missingAttachments += 1;
    }
  }

  async function keepConversation(scope: string, target: string): Promise<void> {
    const cursors = new Set<string>();
    let before = "";
    do {
      checkpoint();
      const page = await keep(`thread?${new URLSearchParams({ scope, target, ...(before && { before }) })}`);
      if (!isRecord(page) || !Array.isArray(page.messages)) throw new Error("Invalid history page");
      const messages = page.messages.filter((item) => isRecord(item) && !item.deleted && !isRunOut(item.expires));
      await keepFiles(messages, (message) => ({ scope, target, message }));
      const next = page.nextCursor || "";
      if (typeof next !== "string" || next.length > 3000 || cursors.has(next)) throw new Error("Invalid history page");
      cursors.add(next);
      before = next;
    } while (before);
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

  /** Everything but the conversations. */
  async function keepSections(): Promise<void> {
    const answers = new Map<string, unknown>();
    for (const [path, { ahead }] of Object.entries(keptReads)) {
      if (!ahead) continue;
      checkpoint();
      if (ahead === true) answers.set(path, await keep(path));
      else {
        const rows = answers.get(ahead.list);
        if (!Array.isArray(rows)) throw unfinished();
        await keepForEach(path, rows.filter(isRecord), ahead);
      }
    }
  }

  async function keepAll(): Promise<PreparationResult> {
    const me = await read("me");
    if (!isRecord(me) || typeof me.id !== "string" || !me.id) throw unfinished();
    account = me.id;
    startEpoch = await epoch();
    if (!(await savedCopy("me"))) throw unfinished();

    const chats = (await keepList("inbox")).filter(
      ({ scope, id }) => (scope === "chat" || scope === "group") && typeof id === "string",
    );
    for (const { scope, id } of chats) {
      await keepConversation(String(scope), String(id));
      counts.completed += 1;
      const { completed, attachments, missingAttachments } = counts;
      onProgress({ completed, total: chats.length, attachments, missingAttachments });
    }
    await keepSections();
    const isWhole = counts.missingAttachments === 0 && counts.spaceDeferred === 0;
    return { complete: isWhole && (await isValid()), ...counts };
  }

  try {
    return await keepAll();
  } catch (error) {
    if (error instanceof RunEnded) return error.result;
    throw error;
  }
}
