/*
 * Mounts the network check on the test page, clicks its entry and reads the sentence in the
 * dialog. The answers come from a fake fetcher or a fake device, and a bare event target stands in
 * for the window, so flags and reports stay within one test.
 */
import { afterEach, expect, test } from "vitest";
import { mountNetworkCheck, type NetworkCheckOptions } from "./network-check";

afterEach(() => document.body.replaceChildren());

function setUp(options: Partial<NetworkCheckOptions>) {
  const events = new EventTarget() as Window;
  const reports: unknown[] = [];
  events.addEventListener("quilba-local-network", (event) => reports.push((event as CustomEvent).detail));
  // The bare `events` has no `QuilbaDevice`, so the check asks the fetcher unless a test passes a
  // device.
  const entry = mountNetworkCheck({ target: document.body, events, ...options });
  entry?.click();
  const words = () => document.querySelector("dialog [role=status]")?.textContent;
  return { events, reports, entry, words };
}

const noConnection = "Не удалось связаться с сервером QUILBA через текущую сеть.";

// Status 200 alone isn't enough: the body must say `ok: true`, and the reply must not be a saved
// copy. The last reply isn't JSON, so parsing it throws and gives the sentence for no connection.
for (const [name, reply, words, isBack] of [
  ["a healthy server", () => Response.json({ ok: true }), "Соединение с сервером QUILBA работает.", true],
  ["an unwell server", () => Response.json({ ok: false }), "Сервер QUILBA вернул ошибку HTTP 200.", false],
  ["a copy", () => Response.json({ ok: true }, { headers: { "x-quilba-offline": "1" } }), noConnection, false],
  ["a page of somebody else", () => new Response("<p>"), noConnection, false],
] as const) {
  test(name, async () => {
    const check = setUp({ fetcher: async () => reply() });
    await expect.poll(check.words).toBe(words);
    expect(check.reports).toEqual(isBack ? [{ offline: false }] : []);
    // The flag is set only on success; after a failure it stays undefined rather than false.
    expect(check.events.__quilbaServerReachable).toBe(isBack || undefined);
  });
}

test("only the native shell's answer to this question counts, and silence has an end", async () => {
  const ids: string[] = [];
  const { events, words } = setUp({ device: { requestNetworkCheck: (id) => ids.push(id) }, timeoutMs: 60 });
  const answer = (requestId?: string) => {
    const detail = { requestId, result: { httpsOk: false, category: "tls" } };
    events.dispatchEvent(new CustomEvent("quilba-network-check", { detail }));
  };
  // This id belongs to no question, so the check goes on waiting until its 60 ms are over.
  answer("another");
  await expect.poll(words).toBe("Проверка не завершилась вовремя. Повторите позже.");
  document.querySelector<HTMLButtonElement>("dialog .primary")?.click();
  // `ids[0]` belongs to the run that timed out. The second id exists already, because the click
  // asks the device before it returns.
  answer(ids[1]);
  await expect.poll(words).toBe("Ошибка защищённого соединения с QUILBA (TLS).");
});

test("closing ends the check, and the next one starts afresh", async () => {
  const signals: (AbortSignal | null | undefined)[] = [];
  const { entry } = setUp({
    fetcher(_, options) {
      signals.push(options?.signal);
      // Never settles, so that only closing the dialog can end the request.
      return new Promise(() => {});
    },
  });
  // A second click while the dialog is open must neither open another nor send another request;
  // the two signals at the end count the first opening and the one after closing.
  entry?.click();
  expect(document.querySelectorAll("dialog")).toHaveLength(1);
  document.querySelector<HTMLButtonElement>("dialog [data-close]")?.click();
  await expect.poll(() => document.querySelector("dialog")).toBeNull();
  expect(signals[0]?.aborted).toBe(true);
  entry?.click();
  expect(signals).toHaveLength(2);
});
