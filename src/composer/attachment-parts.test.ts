/*
 * Runs the attachment half of the composer against an IndexedDB database and a live document, from
 * choosing a file to handing it over for sending. The tests share one database name, renewed
 * before each of them, and build a whole page on top of it as often as they need. A second page on
 * the same name plays a restart or another window: it knows what was stored, not what the first
 * one holds in memory. The document is shared too, so queries see the pane that was opened last.
 * Failures are staged by swapping single store methods, and results are read from the preview, the
 * notices and the stores.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { State } from "../app/app";
import { testApp } from "../app/app-testing";
import { createOpenThread, type OpenThread } from "../chats/open-thread";
import { fill } from "../kit/html";
import { createEncryptedUploadRepository } from "../large-files/encrypted-upload-repository";
import { createLargeAttachmentDraft } from "../large-files/large-attachment-draft";
import type { LargeAttachmentService } from "../large-files/large-files";
import { durationOf, mediaFile, recordVideo, recordVoice } from "../media/media-testing";
import { createVoiceRecoveryStore } from "../media/voice-recovery";
import type { InboxRow } from "../model/chat-records";
import { createAttachmentDraftStore } from "../store/attachment-draft";
import { clearFile } from "../store/file-departure";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { chatScreen } from "../thread/chat-screen";
import { createAttachmentParts } from "./attachment-parts";
import { attachmentStoresOf } from "./composer-testing";

const me = "anna";
/**
 * Owner, scope and conversation in the order the stores take them. It has to agree with the row
 * below and with the state of the page, or the tests would look in a different drawer than the
 * composer.
 */
const place = [me, "chat", "c1"] as const;
const row: InboxRow = { id: "c1", scope: "chat", peer: "boris", name: "Борис", unread: 0, updated: 0 };

/**
 * Read whenever a store is created, so stores made within one test meet in the same database.
 */
let name = "";
let device: OfflineStore;
let notices: string[];
/**
 * Counts the calls of drafts.change, which is how a test sees that the draft was reported as
 * changed.
 */
let revisions = 0;

/** Large files, as far as a composer knows them. */
async function openLargeFiles(store: OfflineStore): Promise<LargeAttachmentService> {
  // The epoch is read after beforeEach has activated the owner, and the repository and the draft
  // must get the same pair.
  const identity = { owner: me, epoch: await store.offlineEpoch() };
  const repository = createEncryptedUploadRepository({ store, ...identity });
  const draft = createLargeAttachmentDraft({
    store,
    repository,
    ...identity,
    // Stands in for the network: the cancellation is requested and then written down as done, so
    // that removing a large draft can finish locally.
    async cancelUpload(id) {
      await repository.save(me, id, { ...(await repository.requestCancellation(me, id)), state: "cancelled" });
      return { cancelled: true };
    },
    // None of these tests publishes an upload, so a call that gets here fails the test.
    discardUpload: async () => expect.fail("nothing was published"),
  });
  return { draft } as LargeAttachmentService;
}

/** A page that has just opened the conversation. */
async function openPage() {
  // A store object of its own for this page, on the shared database. Two pages therefore meet
  // through stored data and not through a common cache object.
  const store = createOfflineStore({ name });
  const stores = attachmentStoresOf(store);
  const state = { me: { id: me, profile: null }, route: "chats", chat: "c1" } as State;
  // Reuses a dialog that is already in the document, so reopening the list does not stack a second
  // one. The heading is put in after the content has been filled.
  const modal = (_: string, content: Parameters<typeof fill>[1]) => {
    const dialog = document.querySelector("dialog") ?? document.body.appendChild(document.createElement("dialog"));
    fill(dialog, content);
    dialog.prepend(Object.assign(document.createElement("h2"), { className: "modal-head" }));
    if (!dialog.open) dialog.showModal();
    return dialog;
  };
  // a dialog that a test has left open may still read when the next one begins
  const told = notices;
  const app = testApp({ state, modal, notice: (text) => told.push(text) });
  const drafts = { change: () => (revisions += 1) };
  const large = await openLargeFiles(store);
  const parts = createAttachmentParts({
    app,
    drafts,
    device: store,
    stores,
    getLargeFiles: async () => large,
    getPendingSend: () => null,
  });
  // Replaces the whole body, so the pane and dialog of an earlier page leave the document. Waiting
  // for restore means that a stored file is already drawn when the test goes on.
  const open = async (): Promise<OpenThread> => {
    const pane = document.createElement("section");
    fill(pane, chatScreen(row, me, ""));
    document.body.replaceChildren(pane);
    const thread = createOpenThread(app, me, row, pane);
    await parts.restore(thread);
    return thread;
  };
  // Calling open again shows the conversation anew on the same page, with its memory intact;
  // calling openPage again is what imitates a restart.
  return { ...parts, stores, large, state, open, thread: await open() };
}

/** What would go out now. */
const outgoing = async ({ selected, outgoing: take }: Awaited<ReturnType<typeof openPage>>, thread: OpenThread) =>
  take(thread, selected(thread) ?? expect.fail());

const mebibyte = 1024 * 1024;
/**
 * The content defaults to the title, so reading the text of an outgoing file tells which photo it
 * is.
 */
const photo = (title: string, text = title) => new File([text], title, { type: "image/png" });
/**
 * At 16 MiB it takes the way of the large files, which the tests confirm through isLarge.
 */
const report = (title = "Отчёт.pdf") => new File([new Uint8Array(16 * mebibyte)], title, { type: "application/pdf" });
/** Somebody has written it again since it was chosen. */
const changedReport = () => {
  // Browsers reject reading a picked file with NotReadableError once it has changed on the disk.
  // The size stays at 16 MiB, so the file still goes the large way and fails at its first piece.
  const arrayBuffer = () => Promise.reject(new DOMException("", "NotReadableError"));
  return Object.assign(report(), { slice: () => Object.assign(new Blob(), { arrayBuffer }) });
};
/**
 * The name in bold in the preview; null means that the composer holds no file.
 */
const card = () => document.querySelector("#attachmentPreview b")?.textContent ?? null;
/**
 * Clicks the first match and fails when there is none. Inside vi.waitFor that failure just means
 * another try, so a press can wait for its button to appear.
 */
const press = (selector: string) => (document.querySelector<HTMLElement>(selector) ?? expect.fail(selector)).click();
/**
 * The labels of the recovery buttons in page order, so comparisons check the order as well.
 */
const offers = () => [...document.querySelectorAll(".recovery button")].map((button) => button.textContent);

beforeEach(async () => {
  // A fresh name keeps anything an earlier test is still writing out of this one.
  name = `composer-${crypto.randomUUID()}`;
  device = createOfflineStore({ name });
  // The owner has to be active before a page opens, since the epoch for the large files is read
  // from this database.
  await device.activateOfflineOwner(me);
  notices = [];
  revisions = 0;
});
afterEach(() => {
  // Not awaited, because deletion can wait for connections that the pages still hold. The next
  // test uses a different name anyway.
  void deleteDB(name);
});

describe("a chosen file", () => {
  test("stands in the composer, also after a restart, until somebody takes it out", async () => {
    const page = await openPage();
    expect(await page.choose(page.thread, photo("Ладога.png"))).toBe(true);
    expect([card(), revisions]).toEqual(["Ладога.png", 1]);
    // the next Enter sends it
    expect(document.activeElement?.id).toBe("messageInput");

    // The new page has nothing in memory, so the name must come from the device.
    const next = await openPage();
    expect(card()).toBe("Ладога.png");
    const { file, ...more } = await outgoing(next, next.thread);
    expect([await file?.text(), more.media]).toEqual(["Ладога.png", null]);
    // The message carries the revision under which the file is stored, which ties what is sent to
    // exactly this draft.
    expect(more.attachmentRevision).toBe((await next.stores.files.read(...place))?.revision);
    press("#removeAttachment");
    // One change for choosing and one for removing; restoring the file in the second page did not
    // count as a change.
    expect([card(), revisions]).toEqual([null, 2]);
    // The card goes at once while the device forgets the file a little later, hence the wait
    // before the next restart.
    await vi.waitFor(async () => expect(await next.stores.files.read(...place)).toBeNull());
    await openPage();
    expect(card()).toBeNull();
  });

  test("that can't be sent leaves the earlier one where it is", async () => {
    const { choose, thread } = await openPage();
    await choose(thread, photo("Ладога.png"));
    const huge = new File([], "Отпуск.mp4");
    // The size is faked on an empty file: 512 MiB are 536870912 bytes, and this claims one more,
    // the smallest size that must be refused.
    Object.defineProperty(huge, "size", { value: 512 * mebibyte + 1 });
    for (const [file, text] of [
      [huge, "Выберите файл до 512 МиБ"],
      [
        await mediaFile("fragments.mp4", "video/mp4"),
        "Не удалось проверить длительность. Сохраните видео как обычный MP4 или WebM и повторите.",
      ],
    ] as const) {
      expect(await choose(thread, file)).toBe(false);
      // Taking the notice out with pop leaves the list empty for the next case.
      expect([card(), notices.pop()]).toEqual(["Ладога.png", text]);
    }
  });

  test("is the newest one when the hand was quick, and only that one is heard of", async () => {
    const { choose, thread } = await openPage();
    // Not awaited, so three choices overlap and the last one is made while the others are still
    // being worked on.
    const large = choose(thread, report());
    const first = choose(thread, photo("Первое.png"));
    expect(await choose(thread, photo("Второе.png"))).toBe(true);
    // Those that were overtaken resolve to false and give no notice, because the user has already
    // moved on.
    expect([await large, await first, card(), notices]).toEqual([false, false, "Второе.png", []]);
  });

  test("from the camera is a film like any other", async () => {
    const page = await openPage();
    expect([await page.choose(page.thread, await recordVideo(1500)), notices]).toEqual([true, []]);
    const { file } = await outgoing(page, page.thread);
    // Recorded WebM files often report an infinite duration; this bound holds only if the outgoing
    // file has a usable one.
    expect(await durationOf(file ?? expect.fail())).toBeLessThan(10);
    const player = document.querySelector("video") ?? expect.fail();
    await vi.waitFor(() => expect(player.videoWidth).toBeGreaterThan(0));
    // Muted playback may start without a user gesture, and looping keeps the short clip from
    // pausing at its end during the wait below.
    Object.assign(player, { muted: true, loop: true });
    await player.play();
    // News about recordings in this very conversation leads to a look at the copies, which must
    // not rebuild the preview and stop the film.
    window.dispatchEvent(
      new CustomEvent("quilba-video-recovery-updated", { detail: { owner: me, scope: "chat", target: "c1" } }),
    );
    // Nothing is expected to happen, so there is no state to wait for; the pause gives an unwanted
    // redraw time to show itself.
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect([player.isConnected, player.paused]).toEqual([true, false]);
  });

  test("that the device doesn't take stays, and is tried again", async () => {
    const page = await openPage();
    const { choose, thread, stores } = page;
    // Kept so that the device can recover later in the test.
    const { save } = stores.files;
    stores.files.save = async () => Promise.reject(new DOMException("", "UnknownError"));
    expect(await choose(thread, photo("Ладога.png"))).toBe(false);
    expect(notices).toEqual(["Вложение пока не сохранено на устройстве. Не закрывайте экран."]);
    // A file that is not stored blocks sending, so the message cannot go out without it.
    await expect(outgoing(page, thread)).rejects.toThrow("Не удалось сохранить вложение.");
    // The same page opens the conversation again, so the file can still come from memory although
    // the device has nothing.
    const again = await page.open();
    expect([card(), offers()]).toEqual(["Ладога.png", ["Повторить сохранение записи"]]);
    // A second failure of another kind: lack of space adds a button that leads to the storage
    // screen, next to the one for trying again.
    stores.files.save = async () => Promise.reject(new DOMException("", "QuotaExceededError"));
    press(".recovery button");
    const full = ["Повторить сохранение записи", "Память и офлайн"];
    await vi.waitFor(() => expect(offers()).toEqual(full));
    expect(document.querySelector(".recovery")?.textContent).toContain("На устройстве закончилось место.");
    stores.files.save = save;
    // somebody has cleared up
    document.dispatchEvent(new Event("close"));
    // The close event above is enough for a new attempt; no button is pressed.
    await vi.waitFor(() => expect(offers()).toEqual([]));
    expect((await outgoing(page, again)).file).toBeInstanceOf(File);
  });

  test("goes with its message, and comes back when the queue refuses that", async () => {
    const { choose, thread, leave, stores } = await openPage();
    await choose(thread, photo("Ладога.png"));
    // The card disappears as soon as the message leaves, before it is known whether the queue
    // takes it.
    leave(thread, Promise.reject(new Error("Очередь заполнена")));
    expect(card()).toBeNull();
    // the next one waits for it, and does not take its place
    await choose(thread, photo("Онега.png"));
    // Ладога.png returned after the refusal and was then replaced by Онега.png, so it is found in
    // the archive. Had the new choice not waited, the returning file could have been lost or have
    // taken its place.
    expect((await stores.archive.list(...place)).map((item) => item.name)).toEqual(["Ладога.png"]);
    leave(thread, Promise.resolve());
    expect(card()).toBeNull();
  });

  test("that the device can't forget stays out of the composer", async () => {
    const { choose, thread, stores, follow } = await openPage();
    await choose(thread, photo("Ладога.png"));
    // The file remains on the device here, so a later look at the store would find it again.
    stores.files.clear = async () => Promise.reject(new DOMException("", "QuotaExceededError"));
    press("#removeAttachment");
    await follow(thread);
    // What the user took out must not be drawn again by follow; the notice tells that the file
    // itself still exists.
    expect([card(), notices]).toEqual([null, ["Не удалось убрать выбранное вложение; файл сохранён"]]);
  });

  test("in another window comes here, and goes when it was sent there", async () => {
    const page = await openPage();
    const { choose, thread, follow } = page;
    // Another store on the same database acts as the other window; its writes reach this page when
    // it follows.
    const other = createAttachmentDraftStore(createOfflineStore({ name }));
    await other.save(...place, photo("Ладога.png"), "r1");
    await follow(thread);
    expect(card()).toBe("Ладога.png");
    await choose(thread, photo("Волга.png"));
    await other.save(...place, photo("Онега.png"), "r2");
    await follow(thread);
    expect(card()).toBe("Онега.png");
    // Sending in the other window is imitated by clearing its revision, and this page has not
    // followed yet, so it still shows Онега.png.
    await other.clear(...place, "r2");
    // a quick hand
    const refused = outgoing(page, thread);
    // The composer lets go of the file on the strength of the same promise that fails. A refusal
    // normally brings the card back, but here the device no longer has the file, so after follow
    // the composer is empty.
    page.leave(thread, refused);
    await expect(refused).rejects.toThrow("Сообщение изменилось. Подготовьте новую отправку.");
    await follow(thread);
    expect(card()).toBeNull();
  });
});

test("a file that is chosen while another window chooses one takes its place, and neither is lost", async () => {
  const { choose, thread, follow, stores } = await openPage();
  await choose(thread, photo("Ладога.png"));
  const { save } = stores.archive;
  // Hooks into the moment when the earlier file is being archived: the other window stores its own
  // file just then, and this page learns of it before the choice is finished.
  stores.archive.save = async (...item) => {
    // Put back first, so the interruption happens once and the archiving of the other window's
    // file runs normally.
    stores.archive.save = save;
    await createAttachmentDraftStore(createOfflineStore({ name })).save(...place, photo("Онега.png"), "r1");
    await follow(thread);
    return save(...item);
  };
  expect([await choose(thread, photo("Волга.png")), card()]).toEqual([true, "Волга.png"]);
  // Three files and three places: Волга.png is in the composer, and both files that it displaced
  // are in the archive.
  expect((await stores.archive.list(...place)).map((item) => item.name)).toEqual(["Ладога.png", "Онега.png"]);
});

describe("a large file", () => {
  // Marks the selected draft with an arrow, so one comparison covers both what is kept and what is
  // chosen.
  const list = async ({ large }: Awaited<ReturnType<typeof openPage>>) =>
    (await large.draft.list("chat", "c1")).map(({ file, selected }) => `${selected ? "→ " : ""}${file.name}`);

  test("is written piece by piece, and stands there in every window, also after a restart", async () => {
    const other = await openPage();
    const page = await openPage();
    const choice = page.choose(page.thread, report());
    // A value between the ends proves that the writing goes in pieces; it must be caught before
    // the file is complete.
    await vi.waitFor(() => expect(document.querySelector(".storing")?.textContent).toMatch(/: (25|50|75)%/));
    // somebody looks into the conversation again meanwhile
    await page.open();
    // The conversation was reopened halfway, and still the choice ends well and its progress line
    // goes away.
    expect([await choice, offers(), document.querySelector(".storing")]).toEqual([true, [], null]);
    // The fresh page stands for a restart, the other one for a window that was open all along and
    // has to follow to learn of the file.
    for (const { open, follow, selected, ...next } of [await openPage(), other]) {
      const thread = await open();
      await follow(thread);
      expect([card(), selected(thread)?.isLarge]).toEqual(["Отчёт.pdf", true]);
      const { file, attachmentRevision } = await next.outgoing(thread, selected(thread) ?? expect.fail());
      // A large file does not travel as a File object; the message names it by the revision of its
      // draft.
      expect([file, attachmentRevision]).toEqual([null, (await page.large.draft.list("chat", "c1"))[0]?.revision]);
    }
    // The pane in the document now belongs to the other window, so the removal happens there and
    // the first page has to learn of it. The draft stays in the list without its arrow.
    press("#removeAttachment");
    await vi.waitFor(async () => expect(await list(page)).toEqual(["Отчёт.pdf"]));
    await page.follow(await page.open());
    expect(card()).toBeNull();
  });

  test("and a small one take turns, and both can be chosen again", async () => {
    const page = await openPage();
    const { choose, thread, openDrafts, stores } = page;
    await choose(thread, photo("Ладога.png"));
    await choose(thread, report());
    expect((await stores.archive.list(...place)).map((item) => item.name)).toEqual(["Ладога.png"]);
    await choose(thread, photo("Онега.png"));
    // The large draft is kept in its own list but is no longer selected, so there is no arrow.
    expect(await list(page)).toEqual(["Отчёт.pdf"]);

    await openDrafts(thread);
    const rows = () => [...document.querySelectorAll(".file-row span")].map((row) => row.textContent);
    // Archived files come first, then the large drafts, and Онега.png is missing because it is in
    // the composer.
    expect(rows()).toEqual(["Ладога.png · 0,0 МБ", "Отчёт.pdf · 16,0 МиБ"]);
    press("[data-select]");
    await vi.waitFor(() => expect(card()).toBe("Отчёт.pdf"));
    await vi.waitFor(() => expect(document.querySelector("dialog")?.open).toBe(false));
    // The small file has made way: it left the draft store and appears among the archived ones in
    // the next list.
    expect(await stores.files.read(...place)).toBeNull();

    await openDrafts(thread);
    expect(rows()).toEqual(["Ладога.png · 0,0 МБ", "Онега.png · 0,0 МБ", "Отчёт.pdf · 16,0 МиБ · выбрано"]);
    press("[data-remove]");
    // The last button of the question declines. The removal button becoming enabled again shows
    // that the draft survived, and the second question is then confirmed.
    press("[role=alertdialog] button:last-child");
    await vi.waitFor(() => press("[data-remove]:enabled"));
    press("[role=alertdialog] .danger");
    // Three rows become two, and the composer empties because the removed draft was the selected
    // one.
    await vi.waitFor(() => expect([rows().length, card()]).toEqual([2, null]));
    expect(notices).toEqual(["Черновик и его локальный файл удалены"]);
    document.querySelector("dialog")?.close();
  });

  test("that another one replaces while it is written does not come back", async () => {
    const page = await openPage();
    const first = page.choose(page.thread, report("Первый.pdf"));
    // The card is drawn while the file is still being written, so the second choice arrives in the
    // middle of the first.
    await vi.waitFor(() => expect(card()).toBe("Первый.pdf"));
    expect([await page.choose(page.thread, report("Второй.pdf")), await first]).toEqual([true, false]);
    // The unfinished first file leaves no draft behind; otherwise it would turn up in the list as
    // something to choose.
    expect([await list(page), notices]).toEqual([["→ Второй.pdf"], []]);
  });

  test("that finds no room says so, and is stored as soon as there is some", async () => {
    const page = await openPage();
    const { choose, thread, large } = page;
    // Twenty drafts fill the limit, so the report has no place although the disk has room.
    for (let count = 0; count < 20; count += 1)
      await large.draft.save("chat", "c1", new File(["x"], `${count}.pdf`), `r${count}`);
    expect(await choose(thread, report())).toBe(false);
    // The text content joins the message and the label of its button without a space.
    expect(document.querySelector("[data-part=refused]")?.textContent).toBe(
      "Сохранено 20 вложений. Сначала разберите прежние версии.Черновики вложений",
    );
    expect([notices, offers()]).toEqual([[], ["Черновики вложений"]]);
    press("[data-act=drafts]");
    await vi.waitFor(() => press("[data-remove]"));
    // it asks about the file above it
    expect(document.querySelector("[role=alertdialog]")?.previousElementSibling?.textContent).toContain("0.pdf");
    press("[role=alertdialog] .danger");
    // Still 19 while the dialog is open: the waiting file is not stored before the dialog closes.
    await vi.waitFor(async () => expect(await list(page)).toHaveLength(19));
    document.querySelector("dialog")?.close();
    // Closing the dialog starts the new attempt, and the report takes the freed place as the
    // selected draft.
    await vi.waitFor(async () => expect((await list(page)).at(-1)).toBe("→ Отчёт.pdf"));
    expect(offers()).toEqual([]);
  });

  test("that has changed on the disk makes way for the one before", async () => {
    const { choose, thread } = await openPage();
    await choose(thread, photo("Ладога.png"));
    expect(await choose(thread, changedReport())).toBe(false);
    // The unreadable file had already displaced Ладога.png, so the failure has to bring that one
    // back.
    await vi.waitFor(() => expect([card(), notices]).toEqual(["Ладога.png", ["Файл изменился. Выберите его снова."]]));
  });

  test("that has changed on the disk lets no text go alone, until it is chosen again or removed", async () => {
    const { choose, thread, selected, outgoing } = await openPage();
    const text = "Файл изменился. Выберите его снова.";
    expect(await choose(thread, changedReport())).toBe(false);
    // With no earlier file to return to, the card stays and carries the reason.
    expect([card(), document.querySelector("[data-part=changed]")?.textContent]).toEqual(["Отчёт.pdf", text]);
    const attachment = selected(thread);
    // If nothing were selected, this would be null rather than a promise and the expectation would
    // fail, so it also proves that the file still counts as chosen.
    await expect(attachment && outgoing(thread, attachment)).rejects.toThrow(text);
    expect(await choose(thread, report())).toBe(true);
    expect(document.querySelector("[data-part=changed]")).toBeNull();
  });
});

describe("earlier attachments", () => {
  test("can be chosen again, and are kept once", async () => {
    const { choose, thread, openDrafts, stores } = await openPage();
    // The second photo displaces the first, which is how an earlier attachment comes about.
    for (const title of ["Ладога.png", "Онега.png"]) await choose(thread, photo(title));
    await openDrafts(thread);
    expect(document.querySelector(".file-row span")?.textContent).toBe("Ладога.png · 0,0 МБ");
    press("[data-choose]");
    await vi.waitFor(() => expect(card()).toBe("Ладога.png"));
    expect(document.querySelector("dialog")?.open).toBe(false);
    await choose(thread, photo("Енисей.png"));
    // Ладога.png went from the archive to the composer and back again, yet it is listed once;
    // Онега.png was archived when Ладога.png took its place.
    expect((await stores.archive.list(...place)).map((item) => item.name)).toEqual(["Ладога.png", "Онега.png"]);

    await openDrafts(thread);
    press("[data-discard]");
    await vi.waitFor(() => press(".question [value=yes]"));
    await vi.waitFor(() => expect(document.querySelectorAll(".file-row")).toHaveLength(1));
  });

  test("fill the archive, and then nothing more is replaced", async () => {
    const { choose, thread, stores } = await openPage();
    // Filled directly through the store, which is quicker than making 21 choices.
    for (let count = 0; count < 20; count += 1)
      await stores.archive.save(...place, { file: photo(`${count}.png`), draftRevision: `r${count}` });
    await choose(thread, photo("Ладога.png"));
    // The first choice met an empty composer and needed no archive place. This one would have to
    // archive Ладога.png as a twenty-first, so it is refused and the composer keeps what it has.
    expect(await choose(thread, photo("Онега.png"))).toBe(false);
    const text = "Сохранено 20 прежних вложений. Выберите нужное перед новой записью.";
    expect([card(), notices]).toEqual(["Ладога.png", [text]]);
  });
});

describe("an interrupted recording", () => {
  /** Leaves a copy of this voice in the conversation. */
  async function interrupt(voice: ReturnType<typeof createVoiceRecoveryStore>, file: File): Promise<void> {
    const recording = await voice.start(...place);
    await recording.checkpoint(file);
    // Finishing ends the hold on the recording but leaves its copy, which is the state an
    // interrupted recording is found in.
    await recording.finish();
  }

  test("is none as long as another window goes on with it", async () => {
    // Voice and video are held by two pages that stay alive, so the third page must not offer what
    // is still being recorded.
    const voice = await (await openPage()).stores.voice.start(...place);
    const video = await (await openPage()).stores.video.start(...place);
    await voice.checkpoint(new File(["voice"], "a.webm", { type: "audio/webm" }));
    await video.checkpoint(new File(["video"], "a.webm", { type: "video/webm" }));
    await openPage();
    expect(offers()).toEqual([]);
    for (const recording of [voice, video]) await recording.finish();
    await openPage();
    // Two buttons for the voice, restore and delete, and one for the video.
    expect(offers()).toHaveLength(3);
  });

  test("of a voice goes into the composer, and its copy only then", async () => {
    const { voice } = (await openPage()).stores;
    await interrupt(voice, await recordVoice(1500));
    const { thread, choose, stores } = await openPage();
    expect(offers()).toEqual(["Восстановить незавершённое голосовое", "Удалить запись"]);
    await choose(thread, photo("Ладога.png"));

    const { save } = stores.files;
    let refused = 0;
    // A null result without an error also means not stored: the composer must keep its file and
    // the copy must survive.
    stores.files.save = async () => {
      refused += 1;
      return null;
    };
    press("[data-act=restoreVoice]");
    // The composer already holds a file, so restoring asks before replacing it.
    await vi.waitFor(() => press(".question [value=yes]"));
    await vi.waitFor(() => expect([refused, card()]).toEqual([1, "Ладога.png"]));
    // The copy is the last trace of the recording here; clearing it before the save succeeded
    // would lose the voice.
    expect(await stores.voice.read(...place)).not.toBeNull();

    stores.files.save = save;
    press("[data-act=restoreVoice]");
    await vi.waitFor(() => press(".question [value=yes]"));
    await vi.waitFor(() => expect([card(), offers()]).toEqual(["Голосовое сообщение.webm", []]));
    expect(await stores.voice.read(...place)).toBeNull();
  });

  test("of a voice makes room for the next one, and stays among the earlier attachments", async () => {
    const { voice } = (await openPage()).stores;
    await interrupt(voice, await recordVoice(1500));
    const { thread, stores, bindRecorder } = await openPage();
    bindRecorder(thread);
    press("#recordVoice");
    // Starting the recorder takes time, so the cancel button may appear late; cancelling shows
    // that the old copy was moved by the start and not by a finished recording.
    await vi.waitFor(() => press("[data-voice-cancel]"), 5000);
    await vi.waitFor(async () => expect([offers(), await stores.voice.read(...place)]).toEqual([[], null]));
    // The default turns an empty archive into a failed test instead of a type error.
    const [{ id } = expect.fail()] = await stores.archive.list(...place);
    const kept = await stores.archive.read(...place, id);
    expect(await durationOf(kept?.file as File)).toBeLessThan(3);
  });

  test.each(["restoreVoice", "dropVoice"])("that another window has taken is not offered for ever: %s", async (act) => {
    const other = createVoiceRecoveryStore(createOfflineStore({ name }));
    await interrupt(other, new File(["voice"], "a.webm", { type: "audio/webm" }));
    await openPage();
    // Taken away after the page has drawn its offer, so the button it still shows leads to
    // nothing.
    await other.clear(...place, (await other.read(...place))?.revision ?? "", await device.offlineEpoch());
    press(`[data-act=${act}]`);
    // Either button finds no copy and must take the offer away rather than leave one that fails at
    // each press.
    await vi.waitFor(() => expect(offers()).toEqual([]));
    expect(card()).toBeNull();
  });

  test("of a video is offered as soon as the camera has left it, and says so when the device has lost it", async () => {
    const { stores } = await openPage();
    const recording = await stores.video.start(...place);
    await recording.checkpoint(await recordVideo(1200));
    await recording.finish();
    // Tells the open page that the copy has changed, so the offer appears without opening the
    // conversation again.
    window.dispatchEvent(
      new CustomEvent("quilba-video-recovery-updated", { detail: { owner: me, scope: "chat", target: "c1" } }),
    );
    await vi.waitFor(() => expect(offers()).toEqual(["Восстановить сохранённую часть видео"]));
    const [bytes = ""] = await device.listSnapshots(me, "draft-attachment/video-recovery/chat/c1/data/");
    const kept = await device.loadSnapshot(me, bytes);
    // Removes the bytes but not the record that points to them, which gives a recording that is
    // known and cannot be read.
    await device.removeSnapshot(me, bytes);
    await openPage();
    expect(offers()).toEqual(["Видеозапись недоступна в хранилище", "Убрать недоступную резервную запись"]);

    // With the same bytes under the same key the recording is whole again, and a new page can
    // restore it.
    await device.saveBlobSnapshot(me, bytes, kept?.value as Blob);
    const page = await openPage();
    press("[data-act=restoreVideo]");
    await vi.waitFor(() => expect([card(), offers()]).toEqual(["video.webm", []]));
    expect(await page.stores.video.read(...place)).toBeNull();
  });
});

describe("a finished voice message", () => {
  const ready = "Запись готова. Нажмите стрелку для отправки.";
  const unsaved = "Не удалось сохранить запись. Не закрывайте приложение; повторите сохранение.";

  // A null save leaves the store as it is; otherwise the function replaces it, and the result must
  // be false while the card still shows the voice.
  for (const [what, save, expected] of [
    ["is ready to go", null, [ready]],
    [
      "that the device doesn't take stays in the composer",
      async () => Promise.reject(new Error()),
      ["Вложение пока не сохранено на устройстве. Не закрывайте экран.", unsaved],
    ],
  ] as const)
    test(what, async () => {
      const { selectRecordedVoice, thread, stores } = await openPage();
      if (save) stores.files.save = save;
      const file = new File(["voice"], "Голосовое сообщение.webm", { type: "audio/webm" });
      expect(await selectRecordedVoice(thread, file, { saved: Promise.resolve() })).toBe(save === null);
      expect([card(), notices]).toEqual(["Голосовое сообщение.webm", expected]);
    });

  test("is there once when the page is killed before it has removed the copy", async () => {
    const { selectRecordedVoice, thread, stores } = await openPage();
    const { token, checkpoint, finish } = await stores.voice.start(...place);
    const voice = await recordVoice(300);
    // The token ties the file in the composer to the copy it came from, and saved settles when
    // that copy is written.
    await selectRecordedVoice(thread, voice, { recording: token, saved: checkpoint(voice) });
    await finish();
    await openPage();
    // The copy is still on the device, but the next page recognises it as the recording already in
    // the composer and does not offer it twice.
    expect([card(), offers()]).toEqual(["Голосовое сообщение.webm", []]);
  });

  test("is offered no more when the worker has sent it for a killed page", async () => {
    const { stores, thread } = await openPage();
    const { token, checkpoint, finish } = await stores.voice.start(...place);
    await checkpoint(await recordVoice(300));
    await finish();
    const next = await openPage();
    expect(offers()).toHaveLength(2);
    // Records the departure under the token of the recording with a suffix, as a sending worker
    // would. Following must match it to the copy and withdraw both buttons.
    await clearFile(device, { owner: me, epoch: await device.offlineEpoch() }, thread.address, `${token}:sent`);
    await next.follow(next.thread);
    expect(offers()).toEqual([]);
  });

  test("that finds no place is offered from its copy", async () => {
    const { selectRecordedVoice, choose, thread, stores } = await openPage();
    await choose(thread, photo("Ладога.png"));
    // Ладога.png has to be archived before the voice can take its place, so this refusal leaves
    // the voice without one.
    stores.archive.save = async () => Promise.reject(new Error("Сохранено 20 прежних вложений."));
    const voice = await recordVoice(300);
    const saved = (await stores.voice.start(...place)).checkpoint(voice);
    expect(await selectRecordedVoice(thread, voice, { saved })).toBe(false);
    expect(notices).toEqual(["Сохранено 20 прежних вложений. Запись доступна в восстановлении."]);
    // The composer keeps its file, and the voice remains reachable through the copy that its
    // checkpoint wrote.
    expect([card(), offers()[0]]).toEqual(["Ладога.png", "Восстановить незавершённое голосовое"]);
  });
});
