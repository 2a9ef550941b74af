/*
 * Checks that an outgoing call waits for the end of an earlier one, and that the user can still
 * cancel it during that wait. The core is a stub whose `tellNow` stays pending until the test
 * calls `hear`, which holds the call just before it would be registered.
 */
import { expect, test, vi } from "vitest";
import type { CallCore } from "./call-core";
import type { CallJob } from "./call-job";
import { createOutgoingCall } from "./outgoing-call";

test.each([
  ["rings nowhere when it is ended while an earlier one is still being ended", true],
  ["goes out when that is done", false],
])("a call %s", async (_, isEnded) => {
  let job: CallJob | null = null;
  let hear = () => {};
  const heard = new Promise<void>((resolve) => {
    hear = resolve;
  });
  const tellNow = vi.fn(() => heard);
  const api = vi.fn(async () => ({ id: "call" }));
  const quiet = () => {};
  const call = createOutgoingCall({
    api,
    getOwner: () => "anna",
    getJob: () => job,
    hold(next: CallJob) {
      job = next;
    },
    active: (one: CallJob) => one === job,
    phase: quiet,
    notice: quiet,
    ring: { unlock: quiet, startRingback: quiet },
    screen: { showPreparation: quiet, bindCameraSwitch: quiet, controls: quiet },
    peers: { peer: quiet, preparePeer: async () => ({ localDescription: { type: "offer", sdp: "v=0" } }) },
    ends: { tellNow, isAlone: async () => true },
  } as unknown as CallCore);
  const done = call({ peer: "boris", name: "Борис", mode: "audio" });
  await vi.waitFor(() => expect(tellNow).toHaveBeenCalled());
  // Clearing the job makes `active` false, so the check after the wait throws and `api` gets no
  // request.
  if (isEnded) job = null;
  hear();
  await done;
  expect(api).toHaveBeenCalledTimes(isEnded ? 0 : 1);
});
