/*
 * Checks which state changes of an upload job are allowed, without a server or storage. A step
 * gets a slot, a job and the index, and returns the new pair, returns undefined for no change, or
 * throws to refuse. The tables run every step or write against all of `states`, and the later
 * tests follow references, cleanup and repeated renewal through several steps.
 */
import { expect, test } from "vitest";
import type { FileSlot, JobState, UploadJob } from "./large-files";
import {
  askCancellation,
  askDiscard,
  claimCleanup,
  endCleanup,
  endDiscard,
  keepDiscarded,
  type LargeFileStep,
  renewPartial,
  renewPublished,
  replaceJob,
} from "./upload-job";

const generation = "00000000-0000-4000-8000-000000000001";
const fileId = "00000000-0000-4000-8000-00000000000f";

/**
 * The outcome columns of `steps` follow this order, so moving or adding a state means changing
 * every row.
 */
const states: JobState[] = ["prepared", "uploading", "complete", "cancel_requested", "cancelled", "discard_requested"];

/**
 * `fileId` equals `serverId`, as it does in a job that the uploader has completed.
 */
const job = (state: JobState): UploadJob => ({
  owner: "anna",
  requestId: "request-1",
  state,
  serverId: fileId,
  ...(state === "complete" || state === "discard_requested" ? { fileId } : {}),
});

/**
 * Without references by default, so nothing but the job's state decides whether a step is refused.
 */
const slot = (more: Partial<FileSlot> = {}): FileSlot => ({ generation, size: 9, references: [], changed: 1, ...more });

/**
 * Turns a refusal into its message. A string therefore means "refused" to the callers, and
 * anything else is the step's result.
 */
const text = (run: () => unknown): unknown => {
  try {
    return run();
  } catch (error) {
    return error instanceof Error ? error.message : error;
  }
};

/** The steps with the state that follows each of `states`. "=" means unchanged, "-" refused. */
const steps: [name: string, step: LargeFileStep, outcome: string][] = [
  ["renew a staging", renewPartial("request-1", "request-2"), "prepared prepared - - - -"],
  ["renew a published file", renewPublished(fileId, "request-2"), "- - prepared - - -"],
  ["ask to cancel", askCancellation("anna"), "cancel_requested cancel_requested = = = cancel_requested"],
  ["ask to discard", askDiscard, "- - discard_requested - = discard_requested"],
  ["the server keeps it", keepDiscarded(fileId), "- - - - - complete"],
  ["the server removed it", endDiscard(fileId), "- - - - = cancelled"],
  ["clean a cancelled one", claimCleanup("cancelled"), "- - - - cancelled -"],
  ["clean a published one", claimCleanup("complete"), "- - complete - - -"],
];

test.each(steps)("%s", (_name, step, outcome) => {
  const files = {};
  const results = states.map((state) => {
    // An undefined result becomes "=" and a refusal "-". Asking to discard a cancelled job gives
    // "=", while a prepared one gives "-".
    const result = text(() => step({ slot: slot(), job: job(state) }, { version: 1, files }) ?? "=");
    return typeof result === "string" ? (result === "=" ? "=" : "-") : (result as { job: UploadJob }).job.state;
  });
  expect(results.join(" ")).toBe(outcome);
});

test("what somebody needs is neither cancelled, discarded nor cleaned", () => {
  const index = { version: 1, files: {} } as const;
  const needed = slot({ references: ["draft:1"] });
  // Each step is paired with a state that it accepts in the table above, so the refusal can only
  // come from the reference.
  const attempts: [LargeFileStep, JobState][] = [
    [askCancellation("anna"), "uploading"],
    [askDiscard, "complete"],
    [keepDiscarded(fileId), "discard_requested"],
    [claimCleanup("cancelled"), "cancelled"],
    [claimCleanup("complete"), "complete"],
  ];
  for (const [step, state] of attempts)
    expect(() => step({ slot: needed, job: job(state) }, index)).toThrow(
      expect.objectContaining({ status: 409, code: "FILE_REFERENCED" }),
    );
});

/** The uploader's own writes: row stored, column written. */
test.each([
  ["prepared", "prepared uploading complete"],
  ["uploading", "prepared uploading complete"],
  ["complete", "complete"],
  ["cancel_requested", "cancel_requested cancelled"],
  ["cancelled", "cancelled"],
  ["discard_requested", ""],
] as const)("over a job that is %s the uploader writes: %s", (stored, allowed) => {
  const written = states.filter((state) => typeof text(() => replaceJob(job(stored), job(state))) !== "string");
  // Filtering `states` puts the expected words in the same order as the written ones. An empty
  // `allowed` splits into one empty word, which matches no state, so both sides are empty.
  expect(written.join(" ")).toBe(states.filter((state) => (allowed.split(" ") as string[]).includes(state)).join(" "));
});

test("a cancellation that found the file published ends as complete, a removed file leaves its trace", () => {
  const published = { ...job("complete"), serverConfirmedPublished: true };
  expect(replaceJob(job("cancel_requested"), published)).toEqual(published);
  // A window that still holds another request id can't overwrite the job.
  expect(() => replaceJob(job("uploading"), { ...job("uploading"), requestId: "request-2" })).toThrow("в другом окне");

  const index = { version: 1, files: {} } as const;
  const claimed = claimCleanup("cancelled")({ slot: slot(), job: { ...job("cancelled"), size: 9 } }, index);
  // Cleaning takes two steps: the claim comes first, and the end is given the claimed pair and the
  // slot's generation. The slot is then gone, and the job shrinks to a trace without its size.
  const ended = claimed && endCleanup("cancelled", generation)(claimed, index);
  const trace = { owner: "anna", requestId: "request-1", serverId: fileId, state: "cancelled", localFileRemoved: true };
  expect(ended).toEqual({ slot: null, job: trace });
  // A late write of the cancelled job doesn't bring back what was removed.
  expect(replaceJob(trace as UploadJob, job("cancelled"))).toEqual(trace);
});

test("two windows renew an expired staging once", () => {
  const index = { version: 1, files: {} } as const;
  const once = renewPartial("request-1", "request-2")({ slot: slot(), job: job("uploading") }, index);
  // The new staging starts at 0 and without the old server id, which belonged to the expired one.
  expect(once?.job).toMatchObject({ requestId: "request-2", offset: 0, previousRequestId: "request-1" });
  expect(once?.job?.serverId).toBeUndefined();
  // The second window still names request-1, which has been replaced, so nothing changes and
  // request-3 is never stored.
  expect(once && renewPartial("request-1", "request-3")(once, index)).toBeUndefined();
});
