/*
 * Fills a real store with copies of three conversations, runs `removeClosedChats` with a list that
 * names one of them, and compares every path that is left.
 */
import { expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { createOfflineStore } from "../store/offline-store";
import { removeClosedChats } from "./closed-chats";

test("of a conversation that is listed no longer only the own words stay, and of the others everything", async () => {
  const store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  const { epoch } = await store.offlineIdentity();
  const copies = (chat: string) => [
    `/api/chat-polls?${chat}`,
    `/api/thread?${chat}`,
    `/api/thread?before=p1&${chat}`,
    `/api/thread?${chat}&window=1`,
  ];
  // Neither g1 nor c2 is in the list given below. Only the time of saving keeps the page of c2.
  const [left, open, begun] = ["scope=group&target=g1", "scope=chat&target=c1", "scope=chat&target=c2"];
  const draft = "draft/group/g1";
  for (const path of [...copies(left), ...copies(open), "/api/chat-polls?id=p1", draft])
    await store.saveSnapshot("anna", path, {});
  // cards that the calendar has opened
  for (const [id, target] of Object.entries({ p2: "g1", p3: "c1" }))
    await store.saveSnapshot("anna", `/api/chat-polls?id=${id}`, { scope: target === "g1" ? "group" : "chat", target });
  for (const chat of [left, open])
    await store.saveBlobSnapshot("anna", `/api/chat-file?message=m1&${chat}`, new Blob(["photo"]));
  // Everything saved so far is older than this moment. The wait lets the clock pass it, so the
  // page of c2 is newer than the list and stays.
  const askedAt = Date.now() + 1;
  await expect.poll(() => Date.now()).toBeGreaterThan(askedAt);
  await store.saveSnapshot("anna", `/api/thread?${begun}`, {});

  await removeClosedChats(store, { owner: "anna", epoch }, new Set(["chat/c1"]), askedAt);
  const kept = [
    ...copies(open),
    "/api/chat-polls?id=p1",
    "/api/chat-polls?id=p3",
    draft,
    `/api/chat-file?message=m1&${open}`,
    `/api/thread?${begun}`,
  ];
  // Card p2 goes because its content names g1. Card p1 names no conversation at all, so it can't
  // be counted as closed.
  expect((await store.listSnapshots("anna", "")).sort()).toEqual(kept.sort());
});
