import { createHash, randomUUID } from "node:crypto";
import { createReadStream, existsSync, mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import type { Context, Hono } from "hono";
import { unnamedAttachment } from "../../src/model/attachment-names";
import { openChat } from "../chats/chats";
import { isVisible } from "../chats/inbox";
import { isListingShown } from "../market/listings";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { isPublished } from "../stories/publication-privacy";

export const tables = `
  create table if not exists files (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    name text not null,
    mime text not null,
    bytes integer not null,
    sha256 text not null,
    purpose text not null default '',
    created integer not null
  );
  create index if not exists files_owner on files (owner);`;

interface StoredFile {
  id: string;
  owner: string;
  name: string;
  mime: string;
  bytes: number;
}

const signatures: Record<string, RegExp> = {
  "image/jpeg": /^\xff\xd8\xff/,
  "image/png": /^\x89PNG\r\n\x1a\n/,
  "image/gif": /^GIF8[79]a/,
  "image/webp": /^RIFF[\s\S]{4}WEBP/,
};

const plainBytes = "application/octet-stream";

/** The type with which a file is sent. If the bytes don't match an image type, they are sent as plain bytes. */
export function typeOf(mime: string, bytes: Uint8Array): string {
  const type = /^[\w.+-]+\/[\w.+-]+(;[\x20-\x7e]*)?$/.test(mime) ? mime.toLowerCase().slice(0, 120) : "";
  const signature = signatures[type];
  const isHonest = !signature || signature.test(Buffer.from(bytes.subarray(0, 16)).toString("latin1"));
  return type && isHonest ? type : plainBytes;
}

/** SQL: whether something still shows the file. Such a file is never deleted. */
export const isShownSomewhere = (file: string) => `(exists (select 1 from messages where media = ${file})
  or exists (select 1 from notes where media = ${file}) or exists (select 1 from posts where media = ${file})
  or exists (select 1 from listing_photos where listing_photos.file = ${file})
  or exists (select 1 from beauty_reviews where photo = ${file} or reply_photo = ${file})
  or exists (select 1 from beauty_cards where photo = ${file}))`;

export const isReferenced = ({ one }: Service, id: string): boolean =>
  one(`select 1 where ${isShownSomewhere("@id")}`, { id }) !== undefined;

export const pathOf = ({ settings }: Service, id: string) => join(settings.data, "files", id);

/** Deletes the bytes first. A row without bytes is reported as lost, while bytes without a row would stay forever. */
export function removeFile(service: Service, id: string): void {
  rmSync(pathOf(service, id), { force: true });
  service.run("delete from files where id = ?", id);
}

/** Whether the server has the file. A crash in the middle of a deletion leaves a row without bytes. */
const isKept = (service: Service, id: string): boolean =>
  service.one("select 1 from files where id = ?", id) !== undefined && existsSync(pathOf(service, id));

/** Answers the type of an own file that is to be published. By the code a device knows that it must upload it again. */
export function needOwnFile(service: Service, account: string, id: string): { mime: string } {
  const file = service.one<{ mime: string }>("select mime from files where id = ? and owner = ?", id, account);
  if (file && isKept(service, id)) return file;
  throw new Refusal(410, "Вложение недоступно. Выберите файл заново.", { code: "file-lost" });
}

/** Forgets an upload whose file is gone, so that the same device can repeat it under the same key. */
export function forgetLostUpload(service: Service, account: string, key: string): void {
  const done = service.one<{ id: string }>(
    "select json_extract(reply, '$.id') as id from calls_done where account = ? and call = 'upload' and key = ?",
    account,
    key,
  );
  if (!done || isKept(service, done.id) || isReferenced(service, done.id)) return;
  removeFile(service, done.id);
  service.run("delete from calls_done where account = ? and call = 'upload' and key = ?", account, key);
}

/**
 * Writes the bytes of a file whose row is added in the same transaction. If that fails, for example on a full disk,
 * they go again.
 */
export function writeBytes(service: Service, id: string, bytes: Uint8Array): void {
  const path = pathOf(service, id);
  service.onRollback(() => rmSync(path, { force: true }));
  writeFileSync(path, bytes, { flush: true });
}

/** Writes the bytes before the row, so that a crash in between leaves only an unused file. */
export function addFile(
  service: Service,
  owner: string,
  bytes: Uint8Array,
  { name, mime, purpose = "" }: { name: string; mime: string; purpose?: string },
): string {
  const id = randomUUID();
  service.atomic(() => {
    writeBytes(service, id, bytes);
    service.run(
      "insert into files (id, owner, name, mime, bytes, sha256, purpose, created) values (?, ?, ?, ?, ?, ?, ?, ?)",
      id,
      owner,
      name || unnamedAttachment,
      typeOf(mime, bytes),
      bytes.length,
      createHash("sha256").update(bytes).digest("hex"),
      purpose,
      service.now(),
    );
  });
  return id;
}

/**
 * Types that browsers run, or read as a page or a style. Pages take scripts from their own address, which is that of the
 * files, too. The whole text is searched, because browsers take the last one of several types. A drawing stays one: as a
 * photo it runs nothing.
 */
const isRun = (mime: string) =>
  /(java|ecma|j|live)script|html|css|wasm|xsl|(?<!image\/svg)\+xml|\/xml|multipart/.test(mime);

const isShown = (mime: string) => /^(image\/(jpeg|png|webp|gif)|audio\/.*|video\/.*)$/.test(mime);

/** Sends a file, or the part that a player asks for. */
export function streamFile(context: Context, path: string, bytes: number, more: Record<string, string>): Response {
  const headers = { "accept-ranges": "bytes", "x-content-type-options": "nosniff", ...more };
  const isAsked = context.req.method !== "HEAD";
  const openBytes = (part?: { start: number; end: number }) =>
    isAsked ? (Readable.toWeb(createReadStream(path, part)) as ReadableStream) : null;
  // a resumed download must not continue with another file
  const isSame = (context.req.header("if-range") ?? more.etag) === more.etag;
  const range = /^bytes=(\d*)-(\d*)$/.exec((isSame && context.req.header("range")) || "");
  const isBackwards = range?.[1] && range[2] && Number(range[1]) > Number(range[2]);
  if (!range || range[0] === "bytes=-" || isBackwards)
    return new Response(openBytes(), { headers: { ...headers, "content-length": String(bytes) } });
  const isTail = range[1] === "";
  const start = isTail ? Math.max(0, bytes - Number(range[2])) : Number(range[1]);
  const end = isTail || range[2] === "" ? bytes - 1 : Math.min(Number(range[2]), bytes - 1);
  if (start > end)
    return context.json({ error: "В файле нет такой части." }, 416, { "content-range": `bytes */${bytes}` });
  const part = { "content-length": String(end - start + 1), "content-range": `bytes ${start}-${end}/${bytes}` };
  return new Response(openBytes({ start, end }), { status: 206, headers: { ...headers, ...part } });
}

function answerFile(service: Service, context: Context, file: StoredFile, isDownload = false): Response {
  const { id, name, bytes } = file;
  const mime = isRun(file.mime) ? plainBytes : file.mime;
  const kind = isShown(mime) && !isDownload ? "inline" : "attachment";
  // lost bytes don't return, and 410 tells devices to stop asking
  if (statSync(pathOf(service, id), { throwIfNoEntry: false })?.size !== bytes) throw new Refusal(410, "Файл утрачен.");
  return streamFile(context, pathOf(service, id), bytes, {
    "content-type": mime,
    "content-disposition": `${kind}; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, escape)}`,
    // an uploaded web page must not run with the reader's session
    ...(mime !== "application/pdf" && { "content-security-policy": "sandbox" }),
  });
}

export function routes(app: Hono<Env>, service: Service): void {
  mkdirSync(join(service.settings.data, "files"), { recursive: true });
  const { one, now } = service;
  const gone = () => new Refusal(404, "Файл недоступен.");

  app.get("/api/chat-file", (context) => {
    const { scope, target, message, note, post, download } = context.req.query();
    const { account } = context.var;
    const file = post
      ? one<StoredFile>(
          `select files.* from posts join files on files.id = media where posts.id = @post and ${isPublished("posts")}`,
          { post, account, now: now() },
        )
      : note
        ? one<StoredFile>(
            "select files.* from notes join files on files.id = media where notes.id = ? and notes.owner = ?",
            note,
            account,
          )
        : one<StoredFile>(
            `select files.* from messages join files on files.id = media
           where messages.id = @message and chat = @chat and ${isVisible("messages")}`,
            { message, chat: openChat(service, account, scope, target).id, account, now: now() },
          );
    if (!file) throw gone();
    return answerFile(service, context, file, download === "1");
  });

  app.get("/api/files/:id", (context) => {
    const { account } = context.var;
    const file = one<StoredFile>(
      `select * from files where id = @id and (owner = @account or exists (
         select 1 from messages join members on members.chat = messages.chat and members.account = @account
           join chats on chats.id = messages.chat
         where media = files.id and status = 'accepted' and (members.expires is null or members.expires > @now)
           and ${isVisible("messages")} and not ${isApart("first", "second")})
         or exists (select 1 from posts where media = files.id and ${isPublished("posts")})
         or exists (select 1 from listing_photos join listings on listings.id = listing
           where file = files.id and ${isListingShown("listings")})
         or exists (select 1 from beauty_reviews join beauty_visits on beauty_visits.id = visit
           where (photo = files.id or reply_photo = files.id) and @account in (client, master)
             and not ${isApart("client", "master")})
         or exists (select 1 from beauty_cards where photo = files.id and not ${isApart("beauty_cards.account", "@account")}))`,
      { id: context.req.param("id"), account, now: now() },
    );
    if (!file) throw gone();
    return answerFile(service, context, file);
  });
}
