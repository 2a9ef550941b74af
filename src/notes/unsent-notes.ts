import { queuedNotes } from "./note-queue-controller";

/** The notes that an account which leaves this device has nowhere else. */
export const createUnsentNotes = ({ queue, sync } = queuedNotes) => ({
  send: sync,
  count: async (owner: string): Promise<number> =>
    (await queue.read(owner)).filter(({ status }) => status !== "sent" && status !== "resolved-copy").length,
});
