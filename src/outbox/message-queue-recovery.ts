import { createLifetime } from "../kit/lifetime";
import { createRounds } from "../kit/rounds";

/**
 * Sends what waits as soon as there is a way out. A connection may come back without anybody telling (a VPN), so the
 * visible page also tries by the clock while something waits.
 */

export interface MessageQueueRecoveryOptions {
  sync: () => Promise<unknown>;
  hasPending: (owner: string) => Promise<boolean>;
  getOwner: () => string | null;
  document?: EventTarget & Pick<Document, "visibilityState">;
  window?: EventTarget;
  intervalMs?: number;
}

export function bindMessageQueueRecovery({
  sync,
  hasPending,
  getOwner,
  document: page = document,
  window: events = window,
  intervalMs = 10_000,
}: MessageQueueRecoveryOptions) {
  const life = createLifetime();
  const mayRun = () => !life.ended && page.visibilityState !== "hidden" && getOwner() !== null;

  const send = createRounds(async () => {
    const owner = getOwner();
    if (owner && mayRun() && (await hasPending(owner)) && mayRun() && getOwner() === owner) await sync();
  });

  async function run(): Promise<void> {
    // the queue keeps every message: the next round tries again
    if (mayRun()) await send().catch(() => undefined);
  }

  for (const type of ["online", "quilba-online", "focus", "pageshow"]) life.listen(events, type, run);
  life.listen(page, "visibilitychange", run);
  const timer = setInterval(run, intervalMs);
  life.own(() => clearInterval(timer));

  return { run, stop: life.end };
}
