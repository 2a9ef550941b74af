/*
 * Tests the download of an attachment and the guard of an open file without a network. A download
 * makes three requests in a fixed order, account, file, account, and the fake server hands out its
 * prepared answers in that same order. The guard gets a verify function whose promises the test
 * resolves by hand, so that checks can overlap.
 */
import { expect, test } from "vitest";
import { createAttachmentAccessGuard, loadAccountAttachment } from "./account-attachment-read";

type Answer = () => Response | Promise<Response>;
const me =
  (id: string): Answer =>
  () =>
    Response.json({ id });
/**
 * A function rather than a ready promise: a rejection that no request has picked up yet would be
 * reported as unhandled.
 */
const offline: Answer = () => Promise.reject(new TypeError("offline"));

/** A server that gives these answers, one for each request. */
const serve = (...answers: Answer[]) => ({ fetcher: async () => answers.shift()?.() ?? Response.error() });

/**
 * The body "text" has 4 bytes, one more than the limit of 3 used below. Given headers replace the
 * defaults.
 */
const file =
  (headers = {}) =>
  () =>
    new Response("text", {
      headers: { "content-type": "text/plain", "content-disposition": 'inline; filename="a.txt"', ...headers },
    });

test.each([
  ["the same account", [me("anna"), file(), me("anna")], { owner: "anna", name: "a.txt" }],
  ["another account", [me("anna"), file(), me("boris")], "Аккаунт изменился"],
  ["a lost line", [me("anna"), file(), offline], "Связь прервана"],
  ["a line that was lost before the file", [me("anna"), offline], "Связь прервана"],
  ["a server that restarts", [me("anna"), () => new Response(null, { status: 502 })], "Связь прервана"],
  ["a closed conversation", [me("anna"), () => new Response(null, { status: 403 })], "доступ к переписке закрыт"],
  [
    "a copy of the device",
    [() => Response.json({ id: "anna" }, { headers: { "x-quilba-offline": "1" } })],
    "временно недоступно",
  ],
  ["nobody", [() => Response.json({}, { status: 401 })], "Подключитесь"],
])("a file is handed over only to the account that asked: %s", async (_, answers, expected) => {
  // A string in the table is part of the expected error, an object is part of the expected result.
  const loading = loadAccountAttachment("/api/chat-file?id=1", serve(...answers));
  if (typeof expected === "string") await expect(loading).rejects.toThrow(expected);
  else expect(await loading).toMatchObject(expected);
});

test("a file above the limit comes without its bytes", async () => {
  // Once the size shows only while the body is read, once the header already announces 9999 bytes.
  // The account is still checked again afterwards, hence the third answer.
  for (const headers of [{}, { "content-length": "9999" }]) {
    const load = loadAccountAttachment("/api/files/1", { ...serve(me("anna"), file(headers), me("anna")), limit: 3 });
    expect((await load).blob).toBeNull();
  }
});

test("only the newest check of an open file speaks", async () => {
  const said: string[] = [];
  const results: (() => void)[] = [];
  const guard = createAttachmentAccessGuard({
    getOwner: () => "anna",
    getVersion: () => 1,
    verify: () => new Promise<void>((resolve) => results.push(resolve)),
    onPending: () => said.push("pending"),
    onVerified: () => said.push("verified"),
    onDenied: () => said.push("denied"),
  });
  // Each check runs up to verify before it waits, so both promises exist here and "pending" is
  // said twice. The first result arrives after a newer check began and stays silent.
  const checks = [guard.check(), guard.check()];
  for (const finish of results) finish();
  await Promise.all(checks);
  expect(said).toEqual(["pending", "pending", "verified"]);
  const dropped = guard.check();
  // Invalidated before its promise resolves, so the third check adds nothing after its own
  // "pending".
  guard.invalidate();
  results.at(-1)?.();
  await dropped;
  expect(said.at(-1)).toBe("pending");
});
