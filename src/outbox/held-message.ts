import { statusOf } from "../kit/records";

/** What the user reads when only the network is missing. `kept-text` has the sentences for everything else. */
export const waitsForNetwork = "Отправка сохранена на устройстве. Повторим при подключении.";

/** A fault of a single message: it stays on the device and its conversation waits, while the others are sent. */
export class HeldMessageError extends Error {
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message);
  }
}

/** Statuses that concern one message: no access, gone, too large, or a type that isn't accepted. */
const refusals = [403, 404, 410, 413, 415];

export const holdsConversation = (error: unknown): boolean =>
  error instanceof HeldMessageError || refusals.includes(statusOf(error));
