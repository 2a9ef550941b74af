import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { isRecord, recordsOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import type { InboxRow } from "../model/chat-records";

/** Remembers when each person was last called or has called, because the chat list sorts by that, too. */
export function createLastCalls({ api, getOwner }: Pick<App, "api" | "getOwner">, onChange: () => void) {
  let known = { owner: getOwner(), times: new Map<unknown, number>() };

  const refresh = createRounds(async () => {
    const owner = getOwner();
    if (!owner) return;
    const reply = await api("calls/history", undefined, owner, { serverFirst: true });
    const times = new Map<unknown, number>();
    for (const { peer, created } of recordsOf(isRecord(reply) && reply.items))
      times.set(peer, Math.max(Number(created) || 0, times.get(peer) ?? 0));
    const isNews = !sameData([...times], [...known.times]);
    known = { owner, times };
    if (isNews) onChange();
  });
  // a failed read is repeated at the next occasion
  const refreshLastCalls = () => void refresh().catch(unheard);
  for (const event of ["focus", "online", "quilba-account-context-changed", "quilba-call-over", "quilba-missed-calls"])
    window.addEventListener(event, refreshLastCalls);
  refreshLastCalls();

  return {
    withCalls(rows: InboxRow[]): InboxRow[] {
      const { owner, times } = known;
      if (owner !== getOwner() || times.size === 0) return rows;
      return rows.map((row) => {
        const called = (row.scope === "chat" && times.get(row.peer)) || 0;
        return called > (row.updated || 0) ? { ...row, updated: called } : row;
      });
    },
  };
}

export type LastCalls = ReturnType<typeof createLastCalls>;
