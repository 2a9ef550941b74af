import { unheard } from "../kit/faults";
import { isRecord, statusOf } from "../kit/records";
import { type HeldIdentity, holdIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { createTopicLease, type TopicLeases } from "./topic-lease";
import { type AccessWatchOptions, watchTopicAccess } from "./watch-access";

/**
 * Sends all requests of the topics panel. Each answer tells until when its group or topic may be read. From then on the
 * access to what is on the screen is watched, and nothing is sent once it has ended.
 */

/** A refusal by the device itself, without an answer of the server. */
class TransportRefusal extends Error {
  constructor(
    readonly status: 400 | 403 | 409,
    message: string,
  ) {
    super(message);
  }
}

export type TopicCall = (path: string, body?: Record<string, unknown>) => Promise<unknown>;

export interface TopicTransportOptions {
  owner: string;
  group: string;
  api: TopicCall;
  /** The screen that asks is still there. */
  isCurrent: () => boolean;
  /** Called once, when the group can't be read any more. */
  onRevoked?: () => void;
  /** Called when a topic on the screen can't be read any more. */
  onTopicRevoked?: (topic: string) => void;
  store?: Pick<offlineStore.OfflineStore, "loadSnapshot" | "updateSnapshot" | "offlineIdentity">;
  clock?: () => number;
  watch?: (options: AccessWatchOptions) => { close(): void };
}

const reads = ["/topics", "/topics/messages", "/topics/topic-access"];
const writes = [
  "/topics/create",
  "/topics/configure",
  "/topics/post",
  "/topics/comment",
  ...["configure", "grant", "revoke"].map((name) => `/topics/topic-access/${name}`),
];
/** Requests that need access to their topic. */
const topicCalls = ["/topics/messages", "/topics/post", "/topics/comment"];
/** Requests that the server refuses with a 403 when access has ended. */
const decisive = ["/topics", ...topicCalls];

const mostOnScreen = 8;
const mostAttempts = 4;
const nowhere = "http://device";

/** The group, or one of its topics. */
interface Place {
  leases: TopicLeases;
  id: string;
  /** The request whose answer tells about the access to this place. */
  read: string;
  lose: () => void;
}

export function createTopicAccessTransport({
  owner,
  group,
  api,
  isCurrent,
  onRevoked = () => undefined,
  onTopicRevoked = () => undefined,
  store = offlineStore,
  clock = Date.now,
  watch = watchTopicAccess,
}: TopicTransportOptions) {
  let isClosed = false;
  let isGroupLost = false;
  let groupWatch: { close(): void } | null = null;
  /** How many changes are under way. */
  let changing = 0;
  /** The topics on the screen. Every new screen gets a new object. */
  let view: { topics: string[]; watch?: { close(): void } } = { topics: [] };

  const isHere = () => !isClosed && isCurrent();
  const query = (fields: Record<string, string>) => new URLSearchParams({ group, ...fields });

  const wholeGroup: Place = {
    leases: createTopicLease({ store, clock }),
    id: group,
    read: `/topics?${query({})}`,
    lose: loseGroup,
  };
  const prefix = `access/per-topic/${JSON.stringify(group)}/`;
  const topicLeases = createTopicLease({
    store: {
      loadSnapshot: (account, path) => store.loadSnapshot(account, prefix + path),
      updateSnapshot: (account, path, ...change) => store.updateSnapshot(account, prefix + path, ...change),
    },
    clock,
  });
  function placeOf(topic: unknown): Place {
    if (typeof topic !== "string" || !/^[^\u0000-\u001f\u007f]{1,100}$/.test(topic))
      throw new TransportRefusal(400, "Неверная тема");
    return {
      leases: topicLeases,
      id: topic,
      read: `/topics/messages?${query({ topic })}`,
      lose: () => loseTopic(topic),
    };
  }

  const changed = () => new TransportRefusal(409, "Аккаунт или переписка изменились");
  const begin = () => holdIdentity(store, owner, { isHere: () => changing > 0 || isHere(), changed });

  function replaceView(topics: string[]): typeof view {
    view.watch?.close();
    view = { topics };
    return view;
  }

  function loseGroup(): void {
    groupWatch?.close();
    groupWatch = null;
    replaceView([]);
    if (!isHere() || isGroupLost) return;
    isGroupLost = true;
    onRevoked();
  }

  function loseTopic(topic: string): void {
    if (!view.topics.includes(topic)) return;
    replaceView([]);
    if (isHere()) onTopicRevoked(topic);
  }

  /** When the device's clock was set back, the server is asked before access counts as ended. */
  async function allows({ leases, id, read }: Place, { epoch }: HeldIdentity): Promise<boolean> {
    const state = await leases.look(owner, id, epoch);
    if (state !== "clock changed") return state === "open";
    await request(read).catch(unheard);
    return leases.allowed(owner, id, epoch);
  }

  function watchGroup(): void {
    isGroupLost = false;
    groupWatch ??= watch({ check, revoke: loseGroup, isCurrent: isHere });
  }

  /** Sends a request. When the server denies access, the place is closed. */
  async function send(place: Place, path: string, body: Record<string, unknown> | undefined, held: HeldIdentity) {
    const captured = await place.leases.capture(owner, place.id);
    await held.guard();
    const reply = await api(path, body).catch(async (error: unknown) => {
      const isRefused = statusOf(error) === 403 && isHere() && decisive.includes(new URL(path, nowhere).pathname);
      if (isRefused && (await place.leases.revoke(owner, captured, held.epoch))) place.lose();
      throw error;
    });
    // what the server has answered to a write is done, whether or not its panel is still open
    if (body === undefined) await held.guard();
    return { captured, reply };
  }

  async function readPlace(place: Place, path: string, held: HeldIdentity): Promise<unknown> {
    const { epoch, guard } = held;
    // when two reads of one place overlap, the slower one can't save its answer, and asks again
    for (let attempt = 0; attempt < mostAttempts; attempt += 1) {
      const { captured, reply } = await send(place, path, undefined, held);
      const access = isRecord(reply) ? reply.access : null;
      if (!(await place.leases.save(owner, captured, access, epoch))) {
        await guard();
        continue;
      }
      if (!(await place.leases.allowed(owner, place.id, epoch))) {
        place.lose();
        throw new TransportRefusal(403, "Срок доступа закончился");
      }
      if (place === wholeGroup) watchGroup();
      return reply;
    }
    throw new TransportRefusal(409, "Срок изменился во время загрузки. Повторите проверку");
  }

  /** Returns the server's answer. Fails without a request when access has ended. */
  async function request(path: string, body?: Record<string, unknown>): Promise<unknown> {
    const { origin, pathname, searchParams } = new URL(path, nowhere);
    const isRead = body === undefined;
    const fields = body ?? Object.fromEntries(searchParams);
    if (origin !== nowhere || !(isRead ? reads : writes).includes(pathname) || fields.group !== group)
      throw new TransportRefusal(400, "Неверный адрес темы");
    const held = await begin();
    if (!isRead && !(await allows(wholeGroup, held))) {
      loseGroup();
      throw new TransportRefusal(403, "Срок доступа закончился. Подтвердите продление на сервере");
    }
    const isTopicCall = topicCalls.includes(pathname);
    const place = isTopicCall ? placeOf(fields.topic) : wholeGroup;
    if (isRead && pathname !== "/topics/topic-access") return readPlace(place, path, held);
    if (isTopicCall) {
      for (const topic of new Set([place.id, ...view.topics])) {
        if (await allows(placeOf(topic), held)) continue;
        loseTopic(topic);
        throw new TransportRefusal(403, "Срок доступа к теме закончился");
      }
    }
    return (await send(place, path, body, held)).reply;
  }

  async function check(): Promise<boolean> {
    return isHere() && allows(wholeGroup, await begin());
  }

  return {
    request,
    check,

    /** Runs a change that reads before it writes: closing the screen doesn't stop it halfway. */
    async change<Result>(work: () => Promise<Result>): Promise<Result> {
      changing += 1;
      try {
        return await work();
      } finally {
        changing -= 1;
      }
    },

    /** Watches the access to the group, of which the device knows by an earlier request. */
    watchGroup,

    /** Whether both the group and this topic can be read. */
    async checkTopic(topic: string): Promise<boolean> {
      const place = placeOf(topic);
      return (await check()) && allows(place, await begin());
    },

    /** Watches the access to the topics on the screen. An empty list means that the screen is changing. */
    watchTopics(ids: readonly string[]): void {
      if (!Array.isArray(ids) || ids.length > mostOnScreen) throw new TransportRefusal(400, "Неверные темы");
      const places = [...new Set(ids)].map(placeOf);
      const shown = replaceView(places.map(({ id }) => id));
      if (places.length === 0 || !isHere()) return;
      let lost: Place | undefined;
      shown.watch = watch({
        isCurrent: () => isHere() && view === shown,
        async check() {
          const held = await begin();
          for (const place of places) {
            if (await allows(place, held)) continue;
            lost = place;
            return false;
          }
          return true;
        },
        revoke: () => lost?.lose(),
      });
    },

    close(): void {
      isClosed = true;
      groupWatch?.close();
      replaceView([]);
    },
  };
}
