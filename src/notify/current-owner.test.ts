/*
 * Replaces `fetch` with answers that don't name an account, and checks the text and status of each
 * refusal. Trouble on the way or in the server asks for internet; a 401 or an answer without a
 * usable id asks to sign in.
 */
import { afterEach, expect, test, vi } from "vitest";
import { currentOwner } from "./current-owner";

afterEach(() => vi.restoreAllMocks());

const offline = "Для настройки уведомлений нужен интернет";
const signIn = "Войдите в аккаунт для подключения уведомлений";

// A broken line has no status of its own and counts as 503, while a good answer with a number as
// its id keeps 200.
for (const [name, answer, text, status] of [
  ["a copy", () => Response.json({ id: "anna" }, { headers: { "x-quilba-offline": "1" } }), offline, 503],
  ["a device without a copy", () => Response.json({ error: "Текст в черновике" }, { status: 503 }), offline, 503],
  ["a broken line", () => Promise.reject(new TypeError("Failed to fetch")), offline, 503],
  ["a server in trouble", () => Response.json({}, { status: 500 }), offline, 500],
  ["a server that knows nobody", () => Response.json({ error: "Войдите" }, { status: 401 }), signIn, 401],
  ["no name", () => Response.json({ id: 7 }), signIn, 200],
] as const) {
  test(`${name} doesn't tell who is signed in`, async () => {
    vi.spyOn(window, "fetch").mockImplementation(async () => answer());
    await expect(currentOwner()).rejects.toMatchObject({ message: text, status });
  });
}
