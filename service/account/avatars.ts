/*
 * Stores photos in the avatars table and answers requests for them. An upload passes the size
 * check in its route, then setAvatar derives the type from the bytes and writes the row. Both
 * reading routes end in answerAvatar, which serves the type found at upload.
 */
import { randomUUID } from "node:crypto";
import type { Context, Hono } from "hono";
import { largestAvatar } from "../../src/model/largest-files";
import { isBlocked } from "../privacy";
import { answerLack, Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * The account is the primary key, so a second photo replaces the first instead of standing beside
 * it.
 */
export const tables = `
  create table if not exists avatars (
    account text primary key references accounts (id) on delete cascade,
    -- changes with every photo, so that pages load the new one
    revision text not null,
    mime text not null,
    bytes blob not null
  );`;

/** Finds the type by the first bytes, because the sender's claim proves nothing. */
function photoType(bytes: Buffer): string | null {
  if (bytes.subarray(0, 3).equals(Buffer.from([0xff, 0xd8, 0xff]))) return "image/jpeg";
  // The text needs latin1: in UTF-8 the sign \x89 would become two bytes, and no PNG would match.
  if (bytes.subarray(0, 8).equals(Buffer.from("\x89PNG\r\n\x1a\n", "latin1"))) return "image/png";
  return null;
}

export function setAvatar({ run }: Service, account: string, bytes: Buffer): void {
  const type = photoType(bytes);
  if (!type) throw new Refusal(415, "Выберите фотографию в формате JPEG или PNG.");
  run(
    "insert or replace into avatars (account, revision, mime, bytes) values (?, ?, ?, ?)",
    account,
    randomUUID(),
    type,
    bytes,
  );
}

/** The photo of a person, for a reader whom he hasn't blocked, and who hasn't blocked him. */
export function answerAvatar(service: Service, context: Context<Env>, person: string): Response {
  // A block gives false before the database is asked. A reader who is blocked gets the same answer
  // as one who asks for a photo that doesn't exist.
  const photo =
    !isBlocked(service, context.var.account, person) &&
    service.one<{ mime: string; bytes: Buffer }>("select mime, bytes from avatars where account = ?", person);
  if (!photo) return answerLack(context, "Фотографии нет.");
  return context.body(new Uint8Array(photo.bytes), 200, {
    "content-type": photo.mime,
    "x-content-type-options": "nosniff",
  });
}

export function routes(app: Hono<Env>, service: Service): void {
  app.get("/api/avatar", (context) => answerAvatar(service, context, context.var.account));

  app.post("/api/avatar", async (context) => {
    const bytes = Buffer.from(await context.req.arrayBuffer());
    // Checked before the type, so too large a body is refused with 413 whatever it contains.
    if (bytes.length > largestAvatar) throw new Refusal(413, "Фотография больше 3 МБ. Выберите другую.");
    setAvatar(service, context.var.account, bytes);
    return context.json({ ok: true });
  });

  app.get("/api/peer-avatar", (context) => answerAvatar(service, context, context.req.query("peer") ?? ""));
}
