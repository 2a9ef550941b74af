import { createMessageQueueController } from "./message-queue-controller";

/** Counts and sends the waiting messages of an account before it is signed out. */
export function createUnsentMessages({ queue, sync } = createMessageQueueController()) {
  return {
    send: sync,
    async count(owner: string): Promise<number> {
      return (await queue.read(owner)).filter(({ status }) => status === "pending").length;
    },
  };
}
