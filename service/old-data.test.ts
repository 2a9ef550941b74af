/*
 * Checks that data begun with an old version still work once the service has brought them up to
 * date. `fill` builds a data folder from the saved dump, and a service is then opened on it, so
 * the update has run before the first request. One group of tests compares the schema, reads the
 * screens and goes on with messages, an upload and a sign-in. The tables of cases at the end stop
 * at a later version and add rows there, because the result depends on what members did between
 * two updates.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, test } from "vitest";
import { steps } from "./steps";
import { openTestService, TestBrowser } from "./test-service";

/**
 * The data folder of the first version after an hour of use, as `sqlite3 quilba.sqlite .dump` wrote it. People who
 * began then still use their data, so this file never changes and every version has to read it. `version` and `more`
 * say up to when they went on, and what they did then.
 */
function fill(data: string, version = 0, more = ""): void {
  const db = new Database(join(data, "quilba.sqlite"));
  db.exec(readFileSync(new URL("old-data/0.sql", import.meta.url), "utf8"));
  // With version 3 this runs steps 0, 1 and 2 and then `more`, which therefore sees the tables as
  // they were at that version. A line break doesn't end a statement, so a part that is followed by
  // another one has to bring its own semicolon.
  db.exec([...steps.slice(0, version), more].join("\n"));
  // Records how many steps these data have already had, so that the update goes on from there and
  // doesn't repeat changes that are in place.
  db.pragma(`user_version = ${version}`);
  // The file on disk is named after the id of its row, so the id is read from the dump and not
  // written here a second time.
  const { id } = db.prepare("select id from files").get() as { id: string };
  db.close();
  // This throws if the folder exists, so `fill` needs a data folder that has never been filled.
  mkdirSync(join(data, "files"));
  writeFileSync(join(data, "files", id), "Сбор в 7:20 у вокзала");
  // The first four bytes of an upload that isn't finished. The test of the upload expects to go on
  // at offset 4, so the length of this text matters.
  writeFileSync(join(data, "files", "47530eac-9b5d-43ec-9421-cfce2ad0cc9f"), "0123");
}

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;

beforeEach(() => {
  // The clock is fixed because the dump holds times. The message for one day expires at
  // 1792574580000, which is 23 hours and 37 minutes after this moment, so it still belongs in the
  // thread.
  world = openTestService({ now: Date.parse("2026-10-20T09:46:00Z"), fill });
  anna = new TestBrowser(world.app, "quilba_browser=anna", "account-anna");
});

/** The columns of each table and index. Steps add new columns at the end, so the order is ignored. */
function schemaOf({ service }: typeof world): Record<string, string[]> {
  // SQLite keeps no text for the indexes it makes by itself for primary keys and unique columns,
  // so these are left out.
  const rows = service.all<{ name: string; sql: string }>("select name, sql from sqlite_master where sql is not null");
  return Object.fromEntries(
    rows.map(({ name, sql }) => {
      // Comments have to go first: they end at a line break, and once the breaks are spaces, one
      // comment would swallow the rest of the table. Spaces before a comma or bracket go too, so
      // that layout alone makes no difference.
      const text = sql
        .replace(/--.*/g, "")
        .replace(/\s+/g, " ")
        .replace(/ (?=[,)])/g, "");
      // Matches a comma unless a closing bracket follows with no opening one in between. So `a
      // text, primary key (a, b)` falls into `a text` and `primary key (a, b)`.
      const outside = /,(?![^(]*\))/;
      // What stands between the first and the last bracket is compared. The name is already the
      // key, and options after the bracket, such as `without rowid`, stay out.
      return [
        name,
        text
          .slice(text.indexOf("(") + 1, text.lastIndexOf(")"))
          .split(outside)
          .map((part) => part.trim())
          .sort(),
      ];
    }),
  );
}

test("old tables become like new ones: whoever changes one also writes the step for it", () => {
  expect(schemaOf(world)).toEqual(schemaOf(openTestService()));
  expect(world.service.db.pragma("foreign_key_check")).toEqual([]);
});

test("every screen shows what was there", async () => {
  // The ids come from the answers, which ties this test to the order of the lists: the forum is
  // first in the inbox, and the note is in the second notebook.
  const [forum, chat] = (await anna.get("/api/inbox")).body;
  const [, notebook] = (await anna.get("/api/notebooks")).body;
  const thread = `scope=chat&target=${chat.id}`;
  // An answer may hold more fields than these, so a new field breaks nothing. Lists must agree in
  // length and order, so a lost or doubled row fails.
  const screens: [path: string, shows: unknown][] = [
    ["/api/me", { id: "account-anna", profile: { name: "Анна Белова", city: "Казань", lat: 55.7961 } }],
    [
      "/api/account-details",
      { caption: "Мастерская у реки", accountType: "business", birth: "1990-02-28", avatar: true },
    ],
    ["/api/public-identity", { nickname: "anna_bel", phone_visibility: "contacts", phone: "+79161234567" }],
    ["/api/privacy", { contacts: [{ name: "Борис Громов" }], blocks: [{ name: "Вера" }] }],
    ["/api/communication-preferences?peer=account-boris", { calls: false, voice: true }],
    ["/api/people", [{ name: "Анна Белова" }, { name: "Борис Громов" }]],
    ["/api/address-book", [{ name: "Боря", email: "boris@mail.example", comment: "Сосед" }]],
    ["/api/address-book/members", [{ member: "account-boris" }]],
    [
      "/api/inbox",
      [
        { name: "Лыжи", unread: 1, unread_entries: 0 },
        { name: "Борис Громов", draft: "Возьми термос", theme: "sand", unread: 3 },
      ],
    ],
    [
      `/api/thread?${thread}&window=1`,
      {
        messages: [
          { body: "Едем в субботу?", sender: "account-anna", receipt: "sent" },
          { body: "Едем. Маршрут вложу", reply: { body: "Едем в субботу?" }, reactions: [{ emoji: "🔥" }], pinned: 1 },
          { media_name: "Маршрут.txt", favorite: 1 },
          { body: "Исправлено", edited: 1 },
          { body: "", deleted: 1 },
          { body: "Только на день", expires: 1792574580000 },
        ],
      },
    ],
    [
      "/api/groups",
      [
        { title: "Лыжи", membership: "accepted" },
        { title: "Пекарня", membership: null },
      ],
    ],
    [`/api/discussions?group=${forum.id}`, [{ title: "Мази", body: "Чем мажете?", name: "Борис Громов" }]],
    ["/api/group-invite", [{ title: "Пекарня", name: "Борис Громов" }]],
    ["/api/notebooks", [{ title: "Важное" }, { title: "Дела" }]],
    [`/api/notes?notebook=${notebook.id}`, [{ body: "Купить мазь", pinned: 1 }]],
    ["/auth/accounts", { items: [{ name: "Анна Белова", current: true }] }],
    ["/auth/pin", { enabled: true }],
  ];
  // The path stands on both sides so that a failure names the screen.
  for (const [path, shows] of screens) expect([path, (await anna.get(path)).body]).toMatchObject([path, shows]);
  expect(await (await anna.fetch(`/api/chat-file?${thread}&message=message-3`)).text()).toBe("Сбор в 7:20 у вокзала");
  expect((await anna.fetch("/api/avatar")).status).toBe(200);
});

test("what was under way goes on", async () => {
  const boris = new TestBrowser(world.app, "quilba_browser=boris", "account-boris");
  const { id: target } = (await boris.get("/api/inbox")).body.find((row: { scope: string }) => row.scope === "chat");
  const where = { scope: "chat", target, media: null };
  // the reply to this message was lost before the update; the next one was cancelled before it arrived
  const sent = { ...where, id: "message-2", body: "Едем. Маршрут вложу", replyTo: "message-1" };
  expect((await boris.post("/api/thread", sent)).body).toEqual({ ok: true });
  expect((await anna.post("/api/thread", { ...where, id: "message-cancelled", body: "Нет" })).body.cancelled).toBe(
    true,
  );
  expect((await anna.post("/api/thread", { ...where, id: "message-8", body: "Уже собираюсь" })).body).toEqual({
    ok: true,
  });
  // Six messages were there and only message-8 is new. The repeated message-2 and the cancelled
  // one add nothing.
  expect((await boris.get(`/api/thread?scope=chat&target=${target}`)).body.messages).toHaveLength(7);

  const digest = "84d89877f0d4041efb6bf91a16f0248f2fd573e6af05c19f96bedb9f882f7882";
  const file = { requestId: "large-file-0000001", filename: "Поход.mp4", mime: "video/mp4", size: 10, sha256: digest };
  // The request id is known from before the update, so the answer counts the 4 bytes on disk, and
  // 6 of the 10 are left to send.
  expect((await anna.post("/api/upload-staging", file)).body.offset).toBe(4);

  const vera = new TestBrowser(world.app, "quilba_browser=vera");
  const [{ id: challenge }] = world.service.all<{ id: string }>("select id from sign_ins") as [{ id: string }];
  expect((await vera.post("/auth/verify", { challenge, code: "74916548" })).body).toEqual({
    ok: true,
    newAccount: true,
  });
});

/** Anna's browser after the update of data that have gone on up to this version. */
function updated(version: number, more: string): TestBrowser {
  // Opens a service of its own beside `world`, since each case needs a different past.
  const { app } = openTestService({ fill: (data) => fill(data, version, more) });
  return new TestBrowser(app, "quilba_browser=anna", "account-anna");
}

const second = "insert into logins values ('+79160000002', 'account-anna', 1792487230000);";
/**
 * Boris's pin is set 5 seconds before Anna's second number is added (1792487225000 against
 * 1792487230000), while hers stays at 0. So the pin of any member can show that the number came
 * later than the update.
 */
const firstPin = `insert into dating_profiles (account, id, pin_set)
  values ('account-boris', 'boris', 1792487225000), ('account-anna', 'anna', 0);`;
test.each([
  ["the newest one, as before", 3, second, "+79160000002"],
  ["that one again where an update has brought back the oldest", 6, second, "+79160000002"],
  ["no number that was added after that update", 6, second + firstPin, "+79161234567"],
])("of two numbers others see %s", async (_, version, more, phone) => {
  const { body } = await updated(version, more).get("/api/public-identity");
  expect(body).toMatchObject({ phone, phone_visibility: "contacts" });
});

const reply = `insert into discussions
  values ('reply-1', 'b6908569-4551-478c-b434-8b893ac96e3c', 'account-boris', 'topic-1', '', 'Кто едет?', 1792489080000);`;
const readTopic = "update members set read_at = 1792489020000 where account = 'account-anna';";
/**
 * This is exactly the time of the reply, so an entry at the mark itself counts as read.
 */
const readReply = "update members set entries_read_at = 1792489080000;";
// The reply is new in one case only: at version 5 with `read_at` moved to a minute before it. At
// version 6 the same `read_at` no longer decides, because `entries_read_at` is a mark of its own.
test.each([
  ["nothing where the page had no mark", 3, reply, 0],
  ["nothing where it had one that nobody has moved", 5, reply, 0],
  ["what came after the last reading", 5, reply + readTopic, 1],
  ["nothing that was read by its own mark", 6, reply + readTopic + readReply, 0],
])("of the entries of a forum counts as new %s", async (_, version, more, unread_entries) => {
  const { body } = await updated(version, more).get("/api/inbox");
  expect(body[0]).toMatchObject({ name: "Лыжи", unread_entries });
});
