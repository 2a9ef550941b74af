import type { MiddlewareHandler } from "hono";
import { Refusal } from "../refusal";

/** How many forms of the sign-in can be arriving at once. */
const mostArriving = 200;

/** Ends the reading of each form that is still arriving, the oldest first. */
const arriving = new Set<() => void>();

/**
 * Reads the forms of the sign-in. They come from people whom nobody knows yet, so their number is limited. Whoever
 * means it sends his few letters at once: when there are too many, the oldest one was never to end. `limit` refuses long
 * forms.
 */
export const readEarlyBodies =
  (limit: MiddlewareHandler): MiddlewareHandler =>
  async (context, next) => {
    let end = () => {};
    const ended = new Promise<never>((_, fail) => {
      end = () => fail(new Refusal(408, "Запрос не пришёл целиком. Повторите."));
    });
    arriving.add(end);
    const [oldest] = arriving;
    if (arriving.size > mostArriving && oldest) {
      arriving.delete(oldest);
      oldest();
    }
    const read = async () => void (await context.req.text());
    try {
      const refusal = await Promise.race([limit(context, read), ended]);
      if (refusal) return refusal;
    } finally {
      arriving.delete(end);
    }
    return next();
  };
