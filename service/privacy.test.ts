/*
 * Lets two people meet in a contact list, a group, an invitation and a call, then has one block
 * the other and reads the service as the blocked one. Boris blocks Anna and takes a new name and
 * photo only afterwards, so that name is the trace to look for. The same reading is taken during
 * the block and after it, which proves that the silence comes from the block.
 */
import { expect, test } from "vitest";
import { openTestService } from "./test-service";

test("whoever was blocked learns nothing new of the other, wherever the two had met before", async () => {
  const world = openTestService();
  const [anna, boris] = [world.person("Анна"), world.person("Борис")];
  await anna.post("/api/privacy", { kind: "contacts", peer: boris.account, active: true });
  const yard = { requestId: "r1", title: "Двор", topic: "Соседи", format: "Чат", access: "open", description: "Свои" };
  const group = (await boris.post("/api/groups", yard)).body.id;
  await boris.post("/api/group-invite", { group, peer: anna.account });
  const offer = { type: "offer", sdp: "v=0 offer" };
  const { id } = (await boris.post("/api/calls", { action: "start", peer: anna.account, mode: "audio", offer })).body;
  await boris.post("/api/calls", { action: "end", id });

  const block = (active: boolean) => boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active });
  await block(true);
  // Must follow the block: places that still show "Борис" pass, one that shows "Богдан" fails.
  world.service.run("update accounts set profile = json_set(profile, '$.name', 'Богдан') where id = ?", boris.account);
  const photo = new Uint8Array([0xff, 0xd8, 0xff, 0xe0]);
  await boris.fetch("/api/avatar", { method: "POST", body: photo, headers: { "content-type": "image/jpeg" } });

  const namesOf = async (path: string) => JSON.stringify((await anna.get(`/api/${path}`)).body).includes("Богдан");
  const places = ["calls/history", "calls/missed", "privacy", "publication-privacy", "group-invite"];
  const photos = [`call-avatar?call=${id}`, `peer-avatar?peer=${boris.account}`];
  const seen = async () => ({
    names: await Promise.all(places.map(namesOf)),
    photos: await Promise.all(photos.map(async (path) => (await anna.fetch(`/api/${path}`)).status)),
  });
  expect(await seen()).toEqual({ names: places.map(() => false), photos: [404, 404] });
  // The call that Boris ended himself must not count as unread either.
  expect((await anna.get("/api/calls/missed")).body.unread).toBe(0);
  // nothing is lost: everything is there again afterwards
  await block(false);
  expect(await seen()).toEqual({ names: places.map(() => true), photos: [200, 200] });
});
