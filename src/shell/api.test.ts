/*
 * Tests the api of the app with the real JSON request code and a fake only at the fetcher. Each
 * set-up collects the requests in `calls` and the effects on the device, the notices and the
 * account events in one `log`, so a test can check their order as well. The cases go from errors
 * and headers through copies of the device and deletions to answers that the server sends
 * shortened, because the page already has them. State such as known answers lives in one api,
 * which is why some tests call the same one several times.
 */
import { expect, test } from "vitest";
import { requestJson } from "../kit/request-json";
import { createApi } from "./api";

/**
 * `answer` is called for each request, so a test can pass a function that reads a variable and
 * change the reply on the way. With `isStored` false the device fails both to note a deletion and
 * to clear its copies.
 */
function setUp(answer: () => Response | Promise<Response>, owner: string | null = "u1", isStored = true) {
  const calls: { url: string; options: RequestInit }[] = [];
  const log: string[] = [];
  const api = createApi({
    getOwner: () => owner,
    access: {
      capture: async () => null,
      confirm: async () => void log.push("confirm"),
      reject: async () => void log.push("reject"),
    },
    offlineEpoch: async () => 1,
    rememberAction: async ({ epoch, action, message }) => {
      log.push(`${action} ${message} at ${epoch}`);
      return isStored;
    },
    clearCopies: async ({ message }) => {
      log.push(`clear ${message}`);
      // The entry is logged before the failure, so the log shows that the clearing was tried.
      if (!isStored) throw new Error("disk full");
    },
    notice: (text) => log.push(text),
    watchGroup: (_, target) => log.push(`watch ${target}`),
    onInbox: (_, rows) => log.push(`inbox ${rows.length}`),
    onSignedOut: () => log.push("signed out"),
    onOtherAccount: () => log.push("other account"),
    request: (url, options) =>
      requestJson(url, options, {
        // a busy machine may need longer for a reply that does come
        timeoutMs: answer === silence ? 50 : undefined,
        fetcher: async (address, sent = {}) => {
          calls.push({ url: address, options: sent });
          return answer();
        },
      }),
  });
  return { api, calls, log };
}

const json = (body: unknown, status = 200, headers = {}) => Response.json(body, { status, headers });
/**
 * It never settles, so only the timeout can end the request. The set-up recognises this very
 * function and shortens the wait to 50 ms; another function that hangs would keep the usual limit.
 */
const silence = () => new Promise<Response>(() => {});
const uncertain = "Нет подтверждения от сервера. Проверьте результат перед повторной отправкой.";
const unreachable = "Не удалось связаться с сервером. Проверьте интернет и повторите.";

// A body makes the call a write. When no usable reply comes, a read may simply be repeated, but a
// write may already have taken effect, so its message asks to check the result first.
for (const [name, answer, body, expected] of [
  ["a refusal", () => json({ error: "Нельзя" }, 403), undefined, { message: "Нельзя", status: 403 }],
  ["a refusal without words", () => json({}, 500), undefined, { message: "Не удалось загрузить данные", status: 500 }],
  ["an HTML page on a read", () => new Response("<p>"), undefined, { message: unreachable }],
  ["an empty reply on a read", () => new Response(null, { status: 204 }), undefined, { message: unreachable }],
  ["an empty reply on a write", () => new Response(null, { status: 204 }), {}, { message: uncertain }],
  ["silence on a read", silence, undefined, { message: unreachable }],
  ["silence on a write", silence, {}, { message: uncertain }],
] as const) {
  test(name, async () => {
    const { api } = setUp(answer);
    await expect(api("inbox", body)).rejects.toMatchObject(expected);
  });
}

test("null is a write, and only a signed-in account is named", async () => {
  const signedIn = setUp(() => json({}));
  // Only an undefined body means a read; null is sent as the JSON text "null".
  await signedIn.api("x", null);
  expect(signedIn.calls[0]?.options).toMatchObject({
    method: "POST",
    body: "null",
    headers: { "x-quilba-account": "u1" },
  });
  const signedOut = setUp(() => json({}), null);
  await signedOut.api("me");
  expect(signedOut.calls[0]?.options.headers).toEqual({});
});

test("who needs the newest state waits for the server, but not again and again for a silent one", async () => {
  let headers: HeadersInit = {};
  const { api, calls } = setUp(() => json([], 200, headers));
  const waits = async () => {
    // The probe header marks a request that waits for the server.
    await api("posts", undefined, "u1", { serverFirst: true });
    return new Headers(calls.at(-1)?.options.headers).has("x-quilba-connectivity-probe");
  };
  expect([await waits(), await waits()]).toEqual([true, true]);
  headers = { "x-quilba-offline": "1" };
  // The first request still probes, as the replies before it came from the server. Its own reply
  // is marked as offline, so the second one no longer waits.
  expect([await waits(), await waits()]).toEqual([true, false]);
  // the line is back: the screens ask for what has happened meanwhile
  window.dispatchEvent(new Event("quilba-online"));
  // The event allows one more probe. The reply is offline again, and that ends it as before.
  expect([await waits(), await waits()]).toEqual([true, false]);
  headers = {};
  // An ordinary request is enough to lift the pause, if its reply has no offline mark.
  await api("calls/missed");
  expect(await waits()).toBe(true);
});

test("a page of a group confirms its access; a copy from the device confirms nothing", async () => {
  const fresh = setUp(() => json({ messages: [] }));
  const page = await fresh.api("thread?window=1&q=&target=g1&scope=group");
  expect(fresh.log).toEqual(["confirm", "watch g1"]);
  // The path has its parameters in a fixed order and drops the empty `q`, so the same page has the
  // same path however it was asked for.
  expect(page).toHaveProperty("localHistoryPath", "/api/thread?scope=group&target=g1&window=1");
  // The path can be read from the page but does not appear in its JSON.
  expect(JSON.stringify(page)).toBe('{"messages":[]}');

  const copy = setUp(() => json({ messages: [] }, 200, { "x-quilba-offline": "1" }));
  const saved = await copy.api("thread?scope=group&target=g1");
  expect(saved).toEqual({ messages: [], offlineCache: true });
  // on a slow line every page is a copy, and the queue looks into it for what has arrived
  expect(saved).toHaveProperty("localHistoryPath", "/api/thread?scope=group&target=g1");
  // The group is watched even from a copy, but without "confirm": a saved page doesn't prove that
  // the access still holds.
  expect(copy.log).toEqual(["watch g1"]);
  await copy.api("inbox");
  expect(copy.log).toHaveLength(1);

  const denied = setUp(() => json({ error: "Нет доступа" }, 403));
  await expect(denied.api("thread?scope=group&target=g1")).rejects.toThrow("Нет доступа");
  await expect(denied.api("thread?scope=chat&target=c1")).rejects.toThrow("Нет доступа");
  // Two requests were refused, but only the one for a group rejects an access.
  expect(denied.log).toEqual(["reject"]);
});

test("a deletion is noted on the device once the server has done it", async () => {
  const action = { scope: "chat", target: "c1", message: "m1", action: "delete" };
  const done = setUp(() => json({ ok: true }));
  await done.api("message-action", action);
  // The mark is stored before the copies are cleared, with the epoch that `offlineEpoch` gives.
  // After a refusal by the server neither step runs.
  expect(done.log).toEqual(["delete m1 at 1", "clear m1"]);
  await done.api("message-action", { ...action, action: "hide" });
  expect(done.log.slice(2)).toEqual(["hide m1 at 1", "clear m1"]);

  const refused = setUp(() => json({ error: "Нельзя" }, 403));
  await expect(refused.api("message-action", action)).rejects.toThrow("Нельзя");
  expect(refused.log).toEqual([]);

  const full = setUp(() => json({ ok: true }), "u1", false);
  // The server has already deleted the message, so the call succeeds although both steps on the
  // device fail. Each failure gives a notice of its own, and the missing mark does not stop the
  // clearing.
  expect(await full.api("message-action", action)).toEqual({ ok: true });
  expect(full.log).toEqual([
    "delete m1 at 1",
    "На сервере действие выполнено, но отметка удаления на устройстве пока не сохранена.",
    "clear m1",
    "Сообщение удалено. Локальная очистка будет повторена при обновлении переписки.",
  ]);
});

test("what has not changed comes as the same object, and counts as an answer of the server", async () => {
  const stamp = { "x-quilba-group": "g1" };
  let answer = () => json({ messages: [] }, 200, { etag: '"a"', ...stamp });
  const { api, calls, log } = setUp(() => answer());
  const read = () => api("thread?scope=group&target=g1");
  const first = await read();
  answer = () => new Response(null, { status: 304, headers: stamp });
  expect(await read()).toBe(first);
  expect(calls[1]?.options.headers).toHaveProperty("if-none-match", '"a"');
  // The second pair comes from the 304, which confirms the access just like a full page.
  expect(log).toEqual(["confirm", "watch g1", "confirm", "watch g1"]);
  // another account has answers of its own
  answer = () => json({ messages: [] }, 200, { etag: '"a"' });
  // Known answers are kept by account: u2 asks for the same path without the tag of u1 and gets an
  // object of its own.
  expect(await api("thread?scope=group&target=g1", undefined, "u2")).not.toBe(first);
  expect(calls[2]?.options.headers).not.toHaveProperty("if-none-match");
  // a slow line brings the copy of the device, which is the same answer
  answer = () => json({ messages: [] }, 200, { etag: '"a"', "x-quilba-offline": "1" });
  expect(await read()).toHaveProperty("messages", (first as { messages: unknown }).messages);
  answer = () => json({ messages: ["новое"] }, 200, { etag: '"b"' });
  expect(await read()).toEqual({ messages: ["новое"] });
});

test("of a list only the new rows come, and all others are the same objects as before", async () => {
  const rows = [{ id: "1" }, { id: "2" }, { id: "3" }];
  let answer = () => json(rows, 200, { etag: '"a"' });
  const { api, calls } = setUp(() => answer());
  const first = (await api("inbox")) as typeof rows;
  // The reply mixes new rows with pairs that point into the previous list. Here [0, 1] brings back
  // the row at index 0 and [2, 1] the one at index 2, so row 2 moves to the front and its old
  // version is gone.
  answer = () => json({ rows: [{ id: "2", unread: 1 }, [0, 1], [2, 1]] }, 226, { etag: '"b"' });
  const next = (await api("inbox")) as typeof rows;
  expect(calls[1]?.options.headers).toMatchObject({ "if-none-match": '"a"', "a-im": "rows" });
  expect(next).toEqual([{ id: "2", unread: 1 }, { id: "1" }, { id: "3" }]);
  // Identity matters here, not only equal content: an unchanged row is the same object, so it can
  // be recognised without comparing fields.
  expect(next[1]).toBe(first[0]);
  answer = () => new Response(null, { status: 304 });
  // The merged list has become the known answer, so a 304 after it returns that list and not the
  // first one.
  expect(await api("inbox")).toBe(next);
});

test("a read that is refused because somebody else is signed in tells the page; a write may clash for other reasons", async () => {
  const { api, log } = setUp(() => json({ error: "Аккаунт изменился." }, 409));
  await expect(api("public-identity", {})).rejects.toMatchObject({ status: 409 });
  // The body makes this a write, so its 409 reaches the caller alone. The read below gets the same
  // reply and also reports the other account.
  expect(log).toEqual([]);
  await expect(api("inbox")).rejects.toMatchObject({ status: 409 });
  expect(log).toEqual(["other account"]);
});
