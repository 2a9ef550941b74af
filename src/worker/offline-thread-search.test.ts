/*
 * Runs the search over a store made from a plain object, whose keys are the paths of saved history
 * pages. The pages are linked by `nextCursor`, so adding one page decides whether the history is
 * whole, breaks off or runs in circles.
 */
import { expect, test } from "vitest";
import { searchOfflineThread } from "./offline-thread-search";

const message = (id: string, body: string, created: number, more = {}) => ({ id, body, created, ...more });

/**
 * `m2` is in both pages: deleted in the newer one, with its old text in the older one. Nothing is
 * saved for `p3`, so this chain breaks off after two pages.
 */
const pages: Record<string, unknown> = {
  "/api/thread?scope=chat&target=c1": {
    ttl: 0,
    messages: [message("m4", "Ключи у соседа", 4), message("m2", "", 2, { deleted: 1 })],
    nextCursor: "p2",
  },
  "/api/thread?before=p2&scope=chat&target=c1": {
    messages: [message("m2", "Ключи под ковриком", 2), message("m1", "Ключи", 1), message("m0", "ключи", 0)],
    nextCursor: "p3",
  },
};

function search(query: string, saved = pages, epoch = 1) {
  return searchOfflineThread({
    store: {
      listSnapshots: async (_, beginning) => Object.keys(saved).filter((path) => path.startsWith(beginning)),
      async loadSnapshots(_, paths) {
        // Older pages say 10 and the first one 20, so a result of 20 shows that the youngest time
        // wins.
        const open = (path: string) =>
          saved[path] ? { value: saved[path], saved: path.includes("before") ? 10 : 20, etag: null } : null;
        return { epoch, records: paths.map(open) };
      },
    },
    owner: "u1",
    epoch: 1,
    url: new URL(`http://device/api/thread?${query}`),
    now: 1000,
  });
}

const keys = "target=c1&scope=chat&q=Ключи";

test("finds the words, oldest first, and believes the newer page", async () => {
  const result = await search(keys);
  expect(result?.value.messages.map(({ id }) => id)).toEqual(["m0", "m1", "m4"]);
  expect(result).toMatchObject({ saved: 20, value: { offlineSearchComplete: false, offlineSearchPages: 2, ttl: 0 } });

  const whole = await search(keys, { ...pages, "/api/thread?before=p3&scope=chat&target=c1": { messages: [] } });
  expect(whole?.value).toMatchObject({ offlineSearchComplete: true, offlineSearchPages: 3 });
});

test("a history in circles ends, and another account gets nothing", async () => {
  // `p3` leads back to `p2`, which has been read already: three pages count, and the history stays
  // incomplete.
  const round = await search(keys, {
    ...pages,
    "/api/thread?before=p3&scope=chat&target=c1": { messages: [], nextCursor: "p2" },
  });
  expect(round?.value).toMatchObject({ offlineSearchComplete: false, offlineSearchPages: 3 });

  // The store answers with epoch 2 to a search that began in epoch 1.
  expect(await search(keys, pages, 2)).toBeNull();
  expect(await search(`${keys}&before=p2`)).toBeNull();
});
