import type { Context } from "hono";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { inSeconds } from "../src/kit/formats";
import { lackHeader } from "../src/kit/may-lack";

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

/** The answer where there is none of what may be lacking: an empty one for whoever understands it, as every image does. */
export function answerLack({ req, body }: Context, message: string): Response {
  const isUnderstood = req.header(lackHeader) !== undefined || req.header("sec-fetch-dest") === "image";
  if (!isUnderstood) throw new Refusal(404, message);
  return body(null, 204);
}

export const accountChanged = () => new Refusal(409, "Аккаунт изменился. Обновите экран.");

/** A refusal after too many tries. The pages count the time down. */
export const pause = (before: string, retryAfterMs: number) =>
  new Refusal(429, `${before} через ${inSeconds(Math.ceil(retryAfterMs / 1000))}`, { retryAfterMs });
