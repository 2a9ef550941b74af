/*
 * Makes the browser refuse a database once, then checks that the same `connect` function reports
 * the reason and recovers.
 */
import { afterEach, expect, test, vi } from "vitest";
import { keepConnection } from "./database-connection";
import { messageOf } from "./records";

afterEach(() => vi.restoreAllMocks());

test("a database that can't be opened says why nothing is sent, and is tried again", async () => {
  const connect = keepConnection(crypto.randomUUID(), { version: 1, upgrade: () => undefined, blocked: "" });
  // Throws at once instead of failing through an event. The failed attempt is forgotten, so the
  // call after `mockRestore` opens the database anew.
  const open = vi.spyOn(IDBFactory.prototype, "open").mockImplementation(() => {
    throw new DOMException("not allowed", "InvalidStateError");
  });
  const trouble = await connect().catch(messageOf);
  expect(trouble).toMatch(/^Браузер не открывает хранилище на этом устройстве, поэтому ничего не отправляется\./);
  open.mockRestore();
  const database = await connect();
  expect(database.version).toBe(1);
  database.close();
});
