/*
 * Runs the requests of a page against a store and a server that each test controls. Reads fill the
 * store first; then the same address is asked again with the server gone or slow, which shows when
 * the saved copy answers. Each test gets a store of its own, which is deleted afterwards.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createNativeOfflineRequest } from "./native-offline-request";

let store: OfflineStore;
let name: string;
beforeEach(async () => {
  name = `native-${crypto.randomUUID()}`;
  store = createOfflineStore({ name, ownerStorageKey: name });
});
afterEach(() => deleteDB(name));

/** The requests of one page. `answer` is the server; without one there is no network. */
function open(more = {}) {
  // The fetcher looks at this object on every call, so a test can change the answer or the delay
  // while it keeps the same request function.
  const server = { answer: null as (() => Response) | null, delayMs: 0 };
  const request = createNativeOfflineRequest({
    native: () => true,
    controlled: () => false,
    async fetcher() {
      if (server.delayMs) await new Promise((resolve) => setTimeout(resolve, server.delayMs));
      if (!server.answer) throw new TypeError("Failed to fetch");
      return server.answer();
    },
    online: () => true,
    notify: () => {},
    cachedReadTimeoutMs: 50,
    store,
    ...more,
  });
  return { server, request };
}

test("a page of the shell reads what was saved, and a write goes to the network alone", async () => {
  const { server, request } = open();
  server.answer = () => Response.json({ id: "anna" });
  await request("/api/me");
  server.answer = () => Response.json(["old"]);
  await request("/api/people");
  server.answer = null;
  const copy = await request("/api/people");
  expect([copy.headers.get("x-quilba-offline"), await copy.json()]).toEqual(["1", ["old"]]);
  // None of these three may be answered from the store, so the fetcher's own error has to reach
  // the caller.
  await expect(request("/api/people", { method: "POST" })).rejects.toThrow("Failed to fetch");
  await expect(request("/api/chat-file?id=1")).rejects.toThrow("Failed to fetch");
  await expect(request("https://other.example/api/people")).rejects.toThrow("Failed to fetch");

  // a slow line gets the copy, but nobody is shown the list from before his own change
  server.answer = () => Response.json(["new"]);
  // Four times the `cachedReadTimeoutMs` of 50, so the read gives up waiting and takes the copy.
  server.delayMs = 200;
  expect(await (await request("/api/people")).json()).toEqual(["old"]);
  await request("/api/people", { method: "POST" });
  expect(await (await request("/api/people")).json()).toEqual(["new"]);
});

test.each([{ native: () => false }, { controlled: () => true }])("elsewhere every request goes on", async (where) => {
  const { server, request } = open();
  server.answer = () => Response.json({ id: "anna" });
  await request("/api/me");
  // This second page has a server without an answer but shares the store, so the failure shows
  // that the saved copy was not used.
  await expect(open(where).request("/api/me")).rejects.toThrow("Failed to fetch");
});
