/*
 * Keeps the notebooks and notes of an account and protects them against lost answers and against
 * devices that know an old version. New notes, notebooks and edits of the editor run through once
 * under a key that the device sends; marks and moves have no key and succeed when the note already
 * stands as wanted. Every other change of a note has to name its current revision and raises it by
 * one. Content from a form goes through readContent, which checks the text, the date and the right
 * to the attachment before anything is written.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { longestNote } from "../../src/model/longest-texts";
import { type NoteState, noteStates } from "../../src/model/note-states";
import { choiceOf, idOf, lastTime, neededText, readBody, textOf, wholeOf } from "../body";
import { oneOf } from "../database";
import { createPhotoSizes } from "../media/photo-size";
import { once } from "../once";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * Deleting a notebook deletes its notes. The media column has no reference to files, so a note
 * remains when the row of its file goes. The last two indexes leave out notes without an
 * attachment or a date, which keeps them small.
 */
export const tables = `
  create table if not exists notebooks (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    title text not null,
    created integer not null
  );
  create index if not exists notebooks_owner on notebooks (owner, created);
  create table if not exists notes (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    notebook text not null references notebooks (id) on delete cascade,
    body text not null,
    revision integer not null default 0,
    due_at integer,
    pinned integer not null default 0,
    media text,
    source text not null default '',
    state text not null default 'active' ${oneOf("state", noteStates)},
    created integer not null,
    updated integer not null
  );
  create index if not exists notes_notebook on notes (notebook, state);
  create index if not exists notes_media on notes (media) where media is not null;
  create index if not exists notes_due on notes (owner) where due_at is not null;`;

/**
 * The part of a note that a device sends as a whole. The names and values are those of the
 * columns, with pinned as 0 or 1, because markNote compares them with the stored row field by
 * field.
 */
interface Content {
  notebook: string;
  body: string;
  due_at: number | null;
  pinned: number;
  media: string | null;
}

interface Note extends Content {
  id: string;
  revision: number;
  state: NoteState;
}

/** The notebook for important things, created when it is first needed. */
export function importantNotebook({ one, run, now }: Service, account: string): string {
  // Found by the beginning of its id and not by its title, so it is still recognised after it has
  // been renamed.
  const found = one<{ id: string }>("select id from notebooks where owner = ? and id like 'important-%'", account);
  // The random part is needed because ids are unique across all accounts.
  const id = found?.id ?? `important-${randomUUID()}`;
  if (!found) run("insert into notebooks (id, owner, title, created) values (?, ?, 'Важное', ?)", id, account, now());
  return id;
}

/**
 * Puts a new note into a notebook of the account and returns its id. The revision and the state
 * come from the defaults of the table, 0 and active. The right to the attachment isn't checked
 * here, so that keepCopy can save a file that belongs to somebody else.
 */
function addNote(service: Service, account: string, content: Content, source: string): string {
  const id = randomUUID();
  const time = service.now();
  // The reference in the table would accept a notebook of any account, so the owner is checked
  // here.
  if (!service.one("select 1 from notebooks where id = ? and owner = ?", content.notebook, account)) {
    throw new Refusal(404, "Папка не найдена.");
  }
  service.run(
    `insert into notes (id, owner, notebook, body, due_at, pinned, media, source, created, updated)
     values (@id, @owner, @notebook, @body, @due_at, @pinned, @media, @source, @time, @time)`,
    { id, owner: account, ...content, source, time },
  );
  return id;
}

/** Saves a private copy of a message, which remains when the original is deleted. */
export function keepCopy(
  service: Service,
  account: string,
  notebook: string,
  { body, media }: { body: string; media: string | null },
): void {
  // This note is also what later allows the account to attach the same file elsewhere, see
  // isWithin.
  addNote(service, account, { notebook, body, media, due_at: null, pinned: 0 }, "Сообщение");
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;
  const withPhotoSize = createPhotoSizes(service);

  /** SQL: whether the account may attach the file, because it owns it or has saved a message with it as a note. */
  const isWithin = (account: string, media: string) =>
    one(
      "select 1 from files where id = @media and owner = @account union select 1 from notes where media = @media and owner = @account",
      { media, account },
    );

  // Turns a form into checked content. For an existing note, an attachment that the form doesn't
  // mention stays; a missing date, however, means no date, and a missing pin means not pinned.
  function readContent(account: string, form: Record<string, unknown>, note?: Note): Content {
    // Leaving media out differs from sending it empty: the first keeps the note's attachment, the
    // second becomes null and removes it.
    const media = form.media === undefined ? (note?.media ?? null) : textOf(form.media, 100) || null;
    // Also applies to an attachment that is kept. The note itself gives the right to it, so a
    // copied file passes even though its owner is somebody else.
    if (media && !isWithin(account, media)) throw new Refusal(404, "Вложение недоступно.", { code: "file-lost" });
    const body = textOf(
      form.body,
      longestNote,
      () => new Refusal(400, `Заметка: не больше ${longestNote} знаков.`),
    ).trim();
    // Spaces alone have been trimmed to nothing by now. An attachment is enough for a note without
    // text.
    if (!body && !media) throw new Refusal(400, "Напишите текст заметки.");
    const due = form.due_at ?? null;
    const due_at = due === null ? null : wholeOf(due, 1, lastTime, "Неверная дата.");
    return { notebook: idOf(form.notebook), body, due_at, pinned: form.pinned ? 1 : 0, media };
  }

  function findNote(account: string, id: unknown): Note {
    const note = one<Note>("select * from notes where id = ? and owner = ?", idOf(id), account);
    if (!note) throw new Refusal(404, "Заметка не найдена.");
    return note;
  }

  /** Fails when the device has changed an outdated version of the note. */
  function checkRevision(note: Note, revision: unknown): void {
    // Compared strictly, so a missing revision or one sent as text is refused like an outdated
    // one.
    if (note.revision !== revision) throw new Refusal(409, "Заметка изменена на другом устройстве.");
  }

  // Replaces the whole content of a note. The revision is checked before the content, so an
  // outdated device hears about the conflict first.
  function changeNote(account: string, form: Record<string, unknown>): string {
    const note = findNote(account, form.id);
    checkRevision(note, form.revision);
    const content = readContent(account, form, note);
    // The form may move the note to another notebook, which has to belong to the same account.
    if (!one("select 1 from notebooks where id = ? and owner = ?", content.notebook, account)) {
      throw new Refusal(404, "Папка не найдена.");
    }
    run(
      `update notes set notebook = @notebook, body = @body, due_at = @due_at, pinned = @pinned, media = @media,
         revision = revision + 1, updated = @time where id = @id`,
      { ...content, id: note.id, time: now() },
    );
    return note.id;
  }

  /** Sets a mark. Setting it again succeeds, because the first answer may have been lost. */
  function markNote(account: string, form: Record<string, unknown>): void {
    const note = findNote(account, form.id);
    const wanted = Object.entries(readContent(account, form, note));
    // The content is compared before the revision. If a note was pinned at revision 0 and stands
    // at 1, the same request with revision 0 finds no difference and succeeds; with pinned false
    // it goes on to changeNote and is refused.
    if (wanted.some(([name, value]) => note[name as keyof Content] !== value)) changeNote(account, form);
  }

  function moveNote(account: string, form: Record<string, unknown>): void {
    const note = findNote(account, form.id);
    const state = choiceOf(form.state, noteStates);
    // Comes before the check of the revision, so that a repeated move succeeds although the first
    // one has raised the revision.
    if (note.state === state) return;
    checkRevision(note, form.revision);
    run("update notes set state = ?, revision = revision + 1, updated = ? where id = ?", state, now(), note.id);
  }

  function addNotebook(account: string, title: string): { id: string } {
    // apps create these two notebooks themselves, perhaps on the basis of an outdated list
    const isStandard = title === "Быстрые записи" || title === "Мои заметки";
    // For other titles this is false without a search, so a person can have several notebooks with
    // the same title.
    const found =
      isStandard && one<{ id: string }>("select id from notebooks where owner = ? and title = ?", account, title);
    if (found) return found;
    const id = randomUUID();
    run("insert into notebooks (id, owner, title, created) values (?, ?, ?, ?)", id, account, title, now());
    return { id };
  }

  app.get("/api/note-operations", (context) => context.json({ enabled: true, version: 1 }));

  app.post("/api/note-operations", async (context) => {
    // The operation serves as the key and is taken out of the form, so that the rest is the
    // content that belongs to it.
    const { operation, ...form } = await readBody(context);
    const { account } = context.var;
    // A repeated operation gets the first answer again, with the same id. Without this, a repeated
    // new note would be added twice, and a repeated edit would fail on the revision that it raised
    // itself.
    const reply = once(service, { account, call: "note", key: idOf(operation), body: form }, () => ({
      id:
        form.id === null ? addNote(service, account, readContent(account, form), "Блокнот") : changeNote(account, form),
    }));
    return context.json(reply);
  });

  app.get("/api/notebooks", (context) =>
    context.json(all("select id, title from notebooks where owner = ? order by created", context.var.account)),
  );

  app.post("/api/notebooks", async (context) => {
    // A device that sends no request id gets a random one, so each of its requests counts as new.
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    // Needs no key, because asking again finds the notebook that the first request made.
    if (form.system === "important") return context.json({ id: importantNotebook(service, account) });
    const title = neededText(form.title, 80, "Название");
    if (form.id !== undefined) {
      // The owner is part of the condition, so a notebook of somebody else changes no row and ends
      // in the same 404 as an unknown one.
      const isChanged = run("update notebooks set title = ? where id = ? and owner = ?", title, idOf(form.id), account);
      if (!isChanged) throw new Refusal(404, "Папка не найдена.");
      return context.json({ id: form.id });
    }
    const request = { account, call: "notebook", key: idOf(requestId), body: { title } };
    return context.json(once(service, request, () => addNotebook(account, title)));
  });

  app.get("/api/notes", (context) => {
    const { notebook, state = "active" } = context.req.query();
    // The left join keeps notes without an attachment, and those whose file has no row any more;
    // their type is then null. Pinned notes come first, and within each group the latest change.
    return context.json(
      all<{ media: string | null; media_mime: string | null }>(
        `select notes.id, notes.owner, notebook, body, revision, due_at, pinned, media, mime as media_mime, source,
           notes.created, updated
         from notes left join files on files.id = media
         where notes.owner = ? and notebook = ? and state = ? order by pinned desc, updated desc`,
        context.var.account,
        notebook ?? "",
        state,
      ).map(withPhotoSize),
    );
  });

  app.post("/api/notes", async (context) => {
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    // A move also carries an id, so the action has to be looked at first. The revision is read and
    // the note written within one atomic call, so that no other change comes between them.
    if (form.action === "state") atomic(() => moveNote(account, form));
    else if (form.id !== undefined) atomic(() => markNote(account, form));
    else
      once(service, { account, call: "quick-note", key: idOf(requestId), body: form }, () =>
        addNote(service, account, readContent(account, form), textOf(form.source, 100)),
      );
    // The three branches share this answer, so a device learns the id and the new revision from
    // the list.
    return context.json({ ok: true });
  });
}
