import type { Hono } from "hono";
import { idOf, readBody } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { isShownSomewhere, removeFile } from "./files";

/** How much space the files of an account use, and how much they may use. */
export const tables = `
  -- files that their owner keeps though nothing uses them
  create table if not exists archived_files (file text primary key references files (id) on delete cascade) without rowid;`;

const limitBytes = 2 * 1024 ** 3;

const usedBy = ({ one }: Service, account: string) =>
  one<{ used: number }>("select coalesce(sum(bytes), 0) as used from files where owner = ?", account)?.used ?? 0;

export const isArchived = ({ one }: Service, id: string): boolean =>
  one("select 1 from archived_files where file = ?", id) !== undefined;

/**
 * Fails when there isn't enough space. Call it before accepting the bytes; a large file reserves its whole size with
 * the first piece.
 */
export function needSpace(service: Service, account: string, bytes: number): void {
  const coming = service.one<{ bytes: number }>(
    `select coalesce(sum(size), 0) as bytes from stages where account = ? and state in ('uploading', 'verified')`,
    account,
  );
  if (usedBy(service, account) + (coming?.bytes ?? 0) + bytes <= limitBytes) return;
  throw new Refusal(413, "Память аккаунта заполнена. Освободите место в разделе «Хранилище».", { code: "quota" });
}

/** SQL: the files that devices have uploaded, whole or in pieces, each with the message or the status that it came for. */
export const uploads = `(
  select account, key as message, json_extract(reply, '$.id') as file from calls_done where call = 'upload'
  union all select account, request, id from stages where state = 'published')`;

/** How long a file waits for its message. Then its owner may delete it, and the device uploads it again if need be. */
const waitingMs = 7 * 86_400_000;

/**
 * SQL: whether something of `@account` uses the file, or will: a device uploads the file before the message or the
 * status that it belongs to, which may then wait for days.
 */
const isNeeded = `(${isShownSomewhere("files.id")} or (created > @now - ${waitingMs}
  and id not in (select file from archived_files) and id not in (select id from unused_files)
  and id in (select file from ${uploads} where account = @account
    and message not in (select message from cancelled where account = @account))))`;

interface OwnFile {
  id: string;
  mime: string;
  bytes: number;
  archived: number;
  highlighted: number;
  referenced: number;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  app.get("/api/storage", (context) => {
    const { account } = context.var;
    const used = usedBy(service, account);
    const percent = Math.floor((used / limitBytes) * 100);
    const files = all<OwnFile>(
      `select id, mime, bytes, id in (select file from archived_files) as archived,
         exists (select 1 from posts join highlight_items on post = posts.id where media = files.id) as highlighted,
         ${isNeeded} as referenced
       from files where owner = @account order by bytes desc, id`,
      { account, now: now() },
    );
    return context.json({
      used,
      limit: limitBytes,
      placement: 0,
      percent,
      warning: [100, 90, 80].find((level) => percent >= level) ?? "",
      files: files.map(({ archived, highlighted, referenced, ...file }) => ({
        ...file,
        archived: archived === 1,
        highlighted: highlighted === 1,
        referenced: referenced === 1,
        sponsor: false,
        state: "ready",
      })),
    });
  });

  function readOwnFile(id: string, account: string): string {
    if (!one("select 1 from files where id = ? and owner = ?", id, account)) throw new Refusal(404, "Файл не найден.");
    return id;
  }

  app.post("/api/storage/archive", async (context) => {
    const id = readOwnFile(idOf((await readBody(context)).id), context.var.account);
    run("insert or ignore into archived_files (file) values (?)", id);
    return context.json({ ok: true });
  });

  app.post("/api/storage/delete", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const id = readOwnFile(idOf(form.id), account);
    if (form.confirm !== true) throw new Refusal(400, "Подтвердите удаление файла.");
    if (one(`select 1 from files where id = @id and ${isNeeded}`, { id, account, now: now() }))
      throw new Refusal(409, "Файл используется: сначала уберите ссылки на него");
    removeFile(service, id);
    return context.json({ ok: true });
  });
}
