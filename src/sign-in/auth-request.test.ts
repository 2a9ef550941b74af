/*
 * Checks the request function of the sign-in against a fake server that records what is sent and
 * answers as each test wishes. The tests cover which actions may leave, how failures become
 * messages, how a new code gets its timing, and what happens to the push right on leaving an
 * account. Clock and timeout are passed in where a result depends on them, so no test waits long.
 */
import { afterEach, expect, test } from "vitest";
import { authRequest } from "./auth-request";

type Answer = () => Response | Promise<Response>;

function serverThat(answer: Answer) {
  const sent: { url: string; options: RequestInit }[] = [];
  const fetcher = async (url: string, options: RequestInit = {}) => {
    sent.push({ url, options });
    return answer();
  };
  return { sent, fetcher };
}

// The device object is a global of the window, so without this it would leak into the next test.
afterEach(() => {
  delete window.QuilbaDevice;
});

test("only known actions leave, each in its own way", async () => {
  const { sent, fetcher } = serverThat(() => Response.json({}));
  // Without data an action counts as a read, with data as a write: "verify" can't be read,
  // "config" can't be written, and the last two are in neither list.
  for (const [action, data] of [["verify"], ["config", {}], ["me"], ["../api/me", {}]] as const)
    await expect(authRequest(action, data, { fetcher })).rejects.toThrow("Неизвестное действие входа");
  expect(sent).toEqual([]);

  await authRequest("pin", undefined, { fetcher });
  await authRequest("pin", null, { fetcher });
  expect(sent.map(({ url, options }) => [url, options.method, options.body, options.cache])).toEqual([
    ["/auth/pin", undefined, undefined, "no-store"],
    ["/auth/pin", "POST", "null", undefined],
  ]);
});

const refusal = "Повторный код можно запросить через 60 секунд";
const unconfirmed = "Нет подтверждения от сервера. Проверьте результат перед повторной отправкой.";

// Only the listed properties are compared, so a case can leave out the status.
for (const [name, answer, expected] of [
  [
    "a pause keeps what the server said",
    () => Response.json({ error: refusal, retryAfterMs: 60_000 }, { status: 429 }),
    { message: refusal, status: 429, retryAfterMs: 60_000, retryAfter: null },
  ],
  [
    "a refusal without words",
    () => Response.json({}, { status: 400 }),
    { message: "Не удалось выполнить действие входа", status: 400 },
  ],
  [
    "a page instead of JSON",
    () => new Response("<p>", { status: 429 }),
    { message: "Сервер временно недоступен. Попробуйте позже." },
  ],
  ["a broken connection", () => Promise.reject(new TypeError("Failed to fetch")), { message: unconfirmed }],
  ["silence", () => new Promise<Response>(() => {}), { message: unconfirmed }],
] satisfies [string, Answer, object][]) {
  test(name, async () => {
    const { fetcher } = serverThat(answer);
    // The silent server never answers, so this short limit is what ends that case.
    await expect(authRequest("request", {}, { fetcher, timeoutMs: 50 })).rejects.toMatchObject(expected);
  });
}

test("a code is stamped with its way here, nothing else is", async () => {
  // The first request takes both times: 2500.2 − 1000 is 1500.2, rounded up to 1501. The last one
  // gets NaN, which fails the range check.
  const times = [1000, 2500.2];
  const monotonicNow = () => times.shift() ?? Number.NaN;
  const reply = { challenge: "c", issuedAt: 5 };
  const { fetcher } = serverThat(() => Response.json(reply));
  expect(await authRequest("request", {}, { fetcher, monotonicNow })).toEqual({
    ...reply,
    requestElapsedMs: 1501,
    receivedAtMonotonic: 2500.2,
  });
  expect(await authRequest("verify", {}, { fetcher })).toEqual(reply);
  await expect(authRequest("request", {}, { fetcher, monotonicNow })).rejects.toThrow(
    "Не удалось проверить время запроса.",
  );
});

test("leaving the account drops the shell's push right, whatever becomes of the request", async () => {
  const { fetcher } = serverThat(() => Promise.reject(new TypeError("offline")));
  let dropped = 0;
  window.QuilbaDevice = {
    revokePushRefresh() {
      dropped += 1;
      throw new Error("the shell is old");
    },
  };
  // Ending a session isn't among the actions that drop the right, hence three calls for four
  // actions. The shell's own error must not replace the one about the connection.
  for (const action of ["logout", "account-switch", "account-forget", "session-revoke"])
    await expect(authRequest(action, {}, { fetcher })).rejects.toThrow(unconfirmed);
  expect(dropped).toBe(3);
});
