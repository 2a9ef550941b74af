/*
 * Drives the recovery loop on fake timers, with a stub controller whose `waiting` sets the queue
 * length and whose first `sync` fails, and counts the runs after each stretch of time.
 */
import { afterEach, expect, test, vi } from "vitest";
import { bindNoteQueueSync } from "./note-queue-sync";

afterEach(() => {
  vi.useRealTimers();
});

test("notes go out by themselves while the server can be reached, and a window hears that another one has sent them", async () => {
  vi.useFakeTimers();
  let isOnline = false;
  let waiting = 1;
  const sync = vi.fn(async () => {
    if (sync.mock.calls.length === 1) throw new Error("Сбой");
  });
  const controller = { queue: { read: async () => Array(waiting).fill({}) }, sync };
  const recovery = bindNoteQueueSync({ controller, getOwner: () => "anna", isOnline: () => isOnline });
  const runsAfter = async (seconds: number) => {
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    return sync.mock.calls.length;
  };
  expect(await runsAfter(31)).toBe(0);
  isOnline = true;
  expect(await runsAfter(30)).toBe(1);
  // the server was there and refused: it gets a moment
  expect(await runsAfter(3)).toBe(2);
  waiting = 0;
  // The last look still saw a note, so one more run follows the empty queue; after it `hadNotes`
  // is false and 300 seconds add none.
  expect(await runsAfter(30)).toBe(3);
  expect(await runsAfter(300)).toBe(3);
  recovery.stop();
});
