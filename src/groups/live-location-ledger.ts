import { sameData } from "../kit/same-data";
import { serverNow } from "../kit/server-time";
import { changeRecord, needIdentity } from "../store/device-record";
import {
  isLiveSession,
  isStopAsked,
  type LiveLocationSession,
  liveSessionsPath,
  readLiveSessions,
} from "../store/live-sessions";
import * as offlineStore from "../store/offline-store";
import type { LiveLocationIntent, LiveLocationSharing } from "./live-location-records";

/**
 * The location sharings that this account has started or stopped on this device, in the order of their writing. After a
 * restart they are resumed, and stops that the server has missed are sent.
 */

const mostSessions = 32;
const hourMs = 3_600_000;
/** Allows for the way to the server, which counts the hours from the arrival of the request. */
const arrivalMs = 30_000;

type Sessions = readonly LiveLocationSession[];

export function createLiveLocationLedger(store: offlineStore.RecordStore = offlineStore, now = serverNow) {
  const left = (sessions: Sessions) => sessions.filter(({ endsAt }) => endsAt > now());

  async function check(owner: string, epoch: number): Promise<void> {
    await needIdentity(store, { owner, epoch });
  }

  /** Returns the sessions as they were stored. Every change also removes expired ones. */
  async function change(
    owner: string,
    epoch: number,
    step: (sessions: LiveLocationSession[]) => Sessions,
  ): Promise<Sessions> {
    await check(owner, epoch);
    const written = await changeRecord<{ items: Sessions }>(
      store,
      { owner, epoch },
      liveSessionsPath,
      (record) => record as { items: Sessions } | null,
      (record) => {
        const items = step(left(readLiveSessions(record)));
        return sameData(items, record?.items ?? []) ? undefined : { items };
      },
      "strict",
    );
    await check(owner, epoch);
    if (!written) throw new Error("Не удалось сохранить состояние трансляции");
    return written.value?.items ?? [];
  }

  function checked(session: LiveLocationSession, owner: string): LiveLocationSession {
    if (session.owner !== owner || !isLiveSession(session)) throw new Error("Некорректная трансляция");
    return session;
  }

  function add(sessions: Sessions, session: LiveLocationSession): Sessions {
    if (sessions.length >= mostSessions) throw new Error("Слишком много сохранённых трансляций");
    return [...sessions, session];
  }

  const settle = (id: string, status: LiveLocationSession["status"]) => (session: LiveLocationSession) =>
    session.id === id && session.status !== "stopped" ? { ...session, status } : session;

  return {
    /** Stores a sharing before the server is asked, so that the device can stop it even when the answer is lost. */
    async rememberIntent(owner: string, { id, scope, target, hours }: LiveLocationIntent, epoch: number) {
      const endsAt = now() + hours * hourMs + arrivalMs;
      const session = checked(
        { id, owner, scope, target, hours, endsAt, sequence: 0, status: "creating", provisional: true },
        owner,
      );
      return change(owner, epoch, (sessions) =>
        sessions.some((other) => other.id === id) ? sessions : add(sessions, session),
      );
    },

    /** Stores the server's answer. A stop that was requested meanwhile stays. */
    async remember(owner: string, sharing: LiveLocationSharing, epoch: number) {
      const { id, scope, target, hours, endsAt, sequence = 0 } = sharing;
      const session = checked(
        { id, owner: sharing.owner, scope, target, hours, endsAt, sequence, status: "tracking" },
        owner,
      );
      if (endsAt <= now()) throw new Error("Трансляция завершена");
      return change(owner, epoch, (sessions) => {
        const old = sessions.find((other) => other.id === id);
        if (!old) return add(sessions, session);
        const isSame = old.scope === scope && old.target === target && (old.provisional || old.endsAt === endsAt);
        if (!isSame) throw new Error("Трансляция изменилась");
        const status = isStopAsked(old) ? old.status : "tracking";
        const next = { ...session, status, sequence: Math.max(sequence, old.sequence) };
        return sameData(old, next) ? sessions : [...sessions.filter((other) => other !== old), next];
      });
    },

    async markStop(owner: string, id: string, epoch: number) {
      return change(owner, epoch, (sessions) => {
        if (!sessions.some((session) => session.id === id)) throw new Error("Состояние трансляции не сохранено");
        return sessions.map(settle(id, "stop-pending"));
      });
    },

    async confirmStopped(owner: string, id: string, epoch: number) {
      return change(owner, epoch, (sessions) => sessions.map(settle(id, "stopped")));
    },

    async list(owner: string, epoch: number): Promise<LiveLocationSession[]> {
      await check(owner, epoch);
      const record = await store.loadSnapshot(owner, liveSessionsPath);
      await check(owner, epoch);
      return left(readLiveSessions(record?.value));
    },
  };
}

export type LiveLocationLedger = ReturnType<typeof createLiveLocationLedger>;
