import { expect, test, vi } from "vitest";
import { bindMessageQueueRecovery } from "./message-queue-recovery";

function createPage({ pending = true } = {}) {
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" as DocumentVisibilityState });
  const events = new EventTarget();
  const runs: (() => void)[] = [];
  const sync = vi.fn(() => new Promise<void>((done) => runs.push(done)));
  const hasPending = vi.fn(async () => pending);
  const recovery = bindMessageQueueRecovery({
    sync,
    hasPending,
    getOwner: () => "anna",
    document: page,
    window: events,
    intervalMs: 60_000,
  });
  return { page, events, runs, sync, hasPending, recovery };
}

test("a hidden page sends nothing, and begins when it is seen", async () => {
  const { page, events, hasPending, sync } = createPage();
  page.visibilityState = "hidden";
  events.dispatchEvent(new Event("online"));
  page.dispatchEvent(new Event("visibilitychange"));
  expect(hasPending).not.toHaveBeenCalled();
  page.visibilityState = "visible";
  page.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(sync).toHaveBeenCalledOnce());
});

test("three events during a run make one more run", async () => {
  const { events, recovery, runs, sync } = createPage();
  const first = recovery.run();
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  for (const type of ["online", "focus", "pageshow"]) events.dispatchEvent(new Event(type));
  runs[0]?.();
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  runs[1]?.();
  await first;
  expect(sync).toHaveBeenCalledTimes(2);
});

test("without work nobody is asked, and a stopped loop stays quiet", async () => {
  const idle = createPage({ pending: false });
  await idle.recovery.run();
  expect(idle.sync).not.toHaveBeenCalled();

  const { events, hasPending, recovery } = createPage();
  recovery.stop();
  events.dispatchEvent(new Event("online"));
  await recovery.run();
  expect(hasPending).not.toHaveBeenCalled();
});
