/*
 * Runs the request layer of the review addresses against a scripted server and a real offline
 * store. `setUp` joins the two: requests that the layer handles reach `answer` by their path,
 * those that it passes on arrive with the prefix "untouched". The tests then look at three things:
 * which requests arrived, whether a reply carries the header of a saved copy, and whom the store
 * names as its owner. Each test has a database of its own, deleted afterwards, so no copy or owner
 * leaks into the next one.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createDemoOfflineRequest } from "./demo-offline-request";

const review = "http://127.0.0.1:8871";
let store: OfflineStore;
let name: string;
beforeEach(() => {
  name = `review-${crypto.randomUUID()}`;
  store = createOfflineStore({ name, ownerStorageKey: name });
});
afterEach(() => deleteDB(name));

/** A server whose answers the test sets, and the requests that reached it. */
function setUp(origin = review) {
  const server = { replies: {} as Record<string, () => Response>, sent: [] as string[], isSlow: false };
  const answer = async (path: string): Promise<Response> => {
    server.sent.push(path);
    // The delay is what makes a saved copy win over the server in the test of the slow line.
    if (server.isSlow) await new Promise((resolve) => setTimeout(resolve, 300));
    // A path without a scripted reply succeeds, so a test only lists the answers that matter to
    // it.
    return server.replies[path]?.() ?? Response.json({ ok: true });
  };
  const request = createDemoOfflineRequest({
    origin: () => origin,
    fetcher: (address) => answer(new URL(address instanceof Request ? address.url : address, review).pathname),
    fallback: async (address) => answer(`untouched ${address}`),
    store,
    online: () => true,
    notify: () => {},
  });
  return { server, request };
}

test("elsewhere, and for other sites, requests go on untouched", async () => {
  const { server, request } = setUp("http://app.localhost:8080");
  await request("/auth/logout", { method: "POST" });
  await setUp().request("https://other.example/api/me");
  expect(server.sent).toEqual(["untouched /auth/logout"]);
  expect(await store.offlineEpoch()).toBe(0);
});

test("a slow line gets the saved copy, but a read after a write waits for the server", async () => {
  const { server, request } = setUp();
  // The inbox answers with the number of requests so far. The first read is the second request and
  // gives [2]; a later answer from the server would give at least [3], so [2] on the slow line
  // proves that the copy was used.
  server.replies = {
    "/api/me": () => Response.json({ id: "u1" }),
    "/api/inbox": () => Response.json([server.sent.length]),
  };
  await request("/api/me");
  await request("/api/inbox");
  server.isSlow = true;
  const copy = await request("/api/inbox");
  expect([copy.headers.get("x-quilba-offline"), await copy.json()]).toEqual(["1", [2]]);
  // After this write the next read has to come from the server, slow as it is. That read settles
  // the matter, and the one after it may use a copy again.
  await request("/api/chat-options", { method: "POST" });
  const fresh = await request("/api/inbox");
  expect(fresh.headers.has("x-quilba-offline")).toBe(false);
  expect((await request("/api/inbox")).headers.has("x-quilba-offline")).toBe(true);
});

test("a sign-in closes the device's data before it is sent, and a lost session closes it after", async () => {
  const { server, request } = setUp();
  server.replies["/api/me"] = () => Response.json({ id: "u1" });
  await request("/api/me");
  expect(await store.offlineOwner()).toBe("u1");
  // The sign-in never gets a reply, yet the owner is gone afterwards: closing the data can't
  // depend on the answer.
  server.replies["/auth/verify"] = () => {
    throw new TypeError("no network");
  };
  await expect(request("/auth/verify", { method: "POST" })).rejects.toThrow("no network");
  expect(await store.offlineOwner()).toBeNull();

  await request("/api/me");
  expect(await store.offlineOwner()).toBe("u1");
  // Here the 401 itself is the news, so the owner is dropped only once the reply is there.
  server.replies["/api/places"] = () => new Response(null, { status: 401 });
  await request("/api/places");
  expect(await store.offlineOwner()).toBeNull();
});
