import { statusOf } from "../kit/records";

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
