/*
 * Checks the account client against fake fetchers, without a network. A scripted server hands out
 * prepared answers and records the address, method and account header of each request, so a test
 * can compare the whole exchange. The tests cover how the account is learned and named, the reuse
 * of unchanged answers, the refusal of bad addresses, and what a caller gets when the server says
 * no.
 */
import { expect, test } from "vitest";
import { createAccountApi } from "./account-api";

type Answer = () => Response | Promise<Response>;
const me =
  (id: string): Answer =>
  () =>
    Response.json({ id, profile: null });
const offline: Answer = () => Promise.reject(new TypeError("offline"));

/** A server that gives these answers one after another; the last one stays. */
function serve(...answers: Answer[]) {
  const calls: { url: string; method: string; account: string | null }[] = [];
  return {
    calls,
    async fetcher(url: string, options: RequestInit = {}) {
      const account = new Headers(options.headers).get("x-quilba-account");
      calls.push({ url, method: options.method ?? "GET", account });
      // Answers are used up in order until one is left, which then serves all later requests. With
      // no answers at all the result is a network error response.
      return (answers.length > 1 ? answers.shift() : answers[0])?.() ?? Response.error();
    },
  };
}

test("the account is learned once, again after a failure, and named in every call", async () => {
  const { fetcher, calls } = serve(offline, me("anna"), () => Response.json([]));
  const api = createAccountApi({ fetcher });
  await expect(api("notes")).rejects.toThrow();
  // The three calls start together and share one identity request. Asking for "me" returns that
  // identity without a request of its own, and the null body makes "notes" a POST. With the failed
  // first attempt that gives four requests, not six.
  await Promise.all([api("calls/history?x=1"), api("notes", null), api("me")]);
  expect(calls).toEqual([
    { url: "/api/me", method: "GET", account: null },
    { url: "/api/me", method: "GET", account: null },
    { url: "/api/calls/history?x=1", method: "GET", account: "anna" },
    { url: "/api/notes", method: "POST", account: "anna" },
  ]);
});

test("what has not changed is not sent again, and is the very same object", async () => {
  const tags: (string | null)[] = [];
  const api = createAccountApi({
    known: "anna",
    async fetcher(_, options = {}) {
      const tag = new Headers(options.headers).get("if-none-match");
      // The first read has no tag to send, so null is recorded; the second sends back the tag it
      // was given.
      tags.push(tag);
      const headers = { etag: '"1"' };
      return tag ? new Response(null, { status: 304, headers }) : Response.json([{ id: "note" }], { headers });
    },
  });
  const first = await api("notes");
  // `toBe` compares identity: an equal but newly parsed array would fail here.
  expect(await api("notes")).toBe(first);
  expect(tags).toEqual([null, '"1"']);
});

test("an account that is known is named at once, and the server's own word must agree", async () => {
  const { fetcher, calls } = serve(() => Response.json([]), me("boris"));
  const api = createAccountApi({ fetcher, known: "anna" });
  await api("notes");
  // No request to /api/me comes first, because the known id already fills the header.
  expect(calls).toEqual([{ url: "/api/notes", method: "GET", account: "anna" }]);
  // The server names "boris" where "anna" is known, so the client itself raises the 409, although
  // the response was a success.
  await expect(api("me")).rejects.toMatchObject({ status: 409 });
});

test.each(["", "/api/me", "../auth/sessions", "https://elsewhere.example"])("the path %j is refused", async (path) => {
  await expect(createAccountApi(serve(me("anna")))(path)).rejects.toThrow("Неверный адрес запроса");
});

test.each(["/auth/", "/api", "/api/../auth/", "https://elsewhere.example/api/"])(
  "the prefix %j is refused",
  (prefix) => {
    // The prefix is checked while the client is created, so the error is thrown at once and not
    // through a promise.
    expect(() => createAccountApi({ prefix })).toThrow("Неверный адрес кабинета");
  },
);

test("a lost session is told of, and the call fails with the server's words", async () => {
  const refuse = () => Response.json({ error: "Войдите", code: "session" }, { status: 401 });
  // The first answer serves the identity request; the refusal then meets "notes".
  const { fetcher } = serve(me("anna"), refuse);
  const told: string[] = [];
  const api = createAccountApi({ fetcher, onUnauthorized: () => told.push("signed out") });
  await expect(api("notes")).rejects.toMatchObject({ message: "Войдите", status: 401, code: "session" });
  expect(told).toEqual(["signed out"]);
});
