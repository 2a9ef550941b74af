/*
 * Checks that a call and the renegotiation of its connection don't live in the memory of one
 * service: a second one, opened with the same settings, must know both.
 */
import { expect, test } from "vitest";
import { createServer } from "../server";
import { openService } from "../service";
import { openTestService, TestBrowser } from "../test-service";

test("a killed service goes on with the call, and with the repair of its connection", async () => {
  const { person, service } = openTestService();
  const offer = { type: "offer", sdp: "v=0 offer" };
  let [anna, boris] = [person("Анна"), person("Борис")];
  const start = { action: "start", peer: boris.account, mode: "audio", offer };
  const { id } = (await anna.post("/api/calls", start)).body;
  await boris.post("/api/calls", { action: "accept", id, answer: { ...offer, type: "answer" } });
  // Folds a refusal into one text of status and message, so that a single comparison covers both.
  const ask = async (who: TestBrowser, action: string, more = {}) => {
    const { status, body } = await who.post("/api/calls/restart", { id, action, ...more });
    return status === 200 ? body : `${status} ${body.error}`;
  };
  for (const who of [anna, boris]) await ask(who, "advertise");
  await ask(anna, "offer", { revision: 1, description: offer });

  // The first service is not closed before this, just as a killed one would have had no chance to
  // tidy up.
  const next = openService(service.settings, service.now);
  const app = createServer(next);
  // The old cookies are kept, so the sessions have to survive as well.
  [anna, boris] = [new TestBrowser(app, anna.cookie), new TestBrowser(app, boris.cookie)];
  expect((await anna.get(`/api/calls?active=${id}`)).body.items).toEqual([
    expect.objectContaining({ status: "active" }),
  ]);
  expect(await ask(boris, "read")).toMatchObject({ supported: true, restart: { revision: 1, offer } });

  // The name doesn't matter: a newly made Борис is no party to this call.
  expect(await ask(person("Борис"), "read")).toBe("403 Wrong call participant or session");
  await anna.post("/api/calls", { action: "end", id });
  expect(await ask(boris, "read")).toBe("409 Call ended");
  next.db.close();
});
