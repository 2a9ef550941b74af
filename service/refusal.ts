import type { ContentfulStatusCode } from "hono/utils/http-status";

/** A route that says no: the status, and the sentence that the user reads. */
export class Refusal extends Error {
  constructor(
    readonly status: ContentfulStatusCode,
    message: string,
    readonly more: Record<string, unknown> = {},
  ) {
    super(message);
  }
}

export const accountChanged = () => new Refusal(409, "Аккаунт изменился. Обновите экран.");
