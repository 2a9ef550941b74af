import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, test } from "vitest";
import { openTestService, TestBrowser } from "./test-service";

/**
 * The data folder of the first version after an hour of use, as `sqlite3 quilba.sqlite .dump` wrote it. People who
 * began then still use their data, so this file never changes and every version has to read it.
 */
function fill(data: string): void {
  const db = new Database(join(data, "quilba.sqlite"));
  db.exec(readFileSync(new URL("old-data/0.sql", import.meta.url), "utf8"));
  const { id } = db.prepare("select id from files").get() as { id: string };
  db.close();
  mkdirSync(join(data, "files"));
  writeFileSync(join(data, "files", id), "Сбор в 7:20 у вокзала");
  writeFileSync(join(data, "files", "47530eac-9b5d-43ec-9421-cfce2ad0cc9f"), "0123");
}

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;

beforeEach(() => {
  world = openTestService({ now: Date.parse("2026-10-20T09:46:00Z"), fill });
  anna = new TestBrowser(world.app, "quilba_browser=anna", "account-anna");
});

/** The columns of each table and index. Steps add new columns at the end, so the order is ignored. */
function schemaOf({ service }: typeof world): Record<string, string[]> {
  const rows = service.all<{ name: string; sql: string }>("select name, sql from sqlite_master where sql is not null");
  return Object.fromEntries(
    rows.map(({ name, sql }) => {
      const text = sql
        .replace(/--.*/g, "")
        .replace(/\s+/g, " ")
        .replace(/ (?=[,)])/g, "");
      const outside = /,(?![^(]*\))/;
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
  const [forum, chat] = (await anna.get("/api/inbox")).body;
  const [, notebook] = (await anna.get("/api/notebooks")).body;
  const thread = `scope=chat&target=${chat.id}`;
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
  expect((await boris.get(`/api/thread?scope=chat&target=${target}`)).body.messages).toHaveLength(7);

  const digest = "84d89877f0d4041efb6bf91a16f0248f2fd573e6af05c19f96bedb9f882f7882";
  const file = { requestId: "large-file-0000001", filename: "Поход.mp4", mime: "video/mp4", size: 10, sha256: digest };
  expect((await anna.post("/api/upload-staging", file)).body.offset).toBe(4);

  const vera = new TestBrowser(world.app, "quilba_browser=vera");
  const [{ id: challenge }] = world.service.all<{ id: string }>("select id from sign_ins") as [{ id: string }];
  expect((await vera.post("/auth/verify", { challenge, code: "74916548" })).body).toEqual({
    ok: true,
    newAccount: true,
  });
});
