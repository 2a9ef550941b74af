/*
 * Checks how one network read ends: by its deadline, by the caller's abort, or with a body that is
 * still open. The fake fetchers keep the request they were given, because its signal is a
 * different one from the caller's and shows whether the sending was stopped.
 */
import { expect, test } from "vitest";
import { networkRead } from "./network-read";

const address = "http://app.localhost/api/me";
const silence = () => new Promise<Response>(() => {});

test("the deadline covers the body that the consumer reads, and ends the request", async () => {
  let sent: Request | undefined;
  const read = networkRead(new Request(address), {
    timeoutMs: 20,
    // The reply comes at once and the consumer never settles, so the 20 ms can run out nowhere but
    // in the body.
    async fetcher(request) {
      sent = request;
      return new Response("{}");
    },
    consume: silence,
  });
  await expect(read).rejects.toMatchObject({ name: "TimeoutError", message: "Нет ответа от сервера" });
  expect(sent?.signal.aborted).toBe(true);
});

test("the caller's abort ends the request; one that came before sends nothing", async () => {
  const caller = new AbortController();
  const sent: Request[] = [];
  const read = () =>
    networkRead(new Request(address, { signal: caller.signal }), {
      fetcher(request) {
        sent.push(request);
        return silence();
      },
    });
  const running = read();
  caller.abort();
  await expect(running).rejects.toMatchObject({ name: "AbortError", message: "Запрос отменён" });
  expect(sent[0]?.signal.aborted).toBe(true);
  // The signal is already aborted here, and the read checks that before it calls the fetcher; the
  // count stays at one.
  await expect(read()).rejects.toMatchObject({ name: "AbortError" });
  expect(sent).toHaveLength(1);
});

test("an unread body streams on after the answer", async () => {
  const caller = new AbortController();
  const response = await networkRead(new Request(location.href, { signal: caller.signal }), { timeoutMs: 5000 });
  // Once the response is handed over, the listener on the caller's signal is gone, so this abort
  // no longer reaches the stream.
  caller.abort();
  expect(await response.text()).toContain("<");
});
