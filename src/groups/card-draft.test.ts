/*
 * Checks how drafts of polls and events are kept on the device: apart for each conversation,
 * without loss between two windows, and only for an account that the server has confirmed. The
 * tests work on a real store under a random name. One store prepares and inspects the device,
 * while each opened draft gets another store on the same database, as a second window would.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import type { CardDraftPlace } from "./card-draft";
import { openEventDraft } from "./event-form-draft";
import { openPollDraft, type PollDraft } from "./poll-form-draft";

let name = "";
let device: OfflineStore;
// A new name for each test keeps drafts and the owner of the device from reaching the next one.
beforeEach(() => {
  name = `cards-${crypto.randomUUID()}`;
  device = createOfflineStore({ name });
});
afterEach(() => {
  void deleteDB(name);
});

/** Each call opens another window, with a device store of its own. */
const placeOf = (more: Partial<CardDraftPlace> = {}): CardDraftPlace => ({
  owner: "anna",
  scope: "group",
  target: "g1",
  store: createOfflineStore({ name }),
  ...more,
});
const open = (more?: Partial<CardDraftPlace>) => openPollDraft(placeOf(more));
const poll = (question: string): PollDraft => ({ id: "p1", question, options: ["Да", ""], multiple: false });
/**
 * Stands in for the server and names the account that is signed in.
 */
const answering = (account: string, headers = {}) => ({
  fetcher: async () => new Response(JSON.stringify({ id: account }), { headers }),
});

test("each conversation has a poll of its own, kept with its id", async () => {
  // The device belongs to anna beforehand, so the drafts can be opened without a fetcher.
  await device.activateOfflineOwner("anna", undefined, true);
  await (await open()).save(poll("Едем?"));
  expect((await open()).value).toEqual(poll("Едем?"));
  // A different target or a different scope is enough to make it another conversation, even for
  // the same account.
  expect((await open({ target: "g2" })).value).toBeNull();
  expect((await open({ scope: "chat" })).value).toBeNull();
});

test("two windows lose nothing to each other", async () => {
  await device.activateOfflineOwner("anna", undefined, true);
  // Both are opened before either saves, so the second doesn't know of the first one's text when
  // it saves its own.
  const [first, second] = [await open(), await open()];
  await first.save(poll("Едем?"));
  // The save is refused, yet its text is kept as a version of its own, which the next window finds
  // beside the first.
  await expect(second.save(poll("Идём?"))).rejects.toThrow("Ваша версия сохранена отдельно");
  const next = await open();
  expect((await next.versions()).map(({ value }) => value.question)).toEqual(["Едем?", "Идём?"]);
});

// The first reply names the right account but is marked as coming from the device, so it proves
// nothing; the second names another account.
test.each([
  ["a copy of the device", answering("anna", { "x-quilba-offline": "1" })],
  ["somebody else", answering("boris")],
])("%s gives an empty device to nobody", async (_, options) => {
  await expect(open(options)).rejects.toThrow("Не удалось подтвердить аккаунт для черновика");
  // A refused opening must also leave no owner behind.
  expect((await device.offlineIdentity()).owner).toBeNull();
});

test.each([
  ["a poll", openPollDraft],
  ["an event", openEventDraft],
])("the server's word gives an empty device to who writes %s", async (_, openDraft) => {
  expect((await openDraft(placeOf(answering("anna")))).value).toBeNull();
  expect((await device.offlineIdentity()).owner).toBe("anna");
});
