/*
 * Checks the queue's transport against a test server that records calls, headers and messages, or
 * against a small fetcher of its own. Each test builds a new transport, because the confirmed
 * account and the conversations known to take replies are remembered per transport.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createTestServer, queuedMessage } from "./outbox-testing";
import { createQueuedMessageTransport } from "./queued-message-transport";

const owner = "anna";

function createTransport() {
  const server = createTestServer(owner);
  return { server, transport: createQueuedMessageTransport({ owner, fetcher: server.fetcher }) };
}

test("a file name that is cut inside an emoji can be sent", async () => {
  const { server, transport } = createTransport();
  // The emoji takes code units 300 and 301, so a plain cut at 300 would leave half a surrogate
  // pair, on which encodeURIComponent throws.
  const name = `${"я".repeat(299)}😀.png`;
  await transport.upload(new Blob(["photo"]), { uploadId: "m1", name });
  expect(decodeURIComponent(server.headers.get("x-file-name") ?? "")).toBe("я".repeat(299));
});

afterEach(() => {
  vi.useRealTimers();
});

for (const [mebibytes, seconds] of [
  [0, 120],
  [15, 983],
] as const) {
  test(`an upload of ${mebibytes} MiB may take ${seconds} s`, async () => {
    const { server, transport } = createTransport();
    // Confirms the account on real timers; the upload then reuses that answer, and only its own
    // request runs on the fake clock.
    await transport.verify();
    vi.useFakeTimers();
    // Answers 1 ms before the limit: 120 s for an empty file, 863 s more for 15 MiB.
    server.next("POST /api/upload", () => new Promise((answer) => setTimeout(answer, seconds * 1000 - 1)));
    const upload = transport.upload(new Blob([new Uint8Array(mebibytes * 1024 ** 2)]), { uploadId: "m1", name: "" });
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(await upload).toBe("file-m1");
  });
}

test("a copy that the device keeps confirms nothing", async () => {
  // The account check passes, so only the marked reply to the message can cause the failure,
  // despite its `ok: true`.
  const fetcher = async (url: string) =>
    Response.json(url === "/api/me" ? { id: owner } : { ok: true }, {
      headers: url === "/api/me" ? {} : { "x-quilba-offline": "1" },
    });
  const transport = createQueuedMessageTransport({ owner, fetcher });
  await expect(transport.send(queuedMessage())).rejects.toThrow("Для отправки нужна связь с сервером");
});

test("the account is asked once, and again after a failure", async () => {
  const { server, transport } = createTransport();
  server.next("GET /api/me", "down");
  await expect(transport.send(queuedMessage())).rejects.toThrow("Не удалось связаться с сервером");
  await transport.send(queuedMessage());
  await transport.send(queuedMessage({ id: "m2" }));
  // One failed request and one that succeeded; the third send reuses the latter.
  expect(server.calls.filter((call) => call === "GET /api/me")).toHaveLength(2);
});

test("whether a conversation takes answers is asked of the server itself, and once", async () => {
  const { server, transport } = createTransport();
  let isFresh = false;
  server.next("GET /api/thread", () => {
    isFresh = server.headers.get("x-quilba-connectivity-probe") === "1";
  });
  // Both messages share scope and target, so the second finds its conversation already checked.
  for (const id of ["m1", "m2"]) await transport.send(queuedMessage({ id, replyTo: "m0" }));
  expect(isFresh).toBe(true);
  expect(server.calls.filter((call) => call === "GET /api/thread")).toHaveLength(1);
  expect(server.messages.get("m2")).toMatchObject({ reply_to: "m0" });
});
