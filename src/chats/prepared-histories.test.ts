/*
 * Fills a real offline store with prepared revisions and saved pages, then asks the reader which
 * histories it gives without a server. Each test opens a store under a new name, so neither sees
 * the other's data.
 */
import { expect, test } from "vitest";
import { uuid } from "../kit/ids";
import type { InboxRow } from "../model/chat-records";
import { createOfflineStore } from "../store/offline-store";
import { rememberMessageAction } from "../worker/offline-message-marks";
import { createThreadOfflineAccess } from "../worker/thread-offline-access";
import { openPreparedHistories } from "./prepared-histories";

const row = (id: string, revision: number | undefined, scope: InboxRow["scope"] = "chat"): InboxRow => ({
  id,
  scope,
  revision,
  name: id,
  unread: 0,
  updated: 0,
});

test("what has run out since is not read from the device, nor quoted", async () => {
  const store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  await store.saveSnapshot("anna", "prepared-chats", { "chat/c1": { revision: 7, attachments: 0, left: 0 } });
  // The time is over by the time of reading: the message disappears, and the answer that quotes it
  // stays with an emptied quote.
  const code = { id: "code", body: "Код 4711", expires: Date.now() };
  const reply = { ...code, available: true, name: "Вера" };
  const page = { messages: [code, { id: "answer", body: "Запомнил", reply }], nextCursor: null };
  await store.saveSnapshot("anna", "/api/thread?scope=chat&target=c1", page);

  const found = await (await openPreparedHistories("anna", store))([row("c1", 7)]);
  expect(found.get("c1")).toMatchObject([{ id: "answer", reply: { available: false, name: "", body: "" } }]);
});

test("only what is whole, unchanged and open to the account is read from the device", async () => {
  const store = createOfflineStore({ name: uuid() });
  const epoch = (await store.activateOfflineOwner("anna")) ?? 0;
  const state = { revision: 7, attachments: 0, left: 0 };
  // The device knows revision 7 of each, so only what is saved or asked for below tells them
  // apart.
  const conversations = ["chat/whole", "chat/changed", "chat/torn", "group/closed", "group/open", "chat/gone"];
  await store.saveSnapshot("anna", "prepared-chats", Object.fromEntries(conversations.map((name) => [name, state])));
  for (const [scope, target] of conversations.map((name) => name.split("/"))) {
    const conversation = `scope=${scope}&target=${target}`;
    const page = (id: string, nextCursor: string | null) => ({ messages: [{ id, body: id, created: 1 }], nextCursor });
    if (target === "gone") continue;
    // The cursor "[1]" leads to the older page, saved under a path with the cursor encoded. "torn"
    // lacks that page and "gone" has none, so neither history is complete.
    await store.saveSnapshot("anna", `/api/thread?${conversation}`, page(`${target} 2`, "[1]"));
    if (target === "torn") continue;
    await store.saveSnapshot("anna", `/api/thread?before=%5B1%5D&${conversation}`, page(`${target} 1`, null));
  }
  const address = "/api/thread?scope=group&target=open";
  const access = createThreadOfflineAccess(store);
  const stamp = { "x-quilba-group": "open", "x-quilba-access-checked-at": "1", "x-quilba-access-expires-at": "none" };
  // Only "open" gets its access confirmed. "closed" has the same pages and revision, but a group
  // without confirmed access is left out.
  await access.confirm("anna", await access.capture("anna", address), epoch, new Headers(stamp));
  const hidden = { owner: "anna", epoch, scope: "chat", target: "whole", message: "whole 1", action: "hide" };
  await rememberMessageAction(store, hidden);

  const read = await openPreparedHistories("anna", store);
  // "changed" is asked for with 8 against the stored 7. "new" has no stored revision, and its
  // second row has none either: two missing revisions must not count as equal.
  const found = await read([
    row("whole", 7),
    row("changed", 8),
    row("torn", 7),
    row("gone", 7),
    row("new", 7),
    row("new", undefined),
    row("closed", 7, "group"),
    row("open", 7, "group"),
  ]);
  const ids = [...found].map(([chat, messages]) => [chat, ...messages.map(({ id }) => id)]);
  // Pages were saved newest first, but messages come oldest first. "whole 1" is missing because it
  // was hidden.
  expect(ids).toEqual([
    ["whole", "whole 2"],
    ["open", "open 1", "open 2"],
  ]);
  // The store was activated for anna, so another account gets an empty map instead of her history,
  // even with a matching revision.
  expect(await (await openPreparedHistories("boris", store))([row("whole", 7)])).toEqual(new Map());
});
