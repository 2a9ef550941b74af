import { queuedNotes } from "./note-queue-controller";

/** The notes that would be lost with a sign-out: only this device has them. */
export const createUnsentNotes = ({ queue, sync } = queuedNotes) => ({
  send: sync,
  count: async (owner: string): Promise<number> =>
    (await queue.read(owner)).filter(({ status }) => status !== "sent" && status !== "resolved-copy").length,
});
