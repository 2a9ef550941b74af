import type { Context, MiddlewareHandler } from "hono";
import { Refusal } from "./refusal";
import type { Service } from "./service";

/**
 * Refuses writes that come from a page of another site. With the user's cookie it could sign them out or into
 * another account. Browsers send the cookie also from other ports of the same host, so those count as other sites,
 * too.
 */
export function refuseForeignPages({ settings }: Service): MiddlewareHandler {
  function isForeign({ req }: Context): boolean {
    const from = req.header("sec-fetch-site");
    if (from) return from !== "same-origin" && from !== "none";
    const origin = req.header("origin");
    // the native shell and scripts send neither header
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
