/*
 * Exercises the recovery copies of voice and video recordings on a device store that is opened
 * several times under one name, so that one part of a test acts as the recording page and another
 * as a page opened later. Starting a recording gives a handle that updates, keeps or removes its
 * copy, while any window can read or clear that copy by conversation and revision. The account
 * must be the active one. The last group checks that storing the finished file under the
 * recording's token takes the copy away.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createMessageQueue } from "../outbox/message-queue";
import { createAttachmentArchive } from "../store/attachment-archive";
import { createAttachmentDraftStore } from "../store/attachment-draft";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createVideoCaptureRecovery } from "./video-capture-recovery";
import { createVoiceRecoveryStore } from "./voice-recovery";

const chat = ["anna", "chat", "boris"] as const;

let name = "";
let device: OfflineStore;
/**
 * The video recovery reads its time from here, so a test can let ninety seconds pass without
 * waiting. The voice recovery gets no clock.
 */
let now = 1_000_000;
/** Every window has its own connection to the device store. */
const openWindow = () => {
  // The shared name is what lets one window see the copies made by another.
  const store = createOfflineStore({ name });
  return { voice: createVoiceRecoveryStore(store), video: createVideoCaptureRecovery(store, { clock: () => now }) };
};

beforeEach(async () => {
  // A new name gives every test an empty database, so nothing has to wait for the deletion of the
  // previous one.
  name = `recovery-${crypto.randomUUID()}`;
  device = createOfflineStore({ name });
  await device.activateOfflineOwner("anna");
});
afterEach(() => {
  void deleteDB(name);
});

const sound = (text: string) => new File([text], "voice.webm", { type: "audio/webm" });
const film = (size: number) => new File([new Uint8Array(size)], "video.webm", { type: "video/webm" });

/**
 * Counts the stored files of the account under this prefix, chosen attachments as well as recovery
 * copies. Snapshots with other values than a Blob, such as descriptions, are left out.
 */
async function keptFiles(): Promise<number> {
  const paths = await device.listSnapshots("anna", "draft-attachment/");
  const values = await Promise.all(paths.map(async (path) => (await device.loadSnapshot("anna", path))?.value));
  return values.filter((value) => value instanceof Blob).length;
}

describe("a voice message that is being recorded", () => {
  test("has one copy, which outlives the page and leaves the chosen photo alone", async () => {
    await createAttachmentDraftStore(device).save(...chat, new File(["photo"], "photo.png"), "r1");
    const recording = await openWindow().voice.start(...chat);
    for (const text of ["раз", "раз, два", "раз, два, три"]) expect(await recording.checkpoint(sound(text))).toBe(true);
    const { voice } = openWindow();
    const copy = await voice.read(...chat);
    expect(await copy?.file.text()).toBe("раз, два, три");
    expect(copy?.file).toMatchObject({ name: "voice.webm", type: "audio/webm" });
    // The photo and one voice copy: three checkpoints have replaced each other instead of adding
    // up.
    expect(await keptFiles()).toBe(2);
    expect(await createAttachmentArchive(device).list(...chat)).toEqual([]);
    expect(await createAttachmentDraftStore(device).read(...chat)).toMatchObject({ revision: "r1" });

    // A revision that isn't the stored one removes nothing, so a window that has read an older
    // copy can't delete a newer one.
    expect(await voice.clear(...chat, "older", 0)).toBe(false);
    expect(await voice.clear(...chat, copy?.revision ?? "", 0)).toBe(true);
    expect([await voice.read(...chat), await keptFiles()]).toEqual([null, 1]);
  });

  test("keeps the copy of an earlier one until it has its own", async () => {
    const { voice } = openWindow();
    const first = await voice.start(...chat);
    await first.checkpoint(sound("первая"));
    // Starting takes the place of the first recording at once, but its stored copy stays until the
    // second has something to store. Between the two, the first can neither update its copy nor
    // lose it.
    const second = await openWindow().voice.start(...chat);
    expect(await first.checkpoint(sound("первая, дальше"))).toBe(false);
    expect(await (await voice.read(...chat))?.file.text()).toBe("первая");
    await second.checkpoint(sound("вторая"));
    expect(await (await voice.read(...chat))?.file.text()).toBe("вторая");
    // The first recording no longer owns the place, so its discard must leave the copy of the
    // second alone.
    expect([await first.discard(), await keptFiles()]).toEqual([false, 1]);

    expect(await second.finish()).toMatchObject({ name: "voice.webm" });
    // The handle is closed by finish and answers without asking the store. Discard still works
    // after it, as the next line shows.
    expect(await second.checkpoint(sound("вторая, дальше"))).toBe(false);
    expect(await second.discard()).toBe(true);
    expect([await voice.read(...chat), await keptFiles()]).toEqual([null, 0]);
  });

  test("is refused without a place, a sound or its account", async () => {
    const { voice } = openWindow();
    await expect(voice.start("anna", "chat", "b".repeat(131))).rejects.toThrow("Неверная переписка");
    const recording = await voice.start(...chat);
    // One file is empty and the other is a video. Both are errors of the caller and throw, whereas
    // a lost place or account answers false.
    for (const file of [sound(""), film(5)])
      await expect(recording.checkpoint(file)).rejects.toThrow("Неверная голосовая запись");
    // The handle was opened for the previous account. Its late snapshot must not be written under
    // the new one, which the empty list at the end confirms.
    await device.activateOfflineOwner("boris", undefined, true);
    expect(await recording.checkpoint(sound("раз"))).toBe(false);
    await expect(voice.start(...chat)).rejects.toThrow("Аккаунт изменился");
    expect(await device.listSnapshots("boris", "")).toEqual([]);
  });
});

describe("a camera video that is being recorded", () => {
  test("has one copy, never a shorter one, and no other video begins before it is settled", async () => {
    const recording = await openWindow().video.start(...chat);
    const { video } = openWindow();
    await expect(video.start(...chat)).rejects.toThrow("В этой переписке уже начата видеозапись");
    // A snapshot of equal size is accepted, a smaller one is not: 600 after 600 passes, 599 is
    // refused. A film only grows, so less data means an older state.
    for (const size of [500, 600, 600]) expect(await recording.checkpoint(film(size))).toBe(true);
    await expect(recording.checkpoint(film(599))).rejects.toThrow("Более новая часть записи уже сохранена");
    expect(await keptFiles()).toBe(1);
    // With no checkpoint for 90,001 ms the recording counts as interrupted. The next one is still
    // refused, now because the 600 bytes left behind have to be restored or cleared first.
    now += 90_001;
    await expect(video.start(...chat)).rejects.toThrow("Сначала восстановите прежнюю незавершённую видеозапись");
    const copy = await video.read(...chat);
    expect(copy).toMatchObject({ name: "video.webm", size: 600, unavailable: false });
    expect(copy?.file).toMatchObject({ size: 600, type: "video/webm" });
    expect(await video.clear(...chat, copy?.revision ?? "", 0)).toBe(true);
    expect([await video.read(...chat), await keptFiles()]).toEqual([null, 0]);
    await video.start(...chat);
  });

  test("frees the conversation when it is over, also when its window was killed", async () => {
    const { video } = openWindow();
    const attached = await video.start(...chat);
    await attached.checkpoint(film(5));
    expect(await attached.finish()).toMatchObject({ size: 5 });
    expect(await attached.discard()).toBe(true);
    // Without a checkpoint there is no copy, so finish gives null and discard answers false. Both
    // still free the conversation, or the following start would be refused.
    expect(await (await video.start(...chat)).finish()).toBeNull();
    expect(await (await video.start(...chat)).discard()).toBe(false);
    await video.start(...chat);
    // The recording before this was neither finished nor discarded, as after a crash. It left no
    // copy, so here the passing of time alone is enough for another window to start.
    now += 90_001;
    const late = await openWindow().video.start(...chat);
    expect(await late.checkpoint(film(5))).toBe(true);
  });

  test("frees it at once when what an interrupted one has left was restored", async () => {
    const { video } = openWindow();
    const left = await video.start(...chat);
    await left.checkpoint(film(5));
    const copy = await left.finish();
    // The clock stands still in this test, so it is the clearing that frees the conversation and
    // not the ninety seconds.
    expect(await openWindow().video.clear(...chat, copy?.revision ?? "", 0)).toBe(true);
    expect(await (await video.start(...chat)).checkpoint(film(3))).toBe(true);
  });

  test("says so when the device has lost its copy", async () => {
    const { video } = openWindow();
    await (await video.start(...chat)).checkpoint(film(5));
    // Removes the bytes but not the description of the copy. Reading must then report a copy
    // without a file, and that remainder must still be clearable, or it would block the next
    // video.
    const [bytes = ""] = await device.listSnapshots("anna", "draft-attachment/video-recovery/chat/boris/data/");
    await device.removeSnapshot("anna", bytes);
    const copy = await video.read(...chat);
    expect(copy).toMatchObject({ file: null, unavailable: true });
    expect(await video.clear(...chat, copy?.revision ?? "", 0)).toBe(true);
  });
});

describe("a copy leaves in the moment in which its recording is stored", () => {
  const moves = [
    [
      "in the composer",
      (revision, epoch) => createAttachmentDraftStore(device).save(...chat, film(5), revision, epoch),
    ],
    [
      // the worker does so when the page is killed at the press
      "in the queue",
      (revision, epoch) =>
        createMessageQueue({ store: device }).enqueueNew({
          owner: "anna",
          epoch,
          scope: "chat",
          target: "boris",
          body: "",
          revision: `text-${revision}`,
          file: film(5),
          attachmentRevision: revision,
        }),
    ],
  ] as const satisfies [string, (revision: string, epoch: number) => Promise<unknown>][];

  // Both ways of storing are run with both kinds of recording. The stored file is a film even for
  // voice, since the copy is found by revision and not by content.
  for (const [place, store] of moves)
    for (const kind of ["voice", "video"] as const)
      test(`${place}: ${kind}`, async () => {
        const recorder = openWindow()[kind];
        const recording = await recorder.start(...chat);
        await recording.checkpoint(kind === "voice" ? sound("12345") : film(5));
        const epoch = await device.offlineEpoch();
        // neither a file that can't be stored takes the copy away nor another recording
        await store(`${recording.token}:1`, epoch + 1).catch(() => undefined);
        // This file is stored successfully, but under the token of another recording, so the copy
        // must survive it.
        await store("another:1", epoch);
        expect([(await recorder.read(...chat))?.file?.size, await recorder.count("anna")]).toEqual([5, 1]);
        const files = await keptFiles();
        // The copy was saved with the number 1 after the token and the file comes with 2. The part
        // before the colon decides that they belong together.
        expect(await store(`${recording.token}:2`, epoch)).not.toBeNull();
        expect([await recorder.read(...chat), await recorder.count("anna")]).toEqual([null, 0]);
        // in the composer there is a file instead
        expect(await keptFiles()).toBe(place === "in the queue" ? files - 1 : files);
        // the next one may begin at once
        expect(await (await openWindow()[kind].start(...chat)).finish()).toBeNull();
      });
});
