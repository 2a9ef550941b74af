/*
 * Takes in a large file piece by piece and turns it into a file of the account. An upload is a row
 * in stages plus bytes on the disk: the start creates both, each piece extends the bytes and then
 * the offset, the seal compares the digest of the whole, and publishing adds the row in files.
 * Ended uploads keep their row with a final state, so that a late request learns why it is
 * refused. The database calls are synchronous, so between two awaits no other request can change a
 * row.
 */
import { createHash, randomUUID } from "node:crypto";
import {
  closeSync,
  createReadStream,
  existsSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readSync,
  rmSync,
  writeSync,
} from "node:fs";
import type { Context, Hono } from "hono";
import { unnamedAttachment } from "../../src/model/attachment-names";
import { largestFile, largestPiece } from "../../src/model/largest-files";
import { idOf, numberOf, readBody, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { isReferenced, isShownSomewhere, pathOf, typeOf, writeBytes } from "./files";
import { needSpace } from "./storage";

/**
 * Receives large files in checked pieces. An upload continues where the server's copy ends. The bytes are stored
 * under the final id from the start, and publishing only adds the row of the file.
 */
export const tables = `
  create table if not exists stages (
    id text primary key,
    account text not null references accounts (id) on delete cascade,
    request text not null,
    name text not null default '',
    mime text not null default '',
    size integer not null default 0,
    sha256 text not null default '',
    offset integer not null default 0,
    state text not null default 'uploading'
      check (state in ('uploading', 'verified', 'published', 'expired', 'cancelled', 'removed')),
    updated integer not null,
    unique (account, request)
  );`;

/**
 * A row of stages. The offset counts the bytes that are stored and confirmed, so it is also where
 * the next piece must begin; updated is in milliseconds and starts the week after which an unused
 * upload ends.
 */
interface Stage {
  id: string;
  name: string;
  mime: string;
  size: number;
  sha256: string;
  offset: number;
  state: "uploading" | "verified" | "published" | "expired" | "cancelled" | "removed";
  updated: number;
}

const limits = { chunkBytes: largestPiece, maxFileBytes: largestFile };
const stageLifeMs = 7 * 86_400_000;
/**
 * Lowercase only, because the digest is later compared as text with one that Node writes in
 * lowercase.
 */
const isDigest = (value: string) => /^[0-9a-f]{64}$/.test(value);

/**
 * Marks the row before the bytes go, so that an interruption in between can't leave an open upload
 * without its file. With force, a file that is already gone is no error.
 */
function removeBytes(service: Service, id: string, state: Stage["state"]): void {
  service.run("update stages set state = ?, updated = ? where id = ?", state, service.now(), id);
  rmSync(pathOf(service, id), { force: true });
}

/** Deletes what has arrived of the file of a cancelled message, whose id names the upload. */
export function dropUpload(service: Service, account: string, message: string): void {
  // A published upload is left alone here, because by then its file has a row of its own in files.
  const unfinished = "select id from stages where account = ? and request = ? and state in ('uploading', 'verified')";
  const stage = service.one<{ id: string }>(unfinished, account, message);
  if (stage) removeBytes(service, stage.id, "cancelled");
}

/** Ends uploads that nobody has continued for a week, also finished ones whose message or publication hasn't arrived. */
export function hourly(service: Service): void {
  // In SQL, "and" binds closer than "or", so the two conditions about use apply to published
  // uploads alone; unfinished ones end by age.
  const old = service.all<{ id: string }>(
    `select id from stages where updated < ? and (state in ('uploading', 'verified') or state = 'published'
       and not ${isShownSomewhere("stages.id")} and not exists (select 1 from archived_files where file = stages.id))`,
    service.now() - stageLifeMs,
  );
  for (const { id } of old) {
    // Deletes nothing for an upload that was never published, since it has no row in files.
    service.run("delete from files where id = ?", id);
    removeBytes(service, id, "expired");
  }
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic, now } = service;

  const isLost = ({ id }: Stage) => !existsSync(pathOf(service, id));

  /** Fails with the reason when an upload accepts no more bytes. */
  function checkOpen(stage: Stage): void {
    // Cancelled and removed come first because their bytes are gone too; otherwise they would be
    // reported as expired and the device would start again.
    if (stage.state === "cancelled") throw new Refusal(410, "Загрузка отменена.", { code: "UPLOAD_CANCELLED" });
    if (stage.state === "removed") throw new Refusal(410, "Файл удалён.");
    // when the disk has lost bytes, the device is asked to upload them again, like those of an expired upload
    if (isLost(stage) || stage.state === "expired") {
      throw new Refusal(410, "Срок загрузки истёк. Она начнётся заново.", { code: "UPLOAD_EXPIRED" });
    }
  }

  function readStage(context: Context<Env>): Stage {
    const id = context.req.query("id");
    // The account is part of the search, so somebody else's id gets the same 404 as an unknown
    // one.
    const stage = one<Stage>("select * from stages where id = ? and account = ?", id, context.var.account);
    if (!stage) throw new Refusal(404, "Загрузка не найдена.");
    return stage;
  }

  const shown = ({ id, size, sha256, offset, state }: Stage) => ({ id, size, sha256, offset, state });

  app.get("/api/upload-staging", (context) => context.json({ limits }));

  app.post("/api/upload-staging", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const request = idOf(form.requestId);
    const sha256 = textOf(form.sha256, 64);
    if (!isDigest(sha256)) throw new Refusal(400, "Неверный запрос.");
    // Compared before numberOf so that a file that is too large gets its own answer. A size that
    // isn't a number passes this comparison and is left to numberOf.
    if (Number(form.size) > limits.maxFileBytes) throw new Refusal(413, "Файл больше 512 МБ.");
    const size = Math.trunc(numberOf(form.size, 1, limits.maxFileBytes));

    // From this search to the insert nothing is awaited, so two starts can't both count the same
    // free space or both miss the same request.
    const known = one<Stage>("select * from stages where account = ? and request = ?", account, request);
    if (known) {
      checkOpen(known);
      // One request id stands for one content. The name and the type aren't compared; those of the
      // first start remain.
      if (known.size !== size || known.sha256 !== sha256) throw new Refusal(409, "Выбран другой файл.");
      return context.json(shown(known));
    }
    needSpace(service, account, size);
    const stage: Stage = {
      id: randomUUID(),
      name: textOf(form.filename, 180),
      mime: textOf(form.mime, 120),
      size,
      sha256,
      offset: 0,
      state: "uploading",
      updated: now(),
    };
    // The empty file is needed at once: an upload without one counts as lost, and the pieces open
    // it without creating it.
    atomic(() => {
      writeBytes(service, stage.id, new Uint8Array());
      // The offset and the state are left to the defaults of the table, 0 and uploading, which
      // match the object above.
      run(
        `insert into stages (id, account, request, name, mime, size, sha256, updated)
         values (@id, @account, @request, @name, @mime, @size, @sha256, @updated)`,
        { account, request, ...stage },
      );
    });
    return context.json(shown(stage));
  });

  app.post("/api/upload-staging/chunk", async (context) => {
    // Read before the stage, because other requests may run during this wait. Afterwards the
    // handler runs to its reply without a pause, so the offset that it checks is still the current
    // one when it writes.
    const bytes = new Uint8Array(await context.req.arrayBuffer());
    const stage = readStage(context);
    checkOpen(stage);
    // A missing or unreadable header gives NaN. That is neither below nor equal to the stored
    // offset, so the piece ends in the 409 below.
    const start = Number(context.req.header("x-quilba-upload-offset"));
    const digest = createHash("sha256").update(bytes).digest("hex");
    if (bytes.length > limits.chunkBytes) throw new Refusal(413, "Часть файла слишком большая.");
    if (digest !== context.req.header("x-quilba-chunk-sha256")) {
      throw new Refusal(400, "Часть файла повреждена в пути.");
    }
    const end = start + bytes.length;
    // a piece whose reply was lost is already stored
    if (end <= stage.offset) return context.json(shown(stage));
    // Pieces must join without a gap or an overlap. With 1,048,576 bytes stored, a piece at
    // 2,097,152 is refused, and so is one that starts earlier but reaches beyond the stored end.
    if (start !== stage.offset || end > stage.size) throw new Refusal(409, "Позиция загрузки не совпадает.");
    const file = openSync(pathOf(service, stage.id), "r+");
    try {
      // a disk that is almost full takes only a part, and refuses the next one
      for (let done = 0; done < bytes.length; ) done += writeSync(file, bytes, done, bytes.length - done, start + done);
      // Flushed before the row moves on, so that the offset doesn't promise bytes that a power cut
      // could still take.
      fsyncSync(file);
      run("update stages set offset = ?, updated = ? where id = ?", end, now(), stage.id);
    } catch (error) {
      // The start equals the stored offset here, so cutting the file there removes just what this
      // piece has added.
      ftruncateSync(file, start);
      throw error;
    } finally {
      closeSync(file);
    }
    return context.json(shown({ ...stage, offset: end }));
  });

  app.post("/api/upload-staging/seal", async (context) => {
    const stage = readStage(context);
    checkOpen(stage);
    // A repeated seal gets the current state without reading the whole file again.
    if (stage.state !== "uploading") return context.json(shown(stage));
    if (stage.offset !== stage.size) throw new Refusal(409, "Файл загружен не полностью.");
    const hash = createHash("sha256");
    // the open file stays readable if somebody deletes it meanwhile
    const fd = openSync(pathOf(service, stage.id), "r");
    // Reading in parts keeps a large file out of memory. Other requests run between the parts and
    // may cancel the upload, which is why both updates below ask for the state once more.
    for await (const part of createReadStream("", { fd })) hash.update(part as Buffer);
    if (hash.digest("hex") !== stage.sha256) {
      // The digest covers the whole file and can't tell which piece is wrong, so everything is
      // sent again and written over from 0.
      run("update stages set offset = 0 where id = ? and state = 'uploading'", stage.id);
      throw new Refusal(409, "Файл изменился во время загрузки. Повторите загрузку.");
    }
    run("update stages set state = 'verified' where id = ? and state = 'uploading'", stage.id);
    // Read again so that the reply shows a cancellation that came during the check.
    return context.json(shown(readStage(context)));
  });

  app.post("/api/upload-staging/publish", (context) => {
    const stage = readStage(context);
    checkOpen(stage);
    const { id, name, mime, size, sha256 } = stage;
    if (stage.state === "uploading") throw new Refusal(409, "Файл ещё не проверен.");
    if (stage.state === "verified") {
      // The type is determined from the announced one and the first 16 bytes. A shorter file
      // leaves zeros at the end of the buffer.
      const head = Buffer.alloc(16);
      const file = openSync(pathOf(service, id), "r");
      readSync(file, head, 0, head.length, 0);
      closeSync(file);
      // Both or neither: with the file's row alone, the upload would still be verified and the
      // next publish would insert the same id again.
      atomic(() => {
        run(
          "insert into files (id, owner, name, mime, bytes, sha256, created) values (?, ?, ?, ?, ?, ?, ?)",
          id,
          context.var.account,
          name || unnamedAttachment,
          typeOf(mime, head),
          size,
          sha256,
          now(),
        );
        run("update stages set state = 'published' where id = ?", id);
      });
    }
    // devices ask this before each attempt to send the message, which keeps the upload alive
    run("update stages set updated = ? where id = ?", now(), id);
    return context.json({ id, bytes: size, sha256, stagingOnly: false });
  });

  app.post("/api/upload-staging/cancel", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const request = idOf(form.requestId);
    if (form.confirm !== true) throw new Refusal(400, "Подтвердите отмену загрузки.");
    const stage = one<Stage>("select * from stages where account = ? and request = ?", account, request);
    // A published file is given up through discard, for which the reply names its id. If its bytes
    // are lost, it may be cancelled here.
    if (stage?.state === "published" && !isLost(stage)) {
      throw new Refusal(410, "Файл уже загружен.", { code: "UPLOAD_PUBLISHED", fileId: stage.id });
    }
    const id = stage?.id ?? randomUUID();
    // remembers the cancellation for an upload that hasn't arrived yet
    if (!stage)
      run("insert into stages (id, account, request, updated) values (?, ?, ?, ?)", id, account, request, now());
    // A row that was added just above starts as uploading and becomes cancelled here, so both
    // cases end the same way.
    removeBytes(service, id, "cancelled");
    return context.json({ id, state: "cancelled" });
  });

  app.post("/api/upload-staging/discard", async (context) => {
    const { confirm } = await readBody(context);
    // Without checkOpen, so that a repeated discard succeeds and an upload that has lost its bytes
    // can be discarded too.
    const { id } = readStage(context);
    if (confirm !== true) throw new Refusal(400, "Подтвердите удаление файла.");
    if (isReferenced(service, id)) {
      throw new Refusal(409, "Файл используется в переписке или заметках.", { code: "FILE_REFERENCED", fileId: id });
    }
    run("delete from files where id = ?", id);
    removeBytes(service, id, "removed");
    return context.json({ id, state: "removed" });
  });
}
