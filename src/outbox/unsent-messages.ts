import { createMessageQueueController } from "./message-queue-controller";

/** The waiting messages of an account that is about to leave this device. */
export function createUnsentMessages({ queue, sync } = createMessageQueueController()) {
  return {
    send: sync,
    async count(owner: string): Promise<number> {
      return (await queue.read(owner)).filter(({ status }) => status === "pending").length;
    },
  };
}
