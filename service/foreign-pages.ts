import type { Context, MiddlewareHandler } from "hono";
import { Refusal } from "./refusal";
import type { Service } from "./service";

/**
 * A page of another site may lead to ours, but it writes nothing with the reader's cookie: it could sign him out or put
 * him into somebody else's account. Another port of the same host is another site, though the cookie goes along there.
 */
export function refuseForeignPages({ settings }: Service): MiddlewareHandler {
  function isForeign({ req }: Context): boolean {
    const from = req.header("sec-fetch-site");
    if (from) return from !== "same-origin" && from !== "none";
    const origin = req.header("origin");
    // the native shell and scripts name neither
    if (!origin) return false;
    if (settings.site) return origin !== new URL(settings.site).origin;
    return origin.replace(/^https?:\/\//, "") !== req.header("host");
  }

  return async (context, next) => {
    const isRead = ["GET", "HEAD", "OPTIONS"].includes(context.req.method);
    if (!isRead && isForeign(context)) throw new Refusal(403, "Запрос пришёл с чужой страницы.");
    await next();
  };
}
