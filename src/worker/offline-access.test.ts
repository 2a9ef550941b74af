/*
 * Checks when saved threads and CRM pages may still be opened on the device, and that hidden or
 * deleted messages stay out of them. Access is granted in two steps, capture before the request
 * and confirm after the reply, so that a refusal in between can win. A group needs a stamp of the
 * server, while a chat is open until it is rejected. The store, the clock value and the thread
 * access are shared variables that are renewed before each test; a test moves time by changing
 * now, which the clock callback reads anew.
 */
import { beforeEach, expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createCrmOfflineAccess } from "./crm-offline-access";
import { applyOfflineMessageMarks, rememberMessageAction } from "./offline-message-marks";
import { createThreadOfflineAccess } from "./thread-offline-access";

const group = "/api/thread?scope=group&target=g1";
const chat = "/api/thread?scope=chat&target=c1";
let store: OfflineStore;
let now: number;
let threads: ReturnType<typeof createThreadOfflineAccess>;

beforeEach(async () => {
  store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  // Far from the times in the stamps on purpose: device and server needn't agree on the hour.
  now = 1_000_000;
  threads = createThreadOfflineAccess(store, { clock: () => now });
});

/**
 * By default the server checked at 5000, so an end of 65000 grants 60,000 ms.
 */
const stamp = (expires: string, target = "g1", checked = "5000") =>
  new Headers({
    "x-quilba-group": target,
    "x-quilba-access-checked-at": checked,
    "x-quilba-access-expires-at": expires,
  });

/**
 * Capture and confirm follow each other directly, as for a reply that nothing has overtaken.
 */
async function readOnline(address: string, headers = new Headers()): Promise<void> {
  await threads.confirm("anna", await threads.capture("anna", address), 0, headers);
}

test("a group is open on the device only under a stamp of the server, and only until its end", async () => {
  expect(await threads.denied("anna", group)).toBe(true);
  await readOnline(group, stamp("65000"));
  // The term counts from the device's own time: confirmed at 1,000,000, it ends at 1,060,000. One
  // millisecond before that the group is open, and at the end itself it is closed.
  now += 59_999;
  expect(await threads.denied("anna", group)).toBe(false);
  now += 1;
  expect(await threads.denied("anna", group)).toBe(true);
  // setting the clock back doesn't reopen it either, even in a page that starts anew
  now -= 1;
  expect(await createThreadOfflineAccess(store, { clock: () => now }).denied("anna", group)).toBe(true);
});

test("a clock that was set back closes a group until it is read again", async () => {
  await readOnline(group, stamp("none"));
  // Without an end in the stamp, even a day later the group is open. This check also lets the
  // device see the later time, which the next step falls behind.
  now += 86_400_000;
  expect(await threads.denied("anna", group)).toBe(false);
  now -= 1000;
  expect(await threads.denied("anna", group)).toBe(true);
  // The clock is now 4000 ms past the latest moment seen, and the group is still closed: catching
  // up doesn't undo it, a new stamp does.
  now += 5000;
  expect(await threads.denied("anna", group)).toBe(true);
  await readOnline(group, stamp("none"));
  expect(await threads.denied("anna", group)).toBe(false);
});

test("before a group stays closed for the clock, the server is asked once", async () => {
  const unlock = (reply: Headers | null) => threads.unlock("anna", group, 0, async () => reply);
  await readOnline(group, stamp("65000"));
  now -= 1;
  expect(await threads.denied("anna", group)).toBe(true);
  // No reply leaves the group closed.
  expect(await unlock(null)).toBe(false);
  expect(await unlock(stamp("65000"))).toBe(true);
  expect(await threads.denied("anna", group)).toBe(false);
  // an ended term stays ended, whatever the clock shows
  now += 60_000;
  expect(await threads.denied("anna", group)).toBe(true);
  // The same stamp that reopened the group above is refused once its 60,000 ms are over, so it
  // can't be used to begin the term again.
  expect(await unlock(stamp("65000"))).toBe(false);
});

test.each([
  ["the time once a minute", 3_600_000, 3],
  ["nothing more without an end", null, 1],
])("an open group writes %s, and a clock that was set back at once", async (_name, leftMs, expected) => {
  let [reads, writes] = [0, 0];
  // The real store does the work; the wrapper counts the calls.
  const counted = {
    loadSnapshot: (...asked: Parameters<OfflineStore["loadSnapshot"]>) => {
      reads += 1;
      return store.loadSnapshot(...asked);
    },
    updateSnapshot: (...asked: Parameters<OfflineStore["updateSnapshot"]>) => {
      writes += 1;
      return store.updateSnapshot(...asked);
    },
  };
  threads = createThreadOfflineAccess(counted, { clock: () => now, trustMs: 5000 });
  const end = leftMs === null ? "none" : String(now + leftMs);
  for (let second = 0; second < 180; second += 1) {
    // the replies take differently long
    const checked = now - (second % 7) * 50;
    // The end is fixed while the check time moves by up to 300 ms, so the term between them wavers
    // from reply to reply. Such small differences must not lead to writes.
    if (second % 3 === 0) await readOnline(group, stamp(end, "g1", String(checked)));
    expect(await threads.denied("anna", group)).toBe(false);
    now += 1000;
  }
  // Three minutes bring 60 confirmations and 180 checks, but three writes with an end, and one
  // without.
  expect(writes).toBe(expected);
  // 180 seconds divided by the trust time of 5 seconds make 36, just under this bound.
  expect(reads).toBeLessThan(40);
  // The last check was at second 179 and the clock now shows 178. One second back is enough,
  // although the time is written far less often.
  now -= 2000;
  expect(await threads.denied("anna", group)).toBe(true);
  // A new access over the same store finds the group closed even with a clock a minute ahead, so
  // the closing was stored and not just remembered.
  expect(await createThreadOfflineAccess(store, { clock: () => now + 60_000 }).denied("anna", group)).toBe(true);
});

test.each([
  ["no stamp", new Headers()],
  ["a stamp of another group", stamp("none", "g2")],
  ["an end before the check", stamp("4999")],
  ["a time that is none", stamp("soon")],
  ["an empty end", stamp("")],
])("%s closes the group", async (_, headers) => {
  // The group is opened first; otherwise it would be closed anyway and the bad headers would prove
  // nothing.
  await readOnline(group, stamp("none"));
  await readOnline(group, headers);
  expect(await threads.denied("anna", group)).toBe(true);
});

test("a slow permission does not undo a refusal that came after its start", async () => {
  expect(await threads.denied("anna", chat)).toBe(false);
  // This capture is older than the refusal, so its confirmation must not count. The later
  // readOnline captures after the refusal and opens the chat again.
  const slow = await threads.capture("anna", chat);
  await threads.reject("anna", chat, 0);
  await threads.confirm("anna", slow, 0, new Headers());
  expect(await threads.denied("anna", chat)).toBe(true);
  // A file of the chat has another path but the same scope and target, and is closed with it.
  expect(await threads.denied("anna", "/api/chat-file?scope=chat&target=c1&message=m")).toBe(true);
  await readOnline(chat);
  expect(await threads.denied("anna", chat)).toBe(false);
});

test("a refusal that cannot be stored is an error", async () => {
  // With snapshots suspended the refusal can't be written. Silence here would leave the caller
  // believing that the thread is closed.
  await store.suspendSnapshots();
  await expect(threads.reject("anna", chat, 0)).rejects.toThrow("Не удалось закрыть сохранённую переписку");
});

test("one refusal closes the whole CRM of an organisation", async () => {
  const crm = createCrmOfflineAccess(store);
  const state = "/api/beauty-crm/state?business=b1&branch=1";
  const slow = await crm.capture("anna", state);
  // Another page and another branch, but the same business: that is what the refusal goes by.
  // Business b2 stays open.
  await crm.reject("anna", "/api/beauty-crm/loyalty?business=b1&branch=2", 0);
  await crm.confirm("anna", slow, 0);
  expect(await crm.denied("anna", state)).toBe(true);
  expect(await crm.denied("anna", "/api/beauty-crm/state?business=b2")).toBe(false);
  // Captured after the refusal, so this confirmation counts.
  await crm.confirm("anna", await crm.capture("anna", state), 0);
  expect(await crm.denied("anna", state)).toBe(false);
});

test("who leads an organisation no more loses its saved CRM with the next list of his own", async () => {
  const crm = createCrmOfflineAccess(store);
  const state = (business: string) => `/api/beauty-crm/state?business=${business}`;
  const list = new URL("http://device/api/beauty-business/list");
  const readOnline = async (business: string) => crm.confirm("anna", await crm.capture("anna", state(business)), 0);
  for (const business of ["own", "left", "back"]) await readOnline(business);
  // Notes what is open before the list is answered. The list lacks "back", but that was confirmed
  // after this moment, so the older list can't close it.
  const open = await crm.captureOpen("anna", list);
  // the server has reopened the CRM while the list was being read
  await readOnline("back");
  await crm.closeOthers(
    "anna",
    open,
    [
      { id: "own", role: "owner" },
      { id: "left", role: "master" },
    ],
    0,
  );
  // "left" is in the list too, but as a master and not as the owner, and so it is closed.
  const denied = await Promise.all(["own", "left", "back"].map((business) => crm.denied("anna", state(business))));
  expect(denied).toEqual([false, true, false]);
});

test("what was hidden or deleted stays so in saved copies", async () => {
  const place = { owner: "anna", epoch: 0, scope: "chat", target: "c1" };
  // Assigning to "__proto__" on a plain object sets its prototype instead of adding a key, so a
  // mark kept that way would be lost.
  const messages = ["a", "b", "__proto__"].map((id) => ({ id, body: "текст", media: "m", deleted: 0 }));
  const gone = { body: "", media: null, deleted: 1 };
  const mark = (message: string, action: string, active?: boolean) =>
    rememberMessageAction(store, { ...place, message, action, active });
  expect(await mark("a", "hide")).toBe(true);
  // A deletion holds even with active false: "b" comes out emptied below.
  expect(await mark("b", "delete", false)).toBe(true);
  expect(await mark("__proto__", "delete")).toBe(true);
  // A hidden message is left out altogether; a deleted one keeps its place without text and media.
  expect(await applyOfflineMessageMarks(store, { ...place, messages })).toEqual([
    { id: "b", ...gone },
    { id: "__proto__", ...gone },
  ]);
  // Hiding, unlike deleting, can be taken back.
  await mark("a", "hide", false);
  expect(await applyOfflineMessageMarks(store, { ...place, messages })).toHaveLength(3);

  await expect(mark("x".repeat(101), "hide")).rejects.toThrow("Неверное сообщение");
  await expect(applyOfflineMessageMarks(store, { ...place, scope: "channel", messages })).rejects.toThrow(
    "Неверная переписка",
  );
  await store.parkOfflineOwner();
  expect(await mark("a", "hide")).toBe(false);
  // With the owner parked the marks can't be applied, and null says so. The messages unchanged
  // would show what was hidden.
  expect(await applyOfflineMessageMarks(store, { ...place, messages })).toBeNull();
});
