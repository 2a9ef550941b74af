import type { ContentfulStatusCode } from "hono/utils/http-status";
import { inSeconds } from "../src/kit/formats";

/** A refusal with its HTTP status and the text for the user. */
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

/** A refusal after too many tries. The pages count the time down. */
export const pause = (before: string, retryAfterMs: number) =>
  new Refusal(429, `${before} через ${inSeconds(Math.ceil(retryAfterMs / 1000))}`, { retryAfterMs });
