import { unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { RecentMap } from "../kit/recent-map";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { snapshotKey } from "../store/snapshot-keys";
import { createTermClock, isTimeDue } from "./term-clock";

/**
 * Whether the device may show a conversation from its saved copies. What the server has closed stays closed; a group
 * stays open only for as long as the server has said, on a clock that never went back.
 */

interface ThreadAccessRecord {
  /** New with every decision: a slow read never replaces a decision that came after its start. */
  token: string;
  denied: boolean;
  /** 2 for a group: only then there are the fields below. */
  version?: 2;
  /** When the access ends, in ms; null when it doesn't. */
  deadline?: number | null;
  lastSeen?: number;
  clockChanged?: boolean;
}

export interface ThreadAccessCapture {
  scope: "chat" | "group";
  target: string;
  path: string;
  startedAt: number;
  token: string | null;
  denied: boolean;
}

export interface ThreadAccessOptions {
  clock?: () => number;
  /** How long a record that was read stays valid in memory. An open group asks for it every second. */
  trustMs?: number;
}

/** The paths of a conversation's history and of what belongs to its messages. */
const threadPath = /^\/api\/(thread$|chat-)/;

const asNumber = (value: unknown) => (typeof value === "number" ? value : undefined);

function readAccess(value: unknown): ThreadAccessRecord | null {
  if (!isRecord(value) || typeof value.token !== "string") return null;
  return {
    token: value.token,
    denied: value.denied === true,
    version: value.version === 2 ? 2 : undefined,
    deadline: value.deadline === null ? null : asNumber(value.deadline),
    lastSeen: asNumber(value.lastSeen),
    clockChanged: value.clockChanged === true,
  };
}

/** The conversation that a read belongs to; null for other reads, which this guard leaves alone. */
function conversationOf(address: string | URL) {
  const { pathname, searchParams: fields } = new URL(address, "http://device");
  const scope = fields.get("scope");
  const target = fields.get("target") ?? "";
  if (!threadPath.test(pathname) || (scope !== "chat" && scope !== "group")) return null;
  if (!/^[^\u0000-\u001f\u007f]{1,100}$/.test(target)) return null;
  return { pathname, scope, target, path: `access/thread/${JSON.stringify([scope, target])}` } as const;
}

const readTime = (text: string | null) => (text && /^\d+$/.test(text) ? Number(text) : Number.NaN);

/** The end of local access, counted on the device's own clock; undefined when the server gave no valid stamp. */
function deadlineOf({ target, startedAt }: ThreadAccessCapture, headers: Headers, now: number) {
  const checked = readTime(headers.get("x-quilba-access-checked-at"));
  const until = headers.get("x-quilba-access-expires-at");
  const isClockSound = Number.isSafeInteger(now) && now >= startedAt;
  if (headers.get("x-quilba-group") !== target || !Number.isSafeInteger(checked) || !isClockSound) return undefined;
  if (until === "none") return null;
  const expires = readTime(until);
  const deadline = startedAt + expires - checked;
  return Number.isSafeInteger(expires) && expires >= checked && Number.isSafeInteger(deadline) ? deadline : undefined;
}

/**
 * Whether the server has only repeated its decision. Replies take differently long, so a second more or less is the
 * same end.
 */
function isStillSo(record: ThreadAccessRecord, deadline: number | null, now: number): boolean {
  const { denied, version, clockChanged, lastSeen = 0 } = record;
  if (denied || version !== 2 || clockChanged || now < lastSeen || isTimeDue({ deadline, lastSeen }, now)) return false;
  return record.deadline === deadline || Math.abs(Number(record.deadline ?? Number.NaN) - Number(deadline)) < 1000;
}

/** The record after an answer of the server; undefined when it stays as it is. */
function decide(
  record: ThreadAccessRecord | null,
  capture: ThreadAccessCapture,
  headers: Headers,
  now: number,
): ThreadAccessRecord | undefined {
  if ((record?.token ?? null) !== capture.token) return undefined;
  const token = uuid();
  // an open conversation is read every few seconds: no write when nothing changes
  if (capture.scope === "chat") return record?.denied === false ? undefined : { token, denied: false };
  const deadline = deadlineOf(capture, headers, now);
  if (deadline === undefined) return { token, denied: true };
  if (record && isStillSo(record, deadline, now)) return undefined;
  return { token, denied: false, version: 2, deadline, lastSeen: now, clockChanged: false };
}

export function createThreadOfflineAccess(
  store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">,
  { clock = Date.now, trustMs = 0 }: ThreadAccessOptions = {},
) {
  /** The records as this context has last seen them. */
  const looks = new RecentMap<{ record: ThreadAccessRecord | null; at: number }>(100);
  const view = createTermClock(clock);

  function remember(owner: string, path: string, value: unknown): ThreadAccessRecord | null {
    const record = readAccess(value);
    looks.set(snapshotKey(owner, path), { record, at: clock() });
    return record;
  }

  async function readRecord(owner: string, path: string): Promise<ThreadAccessRecord | null> {
    const last = looks.get(snapshotKey(owner, path));
    const age = last?.record ? clock() - last.at : Number.NaN;
    if (last && age >= 0 && age < trustMs) return last.record;
    return remember(owner, path, (await store.loadSnapshot(owner, path))?.value);
  }

  const changeRecord = async (
    owner: string,
    path: string,
    next: (record: ThreadAccessRecord | null) => ThreadAccessRecord | undefined,
    epoch?: number,
  ) => remember(owner, path, await store.updateSnapshot(owner, path, (stored) => next(readAccess(stored)), epoch));

  /** Whether a group is open by its record. After the clock went back it is closed until the server's next answer. */
  async function isGroupOpen(owner: string, path: string): Promise<boolean> {
    const record = await readRecord(owner, path);
    if (!record || record.denied || record.version !== 2) return false;
    const { token, lastSeen = 0, deadline = 0, clockChanged = false } = record;
    const { isOver, news, ...now } = view({ token, lastSeen, deadline, clockChanged });
    if (news) {
      const noting = changeRecord(owner, path, (newest) =>
        newest?.token === token ? { ...newest, ...news } : undefined,
      );
      // a failed write, as with a full disk, doesn't close the group
      await noting.catch(unheard);
    }
    return !isOver && !now.clockChanged;
  }

  const access = {
    /** What the device believes before the request leaves. */
    async capture(owner: string | null, address: string | URL): Promise<ThreadAccessCapture | null> {
      const conversation = conversationOf(address);
      if (!owner || !conversation) return null;
      const { scope, target, path } = conversation;
      const startedAt = clock();
      const record = await readRecord(owner, path);
      return { scope, target, path, startedAt, token: record?.token ?? null, denied: record?.denied === true };
    },

    /** Whether the saved copy for this address must not be shown. */
    async denied(owner: string | null, address: string | URL): Promise<boolean> {
      const conversation = conversationOf(address);
      if (!owner || !conversation) return false;
      const { scope, path } = conversation;
      return scope === "group" ? !(await isGroupOpen(owner, path)) : (await readRecord(owner, path))?.denied === true;
    },

    /** Closes the conversation after the server has refused its history. */
    async reject(owner: string | null, address: string | URL, epoch: number): Promise<void> {
      const conversation = conversationOf(address);
      if (!owner || conversation?.pathname !== "/api/thread") return;
      const record: ThreadAccessRecord = { token: uuid(), denied: true };
      const stored = await changeRecord(owner, conversation.path, () => record, epoch);
      if (stored?.token !== record.token) throw new Error("Не удалось закрыть сохранённую переписку");
    },

    /** Stores the decision in the server's answer to a read that began with this capture. */
    async confirm(
      owner: string | null,
      capture: ThreadAccessCapture | null,
      epoch: number,
      headers: Headers,
    ): Promise<void> {
      if (!owner || !capture) return;
      const next = (record: ThreadAccessRecord | null) => decide(record, capture, headers, clock());
      if (next(await readRecord(owner, capture.path))) await changeRecord(owner, capture.path, next, epoch);
    },

    /**
     * Reopens a group that is closed because the device's clock went back. `ask` reads it from the server once, and
     * gives the headers of the answer, or null when the server didn't allow the read.
     */
    async unlock(owner: string, address: string, epoch: number, ask: () => Promise<Headers | null>): Promise<boolean> {
      const conversation = conversationOf(address);
      if (!conversation || !(await readRecord(owner, conversation.path))?.clockChanged) return false;
      const capture = await access.capture(owner, address);
      const headers = await ask();
      if (!headers) return false;
      await access.confirm(owner, capture, epoch, headers);
      return !(await access.denied(owner, address));
    },
  };
  return access;
}

export type ThreadOfflineAccess = ReturnType<typeof createThreadOfflineAccess>;
