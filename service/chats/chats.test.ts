/*
 * Exercises the chat routes through browsers of three people, against a test service that is
 * opened anew before each test. Anna opens a chat with Boris, its id goes into the shared
 * `target`, and Vera is the one who has no access to it. The helpers read `target` when they are
 * called, so they work only once the setup has run. Most checks go through the routes and look at
 * what each side gets back. The test of expiry also moves the service's clock, starts the hourly
 * work itself and looks into the table.
 */
import { randomUUID } from "node:crypto";
import { beforeEach, expect, test } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let stranger: TestBrowser;
let target: string;

beforeEach(async () => {
  world = openTestService();
  [anna, boris, stranger] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
  // Opening the chat makes Anna a member, but not Boris. He becomes one with the first message, or
  // when he opens the chat himself.
  target = (await anna.post("/api/chats", { peer: boris.account })).body.id;
});

/**
 * Checks for the plain success answer, so a test that expects a refusal or a cancelled message has
 * to post by itself. `more` is spread last and can therefore replace any of the fields before it.
 */
async function say(who: TestBrowser, body: string, more: Record<string, unknown> = {}): Promise<string> {
  const id = randomUUID();
  const sent = await who.post("/api/thread", { scope: "chat", target, id, body, media: null, ...more });
  expect(sent.body).toEqual({ ok: true });
  return id;
}

/**
 * `query` is appended to a query string that has begun already, so it must start with "&".
 */
const thread = (who: TestBrowser, query = "") => who.get(`/api/thread?scope=chat&target=${target}${query}`);
const row = async (who: TestBrowser) => (await who.get("/api/inbox")).body[0];
/**
 * Returns the answer unchecked. Where the outcome matters, the test has to look at the status or
 * at the thread afterwards.
 */
const act = (who: TestBrowser, message: string, action: string, more: Record<string, unknown> = {}) =>
  who.post("/api/message-action", { scope: "chat", target, message, action, ...more });

test("a chat is one for both, and reaches the peer with its first message", async () => {
  expect((await boris.get("/api/inbox")).body).toEqual([]);
  await say(anna, "  Привет!\n Как дела? ");
  // The pair is stored in sorted order, so opening the chat from the other side finds the same
  // row.
  expect((await boris.post("/api/chats", { peer: anna.account })).body.id).toBe(target);
  // The preview runs all white space together, while the message itself, checked below, loses only
  // the spaces at its ends and keeps its line break.
  expect(await row(boris)).toMatchObject({ name: "Анна", peer: anna.account, preview: "Привет! Как дела?", unread: 1 });
  expect(await row(anna)).toMatchObject({ name: "Борис", unread: 0 });
  expect((await thread(boris)).body.messages[0]).toMatchObject({
    body: "Привет!\n Как дела?",
    name: "Анна",
    favorite: 0,
  });
});

test("a repeated message is one message; its id carries no second text, and no foreign one", async () => {
  const form = { scope: "chat", target, id: "m1", body: "Привет", media: null };
  // A device that missed the answer sends the same form again. Both tries must look like success,
  // and the last check finds a single text.
  for (let tries = 0; tries < 2; tries++) {
    expect((await anna.post("/api/thread", { ...form, draftRevision: "r" })).body).toEqual({ ok: true });
  }
  expect((await anna.post("/api/thread", { ...form, body: "Другое" })).status).toBe(403);
  const own = (await stranger.post("/api/chats", { peer: anna.account })).body.id;
  // her own message hasn't arrived, so her device gives it another id
  const taken = await stranger.post("/api/thread", { ...form, target: own });
  // The code is there only if the id belongs to another sender. With her own id she would get a
  // plain 403, as Anna does above.
  expect([taken.status, taken.body.code]).toEqual([403, "id-taken"]);
  expect((await thread(anna)).body.messages.map((one: { body: string }) => one.body)).toEqual(["Привет"]);
});

// Each case replaces one or two fields of a message that would otherwise be accepted, so the
// refusal can only come from those.
test.each([
  ["no text", { body: "  " }],
  ["a text that is too long", { body: "я".repeat(4001) }],
  ["an unknown file", { body: "", media: "nothing" }],
  ["an unknown chat", { target: "nowhere" }],
])("a message with %s is refused for its conversation alone", async (_, more) => {
  const sent = await anna.post("/api/thread", {
    scope: "chat",
    target,
    id: "m1",
    body: "Привет",
    media: null,
    ...more,
  });
  // What matters is that 415 is not among these: the next test expects it for a refusal that
  // leaves the chat usable.
  expect([403, 404, 410]).toContain(sent.status);
});

test("a voice message that isn't wanted is refused for itself, the chat stays open", async () => {
  // This message makes Boris a member of the chat, without which he couldn't write there at all.
  await say(anna, "Привет");
  await anna.post("/api/communication-preferences", { peer: boris.account, calls: true, voice: false });
  // A file counts as a voice message by the start of its name. The name is encoded because a
  // header can't carry Cyrillic letters.
  const headers = { "content-type": "audio/webm", "x-file-name": encodeURIComponent("Голосовое сообщение.webm") };
  const file = await boris.fetch("/api/upload", { method: "POST", body: "привет", headers });
  const { id: media } = await file.json();
  const voice = { scope: "chat", target, id: "m1", body: "", media };
  const refused = await boris.post("/api/thread", voice);
  expect([refused.status, refused.body.error]).toEqual([415, "Собеседник не принимает голосовые сообщения."]);
  // `say` checks for success, which proves that only the kind of message was refused.
  await say(boris, "Тогда словами");
});

test("an id that was cancelled never arrives; one that arrived is deleted", async () => {
  const form = { scope: "chat", target, id: "early", body: "Привет", media: null };
  const cancel = (who: TestBrowser, id: string) => who.post("/api/message-cancel", { scope: "chat", target, id });
  // The cancellation comes before the message. It is remembered, so the post that follows is
  // answered with success and yet leaves nothing in the thread.
  expect((await cancel(anna, "early")).body).toEqual({ ok: true, cancelled: true });
  expect((await anna.post("/api/thread", form)).body).toEqual({ ok: true, cancelled: true });
  // No message "gone" exists. The link is kept as it was sent, and the last check finds it even
  // after the deletion.
  const id = await say(anna, "Ошибка", { replyTo: "gone" });
  // a message of somebody else isn't cancelled
  expect((await cancel(boris, id)).body).toEqual({ ok: true, cancelled: true });
  expect((await thread(boris)).body.messages).toMatchObject([{ body: "Ошибка" }]);
  // The second call meets a message that is already deleted and must change nothing more.
  for (let tries = 0; tries < 2; tries++) await cancel(anna, id);
  expect((await thread(boris)).body.messages).toMatchObject([{ id, body: "", deleted: 1, reply_to: "gone" }]);
});

test("a stranger sees and changes nothing", async () => {
  const id = await say(anna, "Секрет");
  const where = { scope: "chat", target };
  expect((await thread(stranger)).status).toBe(403);
  expect((await stranger.post("/api/thread", { ...where, id: "x", body: "Тут", media: null })).status).toBe(403);
  expect((await act(stranger, id, "favorite", { active: true })).status).toBe(403);
  expect((await stranger.post("/api/chat-options", { ...where, action: "ttl", value: 86_400_000 })).status).toBe(403);
  // A well-formed receipt for a message that exists, so that the refusal can only be due to the
  // person.
  const ack = { ...where, action: "ack", messages: [id], state: "read" };
  expect((await stranger.post("/api/demo-receipts", ack)).status).toBe(403);
  // a message can't be reached through another chat either
  const own = (await stranger.post("/api/chats", { peer: boris.account })).body.id;
  // She is a member of `own`, so the chat opens, but the message isn't in it. The answer is 404,
  // as for an id that doesn't exist.
  expect(
    (await stranger.post("/api/message-action", { ...where, target: own, message: id, action: "important" })).status,
  ).toBe(404);
  await stranger.post("/api/thread", { ...where, target: own, id: "quote", body: "Смотри", media: null, replyTo: id });
  const [quote] = (await stranger.get(`/api/thread?scope=chat&target=${own}`)).body.messages;
  // The quote gives back the id that she sent herself and leaves the rest blank, so quoting a
  // foreign id reveals neither its text nor its author.
  expect(quote.reply).toEqual({ id, available: false, name: "", body: "", media: null, expires: null });
});

test("a block closes the chat for both", async () => {
  await say(anna, "Привет");
  await boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true });
  // Only Boris has set the block, yet Anna loses the chat as well, because opening a chat looks at
  // the pair.
  for (const who of [anna, boris]) {
    expect((await who.get("/api/inbox")).body).toEqual([]);
    expect((await thread(who)).status).toBe(403);
  }
  // Lifting the block brings the message back: blocking only closes the way to the history and
  // deletes none of it.
  await boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: false });
  expect((await thread(anna)).body.messages).toHaveLength(1);
});

test("windows meet without a gap and end where the history ends", async () => {
  const ids: string[] = [];
  // Enough messages for several windows. Their times differ even if the clock stands still,
  // because each gets at least one millisecond more than the last.
  for (let number = 0; number < 130; number++) ids.push(await say(anna, `№ ${number}`));
  const page = async (query: string) => (await thread(boris, `&window=1${query}`)).body;
  const newest = await page("");
  expect(newest.window).toMatchObject({ afterCursor: null, atNewest: true, atOldest: false });
  // A cursor is the JSON of the time and id of the message at the edge of the window, here the
  // oldest one.
  expect(JSON.parse(newest.window.beforeCursor)).toEqual([newest.messages[0].created, newest.messages[0].id]);

  const found = newest.messages.map((one: { id: string }) => one.id);
  let { window } = newest;
  // Goes back window by window until there is no older cursor. `window` must still be the newer
  // one when `previousCreated` is compared: it names the time of the last message on the older
  // page.
  while (window.beforeCursor) {
    const older = await page(`&before=${encodeURIComponent(window.beforeCursor)}`);
    found.unshift(...older.messages.map((one: { id: string }) => one.id));
    expect(window.previousCreated).toBe(older.messages.at(-1).created);
    window = older.window;
  }
  // Comparing the whole list in order shows gaps, repeated messages and swapped pages alike.
  expect(found).toEqual(ids);
  expect(window.atOldest).toBe(true);

  const around = await page(`&around=${ids[40]}`);
  expect(around.messages.length).toBeLessThanOrEqual(101);
  const next = await page(`&after=${encodeURIComponent(around.window.afterCursor)}`);
  // The message after the window's last one must be its direct successor in the order of sending.
  expect(next.messages[0].id).toBe(ids[ids.indexOf(around.messages.at(-1).id) + 1]);
  // A place that isn't in the chat is 404, while a cursor that can't be read is 400.
  expect((await thread(boris, "&window=1&around=unknown")).status).toBe(404);
  expect((await thread(boris, "&window=1&before=nonsense")).status).toBe(400);

  // reads all pages of the history
  const plain: string[] = [];
  // An empty cursor asks for the newest page, so the loop can't test for truthiness and ends only
  // at null.
  let cursor: string | null = "";
  while (cursor !== null) {
    const { messages, nextCursor }: { messages: { id: string }[]; nextCursor: string | null } = (
      await thread(boris, `&before=${encodeURIComponent(cursor)}`)
    ).body;
    plain.unshift(...messages.map((one) => one.id));
    cursor = nextCursor;
  }
  expect(plain).toEqual(ids);
});

test("a place stays known when its message is hidden, expired or deleted", async () => {
  await anna.post("/api/chat-options", { scope: "chat", target, action: "ttl", value: 86_400_000 });
  const expired = await say(anna, "Ненадолго");
  // A message gets its time of expiry when it is written. Switching the timer off therefore
  // affects only the messages after this line, and the first still expires.
  await anna.post("/api/chat-options", { scope: "chat", target, action: "ttl", value: 0 });
  const [hidden, deleted, last] = [await say(anna, "Скрыто"), await say(anna, "Удалено"), await say(anna, "Осталось")];
  await act(boris, hidden, "hide");
  await act(anna, deleted, "delete");
  // One millisecond more than the day that was set, so the first message is past its end.
  world.clock.now += 86_400_001;
  runHourly(world.service);
  // The hourly work empties the text but leaves the row, which is why the id can still be found
  // below.
  expect(world.service.one("select body from messages where id = ?", expired)).toEqual({ body: "" });
  for (const id of [expired, hidden, deleted]) {
    const { status, body } = await thread(boris, `&window=1&around=${id}`);
    expect(status).toBe(200);
    // For Boris the expired and the hidden message are gone, while the deleted one keeps its row.
    // All three ids still lead to the same place.
    expect(body.messages.map((one: { id: string }) => one.id)).toEqual([deleted, last]);
  }
  // Anna sees one message more than Boris, because hiding is a mark of one reader.
  expect((await thread(anna)).body.messages).toHaveLength(3);
});

test("a setting is one's own, but for the lifetime of messages; the sixth pinned chat is refused", async () => {
  await say(anna, "Привет");
  const set = (action: string, value: unknown, chat = target) =>
    anna.post("/api/chat-options", { scope: "chat", target: chat, action, value });
  const own = { archived: true, favorite: true, mute_until: -1, theme: "night" };
  for (const [action, value] of Object.entries({ ...own, ttl: 604_800_000 })) await set(action, value);
  // `Number` turns each of these into 0, which is a valid lifetime. They must be refused rather
  // than switch the timer off.
  for (const nothing of [null, "", []]) expect((await set("ttl", nothing)).status).toBe(400);
  expect(await row(anna)).toMatchObject({ ...own, archived: 1, favorite: 1, ttl: 604_800_000 });
  // The lifetime is stored with the chat and so reaches Boris. The rest is stored with the member,
  // and his values are still the defaults.
  expect(await row(boris)).toMatchObject({ archived: 0, favorite: 0, mute_until: 0, theme: "mint", ttl: 604_800_000 });

  for (let count = 1; count <= 5; count++) {
    const { account } = world.person(`Сосед ${count}`);
    const chat = (await anna.post("/api/chats", { peer: account })).body.id;
    // pinning twice is allowed
    for (let tries = 0; tries < 2; tries++) expect((await set("pinned", true, chat)).status).toBe(200);
  }
  // Five other chats are pinned now, so this one would be the sixth.
  expect(await set("pinned", true)).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining("до 5 чатов") },
  });
  // The limit is looked at only when a chat is being pinned, so unpinning works even with five
  // others pinned.
  expect((await set("pinned", false)).status).toBe(200);
});

test("search finds words in any order and leaves deleted messages out", async () => {
  const [first, second] = [await say(anna, "Пирог Артёма, 100%"), await say(anna, "пирог")];
  const third = await say(anna, "Пирог");
  await act(anna, third, "delete");
  const found = async (q: string) =>
    (await thread(boris, `&q=${encodeURIComponent(q)}`)).body.messages.map((one: { id: string }) => one.id);
  // Case makes no difference, as the second message is written in small letters. The third would
  // match too, but is deleted.
  expect(await found("Пирог")).toEqual([first, second]);
  // The words come in the other order, and "е" finds "ё". Every word must occur, so the second
  // message is not among the results.
  expect(await found("артема пирог")).toEqual([first]);
  // The sign is searched for as a character. As a wildcard it would have found both messages.
  expect(await found("%")).toEqual([first]);
  expect(await found("' or 1=1 --")).toEqual([]);
});

test("receipts rise and never fall; reading takes unread down to what is newer", async () => {
  const first = await say(anna, "Раз");
  await say(anna, "Два");
  const ack = (state: string) =>
    boris.post("/api/demo-receipts", { action: "ack", scope: "chat", target, messages: [first], state });
  const receipts = async () => (await thread(anna)).body.messages.map((one: { receipt: string }) => one.receipt);
  expect(await receipts()).toEqual(["sent", "sent"]);
  await ack("delivered");
  // Delivery alone doesn't count as reading, so both messages are still unread.
  expect((await row(boris)).unread).toBe(2);
  const [{ created }] = (await thread(boris)).body.messages;
  expect((await ack("read")).body).toEqual({ ok: true, readAt: created });
  // A "delivered" that comes after "read" must not lower the receipt, which is checked below.
  await ack("delivered");
  // One entry that isn't a string makes the whole request invalid.
  const odd = { action: "ack", scope: "chat", target, messages: [first, 1], state: "read" };
  expect((await boris.post("/api/demo-receipts", odd)).status).toBe(400);
  expect(await receipts()).toEqual(["read", "sent"]);
  // A receipt is shown to the sender of the message, not to its reader.
  expect((await thread(boris)).body.messages[0].receipt).toBeUndefined();

  expect((await row(boris)).unread).toBe(1);
  const read = { scope: "chat", target, action: "read_at", value: created };
  expect((await boris.post("/api/chat-options", read)).body).toEqual({ ok: true, readAt: created });
  // A value far in the future is cut to the time of the newest message, which leaves nothing
  // unread for now.
  await boris.post("/api/chat-options", { ...read, value: world.clock.now + 1e9 });
  expect(await row(boris)).toMatchObject({ unread: 0 });
  // a read time from a clock that is ahead doesn't mark later messages as read
  await say(anna, "Три");
  expect((await row(boris)).unread).toBe(1);
});

test("a sent draft goes, and its late copy is not kept; a newer one stays", async () => {
  const draft = (value: string, revision: string) =>
    anna.post("/api/chat-options", { scope: "chat", target, action: "draft", value, revision });
  await draft("Прив", "r1");
  expect((await row(anna)).draft).toBe("Прив");
  await say(anna, "Привет", { draftRevision: "r1" });
  expect((await row(anna)).draft).toBe("");
  // The message has ended revision r1, so a copy of it that arrives later is reported as late and
  // the draft stays empty.
  expect((await draft("Привет", "r1")).body).toEqual({ ok: true, isLate: true });
  expect((await row(anna)).draft).toBe("");
  await draft("Ещё", "r2");
  // Neither the revision nor the text belongs to the draft that is kept, so this message must
  // leave it alone.
  await say(anna, "Раньше", { draftRevision: "r0" });
  expect((await row(anna)).draft).toBe("Ещё");
  // The revision is unknown here, but the text equals the draft, and that alone is enough to
  // remove it.
  await say(anna, "Ещё", { draftRevision: "another device" });
  expect((await row(anna)).draft).toBe("");
});

test("what was written on two devices is one draft, until both have changed it", async () => {
  const draft = async (value: string, revision: string) =>
    (await anna.post("/api/chat-options", { scope: "chat", target, action: "draft", value, revision })).body;
  const late = { ok: true, isLate: true };
  const now = async () => {
    const { draft: text, draft_revision } = await row(anna);
    return [text, draft_revision];
  };
  await draft("Куплю хлеб", "phone_3");
  // the answer was lost
  expect(await draft("Куплю хлеб", "phone_3")).toEqual({ ok: true, isLate: false });
  // The revision names phone_3 after its own part: this text goes on from the phone's and may
  // replace it.
  await draft("Куплю хлеб и сыр", "desk_1_phone_3");
  // phone_2 is older than the phone_3 that the kept draft already contains.
  expect(await draft("Куплю", "phone_2")).toEqual(late);
  // the device has changed it once more before it was sent
  await say(anna, "Куплю сыр", { draftRevision: "desk_4_phone_3" });
  // The ended revision covers what that device wrote before, so desk_2 on the next line is late,
  // though it never arrived in its turn.
  expect(await now()).toEqual(["", "desk_4-999_phone_3"]);
  expect(await draft("Куплю с", "desk_2_phone_3")).toEqual(late);
  // the next text doesn't make anybody forget the one before
  await draft("Выхожу", "tablet_1");
  expect(await now()).toEqual(["Выхожу", "tablet_1_desk_4-999_phone_3"]);
  await say(anna, "Где ты?", { draftRevision: "phone_5" });
  // phone_5 isn't part of the tablet's draft, so the draft stays. The revision is remembered all
  // the same, which makes phone_4 late below.
  expect(await now()).toEqual(["Выхожу", "tablet_1_desk_4-999_phone_3"]);
  expect(await draft("Где", "phone_4")).toEqual(late);
  await draft("Передумала", "phone_7_tablet_1");
  // Cancelling a message ends its draft too, even if the message never arrived.
  const takenBack = { scope: "chat", target, id: "never", draftRevision: "phone_8_tablet_1" };
  expect((await anna.post("/api/message-cancel", takenBack)).status).toBe(200);
  expect((await now())[0]).toBe("");
  await draft("Выхожу", "tablet_2");
  // a page of the last release names no other device: theirs may be another text
  await draft("Буду в семь", "an-id-of-its-own");
  // tablet_2 is not joined to the new revision, because its text was still there and this one
  // doesn't name it. A revision without a number gets 0.
  expect(await now()).toEqual(["Буду в семь", "an-id-of-its-own_0"]);
});

test("one reaction per person; favourites are private; only the sender edits", async () => {
  const id = await say(anna, "Едем?");
  const message = async (who: TestBrowser) => (await thread(who)).body.messages[0];
  await act(boris, id, "reaction", { emoji: "👍", active: true });
  await act(boris, id, "reaction", { emoji: "🔥", active: true });
  await act(anna, id, "reaction", { emoji: "🔥", active: true });
  // Boris's second emoji has replaced his first, so the two people add up to one entry with a
  // count of 2.
  expect((await message(boris)).reactions).toEqual([{ emoji: "🔥", count: 2, mine: true }]);
  expect((await act(boris, id, "reaction", { emoji: "<b>", active: true })).status).toBe(400);
  await act(boris, id, "favorite", { active: true });
  expect([(await message(boris)).favorite, (await message(anna)).favorite]).toEqual([1, 0]);
  expect((await act(boris, id, "edit", { body: "Нет", reason: "Нет" })).status).toBe(403);
  expect((await act(boris, id, "delete")).status).toBe(403);
  await act(anna, id, "edit", { body: " Едем! ", reason: " Едем! " });
  expect(await message(boris)).toMatchObject({ body: "Едем!", edited: 1 });
});

test("a forward is one copy, and private copies outlive the original", async () => {
  const id = await say(anna, "Адрес: Лесная, 12");
  const other = (await boris.post("/api/chats", { peer: stranger.account })).body.id;
  const forward = { destination: other, destinationScope: "chat", requestId: "f1" };
  // Both tries carry the same request id, so the second is answered like the first and makes no
  // second copy.
  for (let tries = 0; tries < 2; tries++) expect((await act(boris, id, "forward", forward)).body.ok).toBe(true);
  expect((await act(boris, id, "forward", { ...forward, requestId: "f2", destination: "nowhere" })).status).toBe(403);
  for (let tries = 0; tries < 2; tries++) await act(boris, id, "important", { requestId: "i1" });
  await act(anna, id, "delete");
  // the first answer was lost, and the original was deleted meanwhile
  expect((await act(boris, id, "forward", forward)).body.ok).toBe(true);
  // With a new request id this is a new forward, and there is nothing left to copy.
  expect((await act(boris, id, "forward", { ...forward, requestId: "f3" })).status).toBe(404);
  const copies = (await stranger.get(`/api/thread?scope=chat&target=${other}`)).body.messages;
  // The copy is sent by Boris, who forwarded it, and kept its text when Anna deleted hers.
  expect(copies).toMatchObject([{ body: "Адрес: Лесная, 12", forwarded: 1, sender: boris.account }]);
  const [notebook] = (await boris.get("/api/notebooks")).body;
  expect(notebook.id).toMatch(/^important-/);
  expect((await boris.get(`/api/notes?notebook=${notebook.id}`)).body).toMatchObject([{ body: "Адрес: Лесная, 12" }]);
  // Knowing the id of the notebook isn't enough: Anna gets an empty list.
  expect((await anna.get(`/api/notes?notebook=${notebook.id}`)).body).toEqual([]);
});
