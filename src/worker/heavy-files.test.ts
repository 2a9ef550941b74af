/*
 * Plays releases one after another against the browser's real cache, with a server that can change
 * its file or go offline. The list of requests shows whether a read came from the cache or from
 * the network.
 */
import { afterEach, expect, test } from "vitest";
import { textDigest } from "../kit/text-digest";
import { createHeavyFiles } from "./heavy-files";

const { origin } = location;
// The name is the one that the code under test opens; a map left there would answer the next
// test's first read.
afterEach(() => caches.delete("quilba-heavy"));

/** A release whose server has this map. */
async function release(map: string) {
  const asked: string[] = [];
  const server = { map: map as string | null };
  // The digest is fixed here from the first map, so a later change of server.map makes the server
  // disagree with the release.
  const files = createHeavyFiles({
    hashes: { "/map.js": await textDigest(map) },
    origin,
    async fetcher({ url }) {
      asked.push(new URL(url).pathname);
      if (server.map === null) throw new TypeError("Failed to fetch");
      const response = new Response(server.map, { headers: { "content-type": "text/javascript" } });
      // A Response made by hand has an empty url, so it is given the address that was asked for.
      return Object.defineProperties(response, { url: { value: url } });
    },
  });
  return { files, asked, server, read: async () => (await files.read("/map.js")).text() };
}

test("a heavy file is fetched at its first use and then outlives the releases that have it", async () => {
  const first = await release("карта");
  expect([first.files.has("/map.js"), first.files.has("/live.js")]).toEqual([true, false]);
  expect([await first.read(), await first.read()]).toEqual(["карта", "карта"]);
  expect(first.asked).toEqual(["/release-assets/301/map.js"]);

  const second = await release("карта");
  // Same text, same digest, same key: cleaning keeps the map, and with the server gone the read
  // can only come from the cache.
  await second.files.clean();
  second.server.map = null;
  expect(await second.read()).toBe("карта");

  const third = await release("новая карта");
  await third.files.clean();
  expect(await third.read()).toBe("новая карта");
  // the map of the second release is deleted, too
  await expect(second.read()).rejects.toThrow("Failed to fetch");
});

test("a file of another release is not kept", async () => {
  const { read, server } = await release("карта");
  server.map = "карта другого выпуска";
  await expect(read()).rejects.toThrow("Public shell hash mismatch");
  server.map = "карта";
  // The mismatch left nothing under the key, so this read asks the server again and succeeds.
  expect(await read()).toBe("карта");
});
