import { statusOf } from "../kit/records";

/** What is wrong with one message: it stays on the device and its conversation waits, while the others go on. */
export class HeldMessageError extends Error {
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message);
  }
}

/** No access any more, gone, too large, a type that is not accepted: the same message will not pass in this run. */
const refusals = [403, 404, 410, 413, 415];

export const holdsConversation = (error: unknown): boolean =>
  error instanceof HeldMessageError || refusals.includes(statusOf(error));
