/*
 * Replays a race with a fake audio context: the output tells it to suspend, and a sound asks for
 * it before the state has changed.
 */
import { expect, test } from "vitest";
import { createAudioOutput } from "./audio-output";

test("a sound that begins while the output goes to rest is heard", async () => {
  let output: ReturnType<typeof createAudioOutput> | undefined;
  let state = "running";
  /** Browsers carry out one order after another, and tell the new state only then. */
  let orders = Promise.resolve();
  // Changes the state only in a later microtask, so it still reads "running" right after suspend
  // was called.
  const order = (next: string) => {
    orders = orders.then(() => {
      state = next;
    });
    return orders;
  };
  const rested = new Promise<void>((done) => {
    class Context {
      get state() {
        return state;
      }
      resume = () => order("running");
      suspend() {
        const end = order("suspended");
        // The state alone would tell wake that nothing needs resuming; only the output's own note
        // that it is resting makes it queue a resume behind the suspension.
        output?.wake();
        done();
        return end;
      }
      close = async () => undefined;
    }
    output = createAudioOutput({
      AudioContext: Context as unknown as typeof AudioContext,
      isSounding: () => false,
      restAfterMs: 20,
    });
  });
  await output?.unlock();
  await rested;
  // Read after the rest has begun, so this promise includes the resume.
  await orders;
  expect(state).toBe("running");
  output?.end();
});
