import { createHash } from "node:crypto";
import { promisify } from "node:util";
import { brotliCompress, constants } from "node:zlib";
import type { Context, MiddlewareHandler } from "hono";
import { differenceStatus, wish } from "../src/kit/answer-difference";
import { createAnswerDifferences } from "./answer-differences";

/**
 * Keeps replies small: unchanged data aren't sent again, and the rest is compressed. Used for the files of the site
 * and for JSON.
 */

const pack = promisify(brotliCompress);

/** A tag that is the same for the same bytes. */
export const tagOf = (bytes: Buffer): string =>
  `"${createHash("sha256").update(bytes).digest("base64url").slice(0, 22)}"`;

/** Whether the client already has these bytes. A proxy that compresses replies turns the tag into a weak one. */
export const isKnown = ({ req }: Context, tag: string): boolean => req.header("if-none-match")?.includes(tag) ?? false;

export const mayPack = ({ req }: Context): boolean => /\bbr\b/.test(req.header("accept-encoding") ?? "");

export const packed = async (bytes: Buffer, quality: number): Promise<Uint8Array<ArrayBuffer>> =>
  new Uint8Array(await pack(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: quality } }));

const leastBytes = 1024;

/**
 * Adds a tag to every JSON reply to a GET. A client that polls sends the tag back and receives 304 as long as
 * nothing has changed. One that can put an answer together gets only the rows that are new.
 */
export function lightReplies(): MiddlewareHandler {
  const compare = createAnswerDifferences();

  return async (context, next) => {
    await next();
    const { headers, status } = context.res;
    const type = headers.get("content-type") ?? "";
    // uploaded files have a length header and are sent unchanged
    if (!type.startsWith("application/json") || headers.has("content-length")) return;
    const whole = Buffer.from(await context.res.arrayBuffer());
    let reply = { bytes: whole, status };
    if (context.req.method === "GET" && status === 200) {
      const tag = tagOf(whole);
      context.header("etag", tag);
      if (isKnown(context, tag)) {
        context.res = new Response(null, { status: 304 });
        return;
      }
      if (context.req.header(wish.name) === wish.value) {
        const base = /"[^"]+"/.exec(context.req.header("if-none-match") ?? "")?.[0];
        const difference = compare(JSON.parse(whole.toString()), tag, base);
        if (difference) {
          context.header("im", wish.value);
          context.header("delta-base", base);
          reply = { bytes: Buffer.from(JSON.stringify(difference)), status: differenceStatus };
        }
      }
    }
    const isPacked = reply.bytes.length > leastBytes && mayPack(context);
    if (isPacked) context.header("content-encoding", "br");
    // quality 4 is much faster than the best one, and the result is hardly larger
    const body = isPacked ? await packed(reply.bytes, 4) : new Uint8Array(reply.bytes);
    context.res = new Response(body, { status: reply.status, headers: { "content-type": type } });
  };
}
