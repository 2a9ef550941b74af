import { createLifetime } from "../kit/lifetime";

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
  let running: Promise<void> | null = null;
  let wanted = false;

  const mayRun = () => !life.ended && page.visibilityState !== "hidden";

  async function rounds(owner: string): Promise<void> {
    const isCurrent = () => mayRun() && getOwner() === owner;
    try {
      do {
        wanted = false;
        // the queue keeps every message: the next round tries again
        await hasPending(owner)
          .then((pending) => (pending && isCurrent() ? sync() : undefined))
          .catch(() => undefined);
      } while (wanted && isCurrent());
    } finally {
      running = null;
    }
  }

  async function run(): Promise<void> {
    const owner = getOwner();
    if (!mayRun() || !owner) return;
    if (running) wanted = true;
    else running = rounds(owner);
    await running;
  }

  for (const type of ["online", "quilba-online", "focus", "pageshow"]) life.listen(events, type, run);
  life.listen(page, "visibilitychange", run);
  const timer = setInterval(run, intervalMs);
  life.own(() => clearInterval(timer));

  return { run, stop: life.end };
}
