/*
 * Takes in messages and files from a device, and lets the sender withdraw a message, even one that
 * hasn't arrived yet. The id chosen by the device ties sending and cancelling together: it is the
 * message's id, the key under which `once` remembers the request, and the entry in `cancelled`
 * that stops a late arrival. A file is uploaded first, because a message carries only the id of
 * its media.
 */
import { createHash } from "node:crypto";
import type { Hono } from "hono";
import { largestUpload } from "../../src/model/largest-files";
import { longestMessage } from "../../src/model/longest-texts";
import { idOf, readBody, textOf } from "../body";
import { addFile, forgetLostUpload, needOwnFile } from "../media/files";
import { dropUpload } from "../media/staging";
import { needSpace } from "../media/storage";
import { once } from "../once";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { addMessage, deleteMessage, endDraft, openChat } from "./chats";

/**
 * Receives what a device sends exactly once. The device's queue repeats a request until it has an answer. 403, 404
 * and 410 stop one conversation, and any other refusal stops the whole queue.
 */
export const tables = `
  create table if not exists cancelled (
    account text not null references accounts (id) on delete cascade,
    message text not null,
    primary key (account, message)
  ) without rowid;`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic } = service;

  const isCancelled = (account: string, id: string) =>
    one("select 1 from cancelled where account = ? and message = ?", account, id) !== undefined;

  app.post("/api/thread", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    // Handed to each parser, so that a malformed message stops its own conversation and not the
    // whole queue.
    const refused = () => new Refusal(403, "Сообщение не может быть отправлено.");
    const id = idOf(form.id, refused);
    const body = textOf(form.body, longestMessage, refused).trim();
    const media = textOf(form.media, 100, refused) || null;
    const replyTo = textOf(form.replyTo, 100, refused) || null;
    const revision = textOf(form.draftRevision, 200, refused);
    // The body is already trimmed, so spaces alone count as no text.
    if (!body && !media) throw refused();

    return context.json(
      atomic(() => {
        // A withdrawn message is answered as a success, so the queue can go on. Checking and
        // saving share one transaction, so a cancellation can't fall between them.
        if (isCancelled(account, id)) return { ok: true, cancelled: true };
        const content = { scope: form.scope, target: form.target, body, media, replyTo };
        return once(service, { account, call: "thread", key: id, body: content, conflict: 403 }, () => {
          const chat = openChat(service, account, form.scope, form.target);
          if (media) needOwnFile(service, account, media);
          addMessage(service, account, chat, { id, body, media, replyTo });
          // Without a revision the message has no draft to end, and the stored draft is left
          // alone.
          if (revision) endDraft(service, account, chat.id, revision, body);
          return { ok: true };
        });
      }),
    );
  });

  app.post("/api/message-cancel", async (context) => {
    const { id: message, target, draftRevision } = await readBody(context);
    const id = idOf(message);
    const [chat, revision] = [textOf(target, 200), textOf(draftRevision, 200)];
    const { account } = context.var;
    atomic(() => {
      if (revision) endDraft(service, account, chat, revision);
      // Written even if the message is unknown here: when it arrives later, `/api/thread` finds
      // this row and saves nothing. A repeated cancellation is ignored.
      run("insert or ignore into cancelled (account, message) values (?, ?)", account, id);
      if (one("select 1 from messages where id = ? and sender = ?", id, account)) deleteMessage(service, id);
    });
    // Runs after the transaction, so a failure there leaves the upload in place.
    dropUpload(service, account, id);
    return context.json({ ok: true, cancelled: true });
  });

  app.post("/api/upload", async (context) => {
    const { account } = context.var;
    const bytes = new Uint8Array(await context.req.arrayBuffer());
    if (bytes.length > largestUpload) throw new Refusal(413, "Файл больше 15 МБ.");

    const purpose = context.req.query("purpose") ?? "";
    const mime = context.req.header("content-type") ?? "";
    // Without a purpose any type is accepted; with one, only images and videos.
    if (purpose && !/^(image|video)\//.test(mime)) throw new Refusal(415, "Выберите фотографию или видео.");
    // Space is checked in here, so a repeat that `once` answers from its record needs none.
    function saveFile(): { id: string } {
      needSpace(service, account, bytes.length);
      return {
        id: addFile(service, account, bytes, { name: readName(context.req.header("x-file-name")), mime, purpose }),
      };
    }

    const key = context.req.header("x-quilba-upload-id");
    if (!key) return context.json(saveFile());
    forgetLostUpload(service, account, key);
    // The digest stands for the content, so the record needn't hold the bytes to tell whether a
    // key comes with the same file.
    const body = { sha256: createHash("sha256").update(bytes).digest("hex") };
    return context.json(once(service, { account, call: "upload", key: idOf(key), body, conflict: 403 }, saveFile));
  });
}

/**
 * Decoding comes first so that encoded separators are caught too: "a%2Fb.jpg" becomes "a/b.jpg"
 * and then "a b.jpg". A broken percent sequence makes `decodeURIComponent` throw, and the file is
 * then saved with an empty name instead of being refused.
 */
function readName(header = ""): string {
  try {
    // the name is only shown and saved, never used as a path
    return decodeURIComponent(header)
      .replace(/[\u0000-\u001f\u007f/\\]/g, " ")
      .trim()
      .slice(0, 300);
  } catch {
    return "";
  }
}
