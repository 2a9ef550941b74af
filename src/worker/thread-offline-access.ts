import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";

/**
 * Whether the device may show a conversation from its saved copies. What the server has closed stays closed; a group
 * stays open only for as long as the server has said, on a clock that never went back.
 */

interface ThreadAccessRecord {
  /** New with every decision: a slow read never replaces a decision that came after its start. */
  token: string;
  denied: boolean;
  /** With 2 come the fields of a group. */
  version?: 2;
  /** ms; null is without end. */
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
}

/** The history of a conversation, and all that hangs on its messages. */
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

export function createThreadOfflineAccess(
  store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">,
  { clock = Date.now }: ThreadAccessOptions = {},
) {
  /** Notes the time in the record of a group and answers what it says now. */
  async function checkGroup(owner: string, path: string): Promise<boolean> {
    let now = Number.NaN;
    const value = await store.updateSnapshot(owner, path, (stored) => {
      const record = readAccess(stored);
      now = clock();
      if (!record || record.lastSeen === now) return undefined;
      if (!Number.isSafeInteger(now)) return { ...record, clockChanged: true };
      const lastSeen = Math.max(record.lastSeen ?? 0, now);
      return { ...record, lastSeen, clockChanged: record.clockChanged || now < lastSeen };
    });
    const record = readAccess(value);
    if (!record || record.denied || record.version !== 2 || record.clockChanged) return false;
    const { deadline } = record;
    return deadline === null || (deadline !== undefined && Number.isSafeInteger(deadline) && deadline > now);
  }

  return {
    /** Before the request leaves: what the device believes now. */
    async capture(owner: string | null, address: string | URL): Promise<ThreadAccessCapture | null> {
      const conversation = conversationOf(address);
      if (!owner || !conversation) return null;
      const { scope, target, path } = conversation;
      const startedAt = clock();
      const record = readAccess((await store.loadSnapshot(owner, path))?.value);
      return { scope, target, path, startedAt, token: record?.token ?? null, denied: record?.denied === true };
    },

    /** Before a saved copy is shown. */
    async denied(owner: string | null, address: string | URL): Promise<boolean> {
      const conversation = conversationOf(address);
      if (!owner || !conversation) return false;
      const { scope, path } = conversation;
      if (scope === "group") return !(await checkGroup(owner, path));
      return readAccess((await store.loadSnapshot(owner, path))?.value)?.denied === true;
    },

    /** The server has refused the history of this conversation. */
    async reject(owner: string | null, address: string | URL, epoch: number): Promise<void> {
      const conversation = conversationOf(address);
      if (!owner || conversation?.pathname !== "/api/thread") return;
      const record: ThreadAccessRecord = { token: uuid(), denied: true };
      const stored = readAccess(await store.updateSnapshot(owner, conversation.path, () => record, epoch));
      if (stored?.token !== record.token) throw new Error("Не удалось закрыть сохранённую переписку");
    },

    /** The server has answered a read that began with this capture. */
    async confirm(
      owner: string | null,
      capture: ThreadAccessCapture | null,
      epoch: number,
      headers: Headers,
    ): Promise<void> {
      if (!owner || !capture) return;
      await store.updateSnapshot(
        owner,
        capture.path,
        (stored): ThreadAccessRecord | undefined => {
          const record = readAccess(stored);
          if ((record?.token ?? null) !== capture.token) return undefined;
          const token = uuid();
          // an open conversation is read every few seconds: no write when nothing changes
          if (capture.scope === "chat") return record?.denied === false ? undefined : { token, denied: false };
          const lastSeen = clock();
          const deadline = deadlineOf(capture, headers, lastSeen);
          if (deadline === undefined) return { token, denied: true };
          return { token, denied: false, version: 2, deadline, lastSeen, clockChanged: false };
        },
        epoch,
      );
    },
  };
}

export type ThreadOfflineAccess = ReturnType<typeof createThreadOfflineAccess>;
