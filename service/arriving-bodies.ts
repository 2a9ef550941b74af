import type { Context, MiddlewareHandler } from "hono";
import { bodyLimit } from "hono/body-limit";
import { isWhole } from "./connections";
import { Refusal } from "./refusal";

export interface BodyLimits {
  mostBytes: number;
  /** The answer to a longer body. */
  refusal: string;
  /** How many bodies of one sender can be arriving at once. */
  mostArriving: number;
  /** People whom nobody knows yet are one sender. */
  senderOf?(context: Context): string;
}

/**
 * Reads the bodies of requests before anything is done with them. They stay in memory while they arrive, so each sender
 * has room for a few. Whoever means it sends what he has at once: when there are too many, the oldest one was never to
 * end.
 */
export function readBodies({ mostBytes, refusal, mostArriving, senderOf = () => "" }: BodyLimits): MiddlewareHandler {
  const limit = bodyLimit({ maxSize: mostBytes, onError: (context) => context.json({ error: refusal }, 413) });
  /** The bodies that are still arriving, the oldest first. */
  const arriving = new Set<{ sender: string; end(): void }>();

  return async (context, next) => {
    const sender = senderOf(context);
    let end = () => {};
    const ended = new Promise<never>((_, fail) => {
      end = () => fail(new Refusal(408, "Запрос не пришёл целиком. Повторите."));
    });
    const own = { sender, end };
    arriving.add(own);
    const [oldest, ...others] = [...arriving].filter((body) => body.sender === sender);
    if (oldest && others.length >= mostArriving) {
      arriving.delete(oldest);
      // when many short ones come together, each is whole in a moment
      setImmediate(oldest.end);
    }
    async function read(): Promise<void> {
      // the routes read it again, from memory
      await context.req.arrayBuffer();
      if (!isWhole(context)) throw new Error("the connection has broken");
    }
    const arrived = limit(context, read).catch(() => {
      // nobody reads this answer, but half a file mustn't be stored as a whole one
      throw new Refusal(408, "Соединение прервалось.");
    });
    try {
      const refused = await Promise.race([arrived, ended]);
      if (refused) return refused;
    } finally {
      arriving.delete(own);
    }
    return next();
  };
}
