/*
 * Runs the account page against a pretend server and checks what an exit deletes, what it
 * announces as lost and what it leaves alone. Before each test, IndexedDB and localStorage are
 * filled for two owners, and then the page starts with `serve` as its network. The tests click the
 * page's own buttons and steer the server through `signedIn`, `answer` and `isReachable`. They
 * read the outcome from the dialog, from `left` and from `keptOwners`. These variables are shared
 * by the whole file, so `beforeEach` sets them anew.
 */
import { openDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import markup from "../../service/pages/account.html?raw";
import { createBeautyFormDrafts } from "../beauty/beauty-form-drafts";
import { rememberScreen } from "../beauty/booking-screen";
import { stockOutbox } from "../beauty/stock-outbox";
import { createChannelPublication } from "../groups/channel-publication";
import { openEventDraft } from "../groups/event-form-draft";
import { date } from "../kit/formats";
import { marketDrafts } from "../market/market-draft-store";
import { videoCaptureRecovery } from "../media/video-capture-recovery";
import { voiceRecovery } from "../media/voice-recovery";
import { createNoteQueue } from "../notes/note-queue";
import { createMessageQueue } from "../outbox/message-queue";
import { createNotificationToneStore } from "../sounds/notification-tone-store";
import { forgetTones, toneDatabaseName } from "../sounds/section-sound-places";
import { attachmentDraft } from "../store/attachment-draft";
import { createTextDraftStore } from "../store/draft-store";
import { liveSessionsPath } from "../store/live-sessions";
import * as store from "../store/offline-store";
import { startAccountPage } from "./account-page";
import { createAccountRequest } from "./account-request";
import { createAuthRetryStorage } from "./auth-retry-storage";
import { showPage } from "./sign-in-testing";

/**
 * Anna is in use and Boris is saved, and both have records on this device. Anna also has every kind of unsent work:
 * messages, recordings, drafts, an unsaved client and an unconfirmed write-off. An empty form and a message that the
 * server has don't count as a loss.
 */

const savedId = (owner: string) => (owner === "anna" ? "a" : "b").repeat(64);
/**
 * The cast hides a missing element from the type checker. Polls that wait for an element therefore
 * use `?.`, and the other callers rely on it being there.
 */
const find = <Kind extends HTMLElement = HTMLElement>(selector: string) => document.querySelector(selector) as Kind;

/** The accounts that are signed in on this browser according to the server. */
let signedIn: string[];
/**
 * The addresses to which the page wanted to go, whether by leaving or by replacing itself.
 */
let left: string[];
/** Changes or drops the server's answer to an exit. */
let answer: (reply: Response) => Response;

/** False when the connection breaks while the question is open. */
let isReachable: boolean;

const refuse = (status: number) => Response.json({ error: `отказ ${status}` }, { status });

function serve(url: string, body: Record<string, unknown>): Response {
  // Throws as `fetch` does without a network, but only for the list of accounts; the other
  // addresses still answer.
  if (!isReachable && url === "/auth/accounts") throw new TypeError("network");
  const isIn = signedIn.includes("anna");
  // Ends the session first and only then lets `answer` change the reply. With `isLost` the server
  // has therefore carried out the exit although the page never hears of it.
  const end = (owner: string, reply: object) => {
    signedIn = signedIn.filter((other) => other !== owner);
    return answer(Response.json(reply));
  };
  switch (url) {
    case "/auth/config":
      return Response.json({ email: true });
    case "/auth/accounts":
      return Response.json({
        items: signedIn.map((owner) => ({ id: savedId(owner), owner, name: owner, current: owner === "anna" })),
      });
    case "/auth/sessions":
      return isIn ? Response.json([{ id: "s1", current: true, expires: 0 }]) : refuse(401);
    case "/auth/pin":
      return Response.json({ enabled: false, account: "a" });
    // Both addresses end the session of the account in use, and both refuse with 401 once it is
    // gone.
    case "/auth/session-revoke":
    case "/auth/logout":
      return isIn ? end("anna", { ok: true, current: true }) : refuse(401);
    // Unlike the two above, this works without a session. `current` is computed before `end` runs,
    // so it tells whether the forgotten account was still in use at the time of the request.
    case "/auth/account-forget":
      return end(body.id === savedId("anna") ? "anna" : "boris", { current: isIn && body.id === savedId("anna") });
    default:
      return refuse(404);
  }
}

/**
 * Collects the owners that still have a trace on the device, from three sources: the account
 * records, the snapshots, and the names of localStorage keys and databases. A test can then
 * compare one sorted list instead of looking into each store.
 */
async function keptOwners(): Promise<string[]> {
  const database = await openDB("quilba-offline-v1");
  const keys = (await database.getAllKeys("accounts")).map(String);
  // A snapshot's key is a JSON array in text form, and its first element is the owner.
  const records = (await database.getAllKeys("snapshots")).map((key) => JSON.parse(String(key))[0]);
  database.close();
  const places = [...Object.keys(localStorage), ...(await indexedDB.databases()).map(({ name = "" }) => name)];
  // Finds an owner anywhere in a name: `quilba-location-anna` gives "anna". Only names are
  // searched, so a leftover that mentions its owner just in its value goes unnoticed here.
  const others = places.flatMap((place) => /anna|boris/.exec(place)?.[0] ?? []);
  // Keys that begin with "$" are not owners. The set removes repeats, and sorting makes the result
  // independent of the order in the stores.
  return [...new Set([...keys.filter((key) => !key.startsWith("$")), ...records, ...others])].sort();
}

beforeEach(async () => {
  signedIn = ["anna", "boris"];
  left = [];
  isReachable = true;
  answer = (reply) => reply;
  // The order matters: "anna" is activated last and so is the owner in use when the page starts.
  for (const owner of ["boris", "anna"]) {
    await store.activateOfflineOwner(owner, undefined, true);
    await store.saveSnapshot(owner, "/api/inbox", []);
    // The owner stands at the end of one key and in the middle of the other, so the cleanup has to
    // recognise both forms.
    for (const key of [`quilba-location-${owner}`, `quilba-section-sounds-v1:${owner}:market:quilba-sounds-enabled`])
      localStorage.setItem(key, "55.8");
    rememberScreen(owner, "visits");
    await createNotificationToneStore({ databaseName: toneDatabaseName(owner, "chats") }).clear("message", null);
  }
  // This key names no owner, so `keptOwners` can't see it; the exit tests check it separately.
  localStorage.setItem("quilba.magic.last.v1", '{"birth":"01.02.1991"}');
  const address = { scope: "chat", target: "c1" } as const;
  await createMessageQueue().enqueue({ owner: "anna", ...address, body: "Я в пути", revision: "r1" });
  const chat = ["anna", "chat", "c1"] as const;
  // Two revisions in the same chat make the "2 вложения" of the expected sentence.
  for (const photo of ["r2", "r3"]) await attachmentDraft.save(...chat, new File([photo], `${photo}.png`), photo);
  await (await voiceRecovery.start(...chat)).checkpoint(new File(["раз"], "", { type: "audio/webm" }));
  await (await videoCaptureRecovery.start(...chat)).checkpoint(new File(["раз"], "", { type: "video/webm" }));
  // Rejects any attempt to send, so the publication can't get through and stays unsent work.
  const none = async () => Promise.reject(new Error("nothing is sent here"));
  const channel = createChannelPublication({ getOwner: () => "anna", verify: none, post: none, configure: none });
  const actions = { comments: true, discuss: false, question: false, direct: false };
  await channel.enqueue("anna", { group: "g1", message: { id: "p1", body: "Топим в субботу" }, actions });
  const listing = { fields: { title: "Сани" }, files: [] };
  await marketDrafts.save("anna", listing, null, await store.offlineEpoch());
  const spilled = { item: "dye", action: "writeoff", quantity: 0.25, reason: "Пролили" };
  await stockOutbox.prepare("anna", "salon", spilled);
  const newClient = { business: "salon", branch: "", kind: "client", id: "", variant: "" } as const;
  const name = { pendingId: "c1", baseVersion: 0, shown: {}, fields: { name: "Вера" } };
  await createBeautyFormDrafts().save("anna", newClient, name, null, await store.offlineEpoch());
  await createNoteQueue().prepare("anna", "n1", { notebook: "home", body: "Купить соль" });
  const text = { item: "dye", action: "receipt", quantity: "1", reason: "" };
  // "salon" already has the unconfirmed write-off from above, "studio" has nothing yet. The
  // expected sentence counts 2 stock movements after these three calls, not 3.
  for (const salon of ["salon", "studio"])
    await stockOutbox.saveDraft("anna", salon, text, "r4", await store.offlineEpoch());
  // Only the event with a title counts. Together with the one unsent text below it makes the "2
  // черновика" of the expected sentence.
  for (const [target, title] of [
    ["c1", "Лыжи"],
    ["c2", ""],
  ] as const) {
    const event = { id: "e1", title, startsAt: "", endsAt: "", location: "", description: "" };
    await (await openEventDraft({ owner: "anna", scope: "chat", target })).save(event);
  }
  await store.saveSnapshot("anna", "/api/inbox", [
    { id: "c1", draft: "Привет", draft_revision: "phone_1" },
    // sent from another device
    { id: "c3", draft: "", draft_revision: "desk_4_phone_3" },
  ]);
  // Compared with the inbox snapshot above, "c1" has the same revision on the server, and the
  // server's revision for "c3" ends in "phone_3". Only "c2" is unknown there, so one of these
  // three texts counts as a loss.
  for (const [chat, text, revision] of [
    ["c1", "Привет", "phone_1"],
    ["c2", "Пока", "phone_2"],
    ["c3", "Иду", "phone_3"],
  ] as const)
    await createTextDraftStore().save("anna", "chat", chat, text, revision);
  showPage(markup);
  await startAccountPage({
    address: new URL("/account", location.href),
    storage: createAuthRetryStorage({ session: null }),
    // Both ways out only note the address, so the test page itself stays where it is.
    leavePage: (address) => left.push(address),
    replacePage: (address) => left.push(address),
    fetcher: createAccountRequest({
      // The function is async, so an error thrown in `serve` becomes a rejected promise, as with a
      // real request. A request without a body is read as an empty object.
      fetcher: async (url, options) => serve(url, JSON.parse(String(options?.body ?? "{}"))),
      hasWorker: () => true,
    }),
  });
  // The tests click these rows at once, so both have to be on the page first.
  await expect.poll(() => document.querySelectorAll("[data-account]").length).toBe(2);
});

afterEach(async () => {
  window.dispatchEvent(new PageTransitionEvent("pagehide"));
  document.querySelector(".shell, main")?.remove();
  document.querySelector("dialog")?.remove();
  await store.clearSnapshots();
  // The names of the tone databases contain the owner, so one left behind would show up in
  // `keptOwners` in the next test.
  await Promise.all(["anna", "boris"].map(forgetTones));
  localStorage.clear();
});

/**
 * The name of the exit, the button that starts it, and the address to which the page must go
 * afterwards.
 */
const exits = [
  ["here", '[data-session="s1"]', "/login"],
  ["everywhere", "#logout", "/login"],
  ["from the list", `[data-account="${savedId("anna")}"] [name="leave"]`, "/login?switch=1"],
] as const;

/**
 * Has to match to the letter, so a new kind of unsent work in `beforeEach` changes this sentence
 * too.
 */
const counted =
  "Не отправлено и будет потеряно: 1 сообщение, 2 вложения, 1 голосовая запись, 1 видеозапись, 1 публикация, 2 движения склада, 1 черновик объявления, 1 форма CRM, 1 заметка и 2 черновика.";
/**
 * The wording without numbers, expected when the session has already ended or when the account is
 * not the one in use.
 */
const uncounted =
  "Неотправленные сообщения, вложения, голосовые записи, видеозаписи, публикации, Stories, движения склада, черновики объявлений, формы CRM, заметки, черновики заметок, черновики знакомств и другие черновики тоже будут удалены.";

const isLost = () => {
  throw new TypeError("network");
};

for (const [name, button, next] of exits) {
  // `prepare` is a function because `beforeEach` resets the shared variables: a change made while
  // the tests are being declared would be lost. Three exits in three situations give nine tests.
  for (const [event, prepare, loss] of [
    ["", () => undefined, counted],
    ["whose answer gets lost", () => (answer = isLost), counted],
    ["after the session has ended", () => (signedIn = ["boris"]), uncounted],
  ] as const) {
    test(`an exit ${name} ${event} leaves nothing of the account`, async () => {
      prepare();
      find(button).click();
      // Waits longer than the short default of `poll`, because the sentence appears only after the
      // page has gathered what would be lost.
      await expect.poll(() => find("dialog [role=status]")?.textContent, { timeout: 12_000 }).toBe(loss);
      find("dialog .danger").click();
      // Comparing the whole list also proves that the page left only once.
      await expect.poll(() => left).toEqual([next]);
      expect(await keptOwners()).toEqual(["boris"]);
      expect(localStorage.getItem("quilba.magic.last.v1")).toBeNull();
    });
  }
}

test("another saved account goes with its data, and the one in use is not disturbed", async () => {
  const before = await store.offlineIdentity();
  // The reply is lost after the server has dropped the account, so the row has to disappear
  // without a confirmation.
  answer = isLost;
  find(`[data-account="${savedId("boris")}"] [name="leave"]`).click();
  await expect.poll(() => find("dialog [role=status]")?.textContent).toBe(uncounted);
  find("dialog .danger").click();
  await expect.poll(() => document.querySelectorAll("[data-account]").length).toBe(1);
  // Checks three things together: only the data of "anna" remains, the offline identity is the
  // same as before, and the page has not navigated.
  expect([await keptOwners(), await store.offlineIdentity(), left]).toEqual([["anna"], before, []]);
});

test("a place that is still shared is named when the server can't learn of the exit", async () => {
  const session = { id: "s1", owner: "anna", scope: "chat", target: "c1", hours: 1, sequence: 0, status: "tracking" };
  const endsAt = Date.now() + 3_600_000;
  await store.saveSnapshot("anna", liveSessionsPath, { items: [{ ...session, endsAt }] });
  // Opens the dialog, reads its text and cancels. It waits for the danger button to be enabled
  // before reading, and for the exit button to be enabled again before it returns, so that it can
  // be called twice in a row.
  const told = async () => {
    find("#logout").click();
    await expect.poll(() => find<HTMLButtonElement>("dialog .danger")?.disabled, { timeout: 12_000 }).toBe(false);
    const text = find("dialog [role=status]").textContent;
    find("dialog .secondary").click();
    await expect.poll(() => find<HTMLButtonElement>("#logout").disabled).toBe(false);
    return text;
  };
  // The same shared place goes unmentioned while the server answers; the warning is added only
  // once the list of accounts can't be fetched.
  expect(await told()).toBe(counted);
  isReachable = false;
  expect(await told()).toBe(
    `${counted} Сервер недоступен: ваша последняя геопозиция останется видна участникам до ${date(endsAt)}.`,
  );
});

test("whoever changes their mind keeps everything; an exit that has not happened says so", async () => {
  find("#logout").click();
  await expect.poll(() => find("dialog")).not.toBeNull();
  find("dialog .secondary").click();
  await expect.poll(() => find<HTMLButtonElement>("#logout").disabled).toBe(false);
  expect(await keptOwners()).toEqual(["anna", "boris"]);

  // The spread copies the entries, so later changes to localStorage don't reach this copy.
  const marks = { ...localStorage };
  // `end` has already removed the session when this runs. Putting both owners back makes the 503 a
  // real refusal, after which nobody has been signed out.
  answer = () => {
    signedIn = ["anna", "boris"];
    return refuse(503);
  };
  find("#logout").click();
  await expect.poll(() => find<HTMLButtonElement>("dialog .danger")?.disabled).toBe(false);
  find("dialog .danger").click();
  await expect.poll(() => find("#error").textContent).toBe("Выход не подтверждён. Проверьте соединение и повторите.");
  // After the refusal the page must stay, and both owners, the queued message and the localStorage
  // entries must be as they were before the click.
  expect(left).toEqual([]);
  expect(await keptOwners()).toEqual(["anna", "boris"]);
  expect(await createMessageQueue().read("anna")).toHaveLength(1);
  expect({ ...localStorage }).toEqual(marks);
});
