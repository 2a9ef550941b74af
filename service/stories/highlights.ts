/*
 * Keeps folders of statuses and answers the requests to show, create, rename, fill and delete
 * them. A status can be saved once its folder exists, and its row in `highlight_items` is what
 * holds the post back from the hourly deletion in the posts module. Removing an item or a folder
 * first notes the files in `archived_files` and then deletes the rows, within one `atomic` call,
 * because the files are found through those rows. Changes to an existing folder apply to its
 * owner's folders alone.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { choiceOf, idOf, neededText, readBody, textOf } from "../body";
import { once } from "../once";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { isMeantFor, isOpenFolder } from "./publication-privacy";

/**
 * Folders in which people keep their statuses beyond their end. In a folder that is
 * open to all, each status still has the audience for which it was published.
 */
export const tables = `
  create table if not exists highlight_folders (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    title text not null,
    visibility text not null check (visibility in ('public', 'private')),
    created integer not null
  );
  create index if not exists highlight_folders_owner on highlight_folders (owner, created);
  create table if not exists highlight_items (
    id text primary key,
    folder text not null references highlight_folders (id) on delete cascade,
    post text not null references posts (id) on delete cascade,
    created integer not null,
    unique (folder, post)
  );
  create index if not exists highlight_items_post on highlight_items (post);`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  // Without `owner` the reader asks for his own folders, and the limit to public ones is dropped.
  // With `owner` it applies, even if he names himself.
  app.get("/api/highlights", (context) => {
    const { account } = context.var;
    const owner = context.req.query("owner");
    const folders = all<{ id: string }>(
      `select id, title, visibility, owner from highlight_folders
       where owner = @owner and ${isOpenFolder("highlight_folders")} ${owner ? "and visibility = 'public'" : ""}
       order by created desc, rowid desc`,
      { owner: owner || account, account },
    );
    // The audience is checked for each status, so a folder can appear with an empty list. The left
    // join keeps statuses without a file, whose `mime` is then empty.
    return context.json(
      folders.map((folder) => ({
        ...folder,
        items: all(
          `select highlight_items.id, body, media, coalesce(mime, '') as mime
           from highlight_items join posts on posts.id = post left join files on files.id = media
           where folder = @folder and ${isMeantFor("posts")}
           order by highlight_items.created desc, highlight_items.rowid desc`,
          { folder: folder.id, account },
        ),
      })),
    );
  });

  // A missing folder and one of somebody else get the same answer.
  function checkOwnFolder(id: string, account: string): void {
    if (!one("select 1 from highlight_folders where id = ? and owner = ?", id, account))
      throw new Refusal(404, "Папка не найдена.");
  }

  app.post("/api/highlights/folder", async (context) => {
    // `requestId` is taken out of the form, so that `body` holds just what the folder should be.
    // Without one, each request makes a new folder.
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    const title = neededText(form.title, 80, "Название папки");
    const visibility = choiceOf(form.visibility, ["public", "private"]);
    // A form with an `id` changes that folder. This needs no `once`: repeating the update leaves
    // the same title and visibility.
    if (form.id !== undefined) {
      const id = idOf(form.id);
      checkOwnFolder(id, account);
      run("update highlight_folders set title = ?, visibility = ? where id = ?", title, visibility, id);
      return context.json({ ok: true, id });
    }
    // pages choose the id, because they show and fill the folder before they have the answer
    const id = idOf(requestId);
    // The id of the folder is also the key of the request, so a page that sends it again gets the
    // first reply, not a second folder.
    const reply = once(service, { account, call: "highlight-folder", key: id, body: form }, () => {
      // Another account may have used this id. Without the check, the insert would fail on the
      // primary key and not with an answer that the page can read.
      if (one("select 1 from highlight_folders where id = ?", id))
        throw new Refusal(409, "Такая папка уже есть.", { code: "request-taken" });
      run(
        "insert into highlight_folders (id, owner, title, visibility, created) values (?, ?, ?, ?, ?)",
        id,
        account,
        title,
        visibility,
        now(),
      );
      return { ok: true, id };
    });
    return context.json(reply);
  });

  /** Deletes a folder. Its files stay in the owner's archive. Repeating the request gives the same answer. */
  app.post("/api/highlights/delete", async (context) => {
    const id = idOf((await readBody(context)).id);
    const { account } = context.var;
    atomic(() => {
      // This has to come before the deletion, which takes the items along by cascade and with them
      // the way to the files. The condition on the owner is in both statements, so for the folder
      // of another person neither changes a row.
      run(
        `insert or ignore into archived_files (file) select media from highlight_items
           join highlight_folders on highlight_folders.id = folder join posts on posts.id = post
         where folder = ? and owner = ? and media is not null`,
        id,
        account,
      );
      run("delete from highlight_folders where id = ? and owner = ?", id, account);
    });
    return context.json({ ok: true });
  });

  app.post("/api/highlights/save", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const folder = idOf(form.folder);
    checkOwnFolder(folder, account);
    const post = textOf(form.post, 100);
    // The folder was checked above, the status needs its own check: it must be by the same person
    // and of the kind `story`.
    if (!one("select 1 from posts where id = ? and author = ? and kind = 'story'", post, account))
      throw new Refusal(404, "В папку можно сохранить только свою сторис.");
    // Saving a status twice in a folder keeps the first item, as `folder` and `post` are unique
    // together.
    run(
      "insert or ignore into highlight_items (id, folder, post, created) values (?, ?, ?, ?)",
      randomUUID(),
      folder,
      post,
      now(),
    );
    return context.json({ ok: true });
  });

  app.post("/api/highlights/remove", async (context) => {
    const id = idOf((await readBody(context)).id);
    const { account } = context.var;
    atomic(() => {
      // An item has no owner of its own, it is found through the folder. Unlike the deletion of a
      // folder, a repeated request gets 404, since the row is gone.
      const item = one<{ media: string | null }>(
        `select media from highlight_items join highlight_folders on highlight_folders.id = folder
           join posts on posts.id = post where highlight_items.id = ? and owner = ?`,
        id,
        account,
      );
      if (!item) throw new Refusal(404, "Материал не найден.");
      // the status may have ended long ago; its file stays in the owner's archive
      if (item.media) run("insert or ignore into archived_files (file) values (?)", item.media);
      // The post itself stays. If its time is over and no other folder has it, the next hourly run
      // deletes it.
      run("delete from highlight_items where id = ?", id);
    });
    return context.json({ ok: true });
  });
}
