import { createHash } from "node:crypto";
import { promisify } from "node:util";
import { brotliCompress, constants } from "node:zlib";
import type { Context, MiddlewareHandler } from "hono";

/** What has not changed is not sent again, and what is sent is small: for the files of the site and for JSON alike. */

const pack = promisify(brotliCompress);

/** The same for the same bytes. */
export const tagOf = (bytes: Buffer): string =>
  `"${createHash("sha256").update(bytes).digest("base64url").slice(0, 22)}"`;

/** The client has these bytes. A proxy that compresses for us marks the tag as a weak one. */
export const isKnown = ({ req }: Context, tag: string): boolean => req.header("if-none-match")?.includes(tag) ?? false;

export const mayPack = ({ req }: Context): boolean => /\bbr\b/.test(req.header("accept-encoding") ?? "");

export const packed = (bytes: Buffer, quality: number): Promise<Buffer> =>
  pack(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: quality } });

const leastBytes = 1024;

/**
 * Every JSON reply to a GET gets a tag. Whoever polls sends it along, and hears 304 with the same headers for as long as
 * nothing changes.
 */
export const lightReplies: MiddlewareHandler = async (context, next) => {
  await next();
  const { headers, status } = context.res;
  const type = headers.get("content-type") ?? "";
  // a file that somebody has sent names its length, and goes out as it is
  if (!type.startsWith("application/json") || headers.has("content-length")) return;
  const bytes = Buffer.from(await context.res.arrayBuffer());
  const tag = tagOf(bytes);
  if (context.req.method === "GET" && status === 200) {
    context.header("etag", tag);
    if (isKnown(context, tag)) {
      context.res = new Response(null, { status: 304 });
      return;
    }
  }
  const isPacked = bytes.length > leastBytes && mayPack(context);
  if (isPacked) context.header("content-encoding", "br");
  // quality 4 is much quicker than the best, and the reply hardly larger
  const body = new Uint8Array(isPacked ? await packed(bytes, 4) : bytes);
  context.res = new Response(body, { status, headers: { "content-type": type } });
};
