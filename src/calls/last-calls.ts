import type { App } from "../app/app";
import { orElse, unheard } from "../kit/faults";
import { isRecord, recordsOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import type { InboxRow } from "../model/chat-records";
import * as offlineStore from "../store/offline-store";
import { offlineCacheKey } from "../worker/offline-policy";

const path = "calls/history";
const occasions = ["focus", "online", "quilba-account-context-changed", "quilba-call-over", "quilba-missed-calls"];

type Times = Map<unknown, number>;

function readTimes(reply: unknown): Times {
  const times: Times = new Map();
  for (const { peer, created } of recordsOf(isRecord(reply) && reply.items))
    times.set(peer, Math.max(Number(created) || 0, times.get(peer) ?? 0));
  return times;
}

export interface LastCallsOptions extends Pick<App, "api" | "getOwner"> {
  onChange: () => void;
  store?: Pick<typeof offlineStore, "loadSnapshot">;
}

/** Remembers when each person was last called or has called, because the chat list sorts by that, too. */
export function createLastCalls({ api, getOwner, onChange, store = offlineStore }: LastCallsOptions) {
  let known: { owner: string; times: Times } | null = null;
  let isFollowing = false;

  const refresh = createRounds(async () => {
    const owner = getOwner();
    if (!owner) return;
    const times = readTimes(await api(path, undefined, owner, { serverFirst: true }));
    const before = known?.owner === owner ? known.times : new Map();
    known = { owner, times };
    if (!sameData([...times], [...before])) onChange();
  });
  // a failed read is repeated at the next occasion
  const refreshLastCalls = () => void refresh().catch(unheard);

  return {
    /** Reads the device's copy, so that the first drawing of the list already has the order that stays. */
    async prepare(): Promise<void> {
      const owner = getOwner();
      if (!owner || known?.owner === owner) return;
      const copy = await store.loadSnapshot(owner, offlineCacheKey(`/api/${path}`)).catch(orElse(null));
      // the server may have answered meanwhile
      if (copy && known?.owner !== owner) known = { owner, times: readTimes(copy.value) };
    },

    /** Asks the server, now and whenever there may have been a call. */
    follow(): void {
      if (isFollowing) return;
      isFollowing = true;
      for (const event of occasions) window.addEventListener(event, refreshLastCalls);
      refreshLastCalls();
    },

    withCalls(rows: InboxRow[]): InboxRow[] {
      if (!known || known.owner !== getOwner() || known.times.size === 0) return rows;
      const { times } = known;
      return rows.map((row) => {
        const called = (row.scope === "chat" && times.get(row.peer)) || 0;
        return called > (row.updated || 0) ? { ...row, updated: called } : row;
      });
    },
  };
}

export type LastCalls = ReturnType<typeof createLastCalls>;
