/*
 * Exercises the draft store and the archive together against a real IndexedDB database, with
 * several stores opened on it to stand for browser windows. Two draft stores and an archive act on
 * one conversation, while a separate device store activates the account and looks at the raw
 * records. Most checks compare two views: the ids that the archive lists and the bytes that remain
 * on the device. A file left behind without a record, or lost while a record still names it, shows
 * up as a difference between them.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type AttachmentArchive, createAttachmentArchive } from "./attachment-archive";
import { type AttachmentDraftStore, createAttachmentDraftStore } from "./attachment-draft";
import { createOfflineStore, type OfflineStore } from "./offline-store";

const chat = ["anna", "chat", "boris"] as const;
/**
 * These must equal what attachmentDraftPath and attachmentArchivePath build for `chat`, because
 * keptFiles looks only under them.
 */
const paths = { draft: "draft-attachment/chat/boris", archive: "attachment-archive/chat/boris" };
const full = "Сохранено 20 прежних вложений. Выберите нужное перед новой записью.";

let name = "";
let device: OfflineStore;
let here: AttachmentDraftStore;
let there: AttachmentDraftStore;
let archive: AttachmentArchive;

/** Every window has a device store of its own. */
const openWindow = () => createOfflineStore({ name });

beforeEach(async () => {
  name = `attachments-${crypto.randomUUID()}`;
  // The account has to be active before the other windows write: they share the database by its
  // name, so one activation serves all of them.
  device = openWindow();
  await device.activateOfflineOwner("anna");
  here = createAttachmentDraftStore(openWindow());
  there = createAttachmentDraftStore(openWindow());
  archive = createAttachmentArchive(openWindow());
});
afterEach(() => {
  // The deletion isn't awaited. A late one can't disturb the next test, which gets a database name
  // of its own.
  void deleteDB(name);
});

const photo = (text: string, title = `${text}.png`) => new File([text], title, { type: "image/png" });
const earlier = async () => (await archive.list(...chat)).map(({ id }) => id);
/** Every file on this device, in the order of its text. */
async function keptFiles(): Promise<string[]> {
  const all = [
    ...(await device.listSnapshots("anna", paths.draft)),
    ...(await device.listSnapshots("anna", paths.archive)),
  ];
  const values = await Promise.all(all.map(async (path) => (await device.loadSnapshot("anna", path))?.value));
  // The records under the same paths are plain objects, so the Blob filter leaves only the bytes.
  // Sorting makes the result independent of the paths at which they lie.
  return (await Promise.all(values.filter((value) => value instanceof Blob).map((file) => file.text()))).sort();
}

describe("the attachment of a conversation", () => {
  test("is there after a restart, and gone when it was sent", async () => {
    await here.save(...chat, photo("Ладога", `${"Л".repeat(301)}.png`), "r1");
    const draft = await there.read(...chat);
    // The size counts UTF-8 bytes: six Cyrillic letters of two bytes each make 12. The name of 305
    // characters is cut to 300, which loses the extension, while the type stays.
    expect(draft).toMatchObject({ revision: "r1", name: "Л".repeat(300), size: 12, uploaded: null });
    expect(draft?.file).toMatchObject({ name: "Л".repeat(300), type: "image/png" });
    expect(await draft?.file.text()).toBe("Ладога");

    expect(await here.clear(...chat, "r2")).toBe(false);
    expect(await here.uploaded(...chat, "r1", "file-1")).toBe(true);
    expect(await there.read(...chat)).toMatchObject({ uploaded: "file-1" });
    expect(await here.clear(...chat, "r1")).toBe(true);
    expect([await there.read(...chat), await keptFiles()]).toEqual([null, []]);
    // Clearing leaves a marker instead of an empty path. It has no blobPath, so
    // readAttachmentDraft takes it for no draft.
    expect((await device.loadSnapshot("anna", paths.draft))?.value).toEqual({ revision: "r1", cleared: true });
  });

  test("goes into the archive when another one takes its place, also one that another window chose", async () => {
    await here.save(...chat, photo("1"), "r1");
    await there.save(...chat, photo("2"), "r2");
    await here.save(...chat, photo("3"), "r3");
    // The window that saves r3 never saw r2. It still archives it, because the replaced draft is
    // read from the device within the write.
    expect(await earlier()).toEqual(["r1", "r2"]);
    expect(await archive.read(...chat, "r1")).toMatchObject({ name: "1.png", size: 1 });
    expect(await (await there.read(...chat))?.file.text()).toBe("3");
    expect(await keptFiles()).toEqual(["1", "2", "3"]);
    await here.clear(...chat, "r3");
    expect(await keptFiles()).toEqual(["1", "2"]);
  });

  test("loses no file when two windows choose at the same moment", async () => {
    const choose = (store: AttachmentDraftStore, letter: string) =>
      Promise.all([1, 2, 3, 4, 5].map((count) => store.save(...chat, photo(letter + count), letter + count)));
    await Promise.all([choose(here, "a"), choose(there, "b")]);
    expect(await keptFiles()).toEqual(["a1", "a2", "a3", "a4", "a5", "b1", "b2", "b3", "b4", "b5"]);
    // Ten files were chosen and the last one stands in the composer, so nine are in the archive,
    // well under its limit of 20.
    expect(await earlier()).toHaveLength(9);
  });

  test("chosen again from the archive, in turns and over restarts, makes no copies there", async () => {
    for (const id of ["r1", "r2", "r3"]) await here.save(...chat, photo(id), id);
    for (let turn = 0; turn < 30; turn += 1) {
      const id = turn % 2 ? "r1" : "r2";
      // the attachment that the composer shows after a restart is replaced first
      const draft = await there.read(...chat);
      // The first turn archives r3, which has no archiveId yet. Later drafts carry the id of the
      // item they came from, so save finds it there and adds nothing.
      if (draft) await archive.save(...chat, { ...draft, draftRevision: draft.revision });
      const item = await archive.read(...chat, id);
      if (item?.file instanceof File) await here.save(...chat, item.file, `turn-${turn}`, undefined, item.id);
    }
    expect(await earlier()).toEqual(["r1", "r2", "r3"]);
    // The last turn, 29, is odd and chooses r1. Its bytes therefore exist twice, once for the
    // archive and once for the draft.
    expect(await keptFiles()).toEqual(["r1", "r1", "r2", "r3"]);
  });

  test("stays when the archive is full, when the new file is too large and when the account has changed", async () => {
    // Saves 21 files: r20 stays in the composer and r0 to r19 fill the 20 places of the archive.
    for (let count = 0; count <= 20; count += 1) await here.save(...chat, photo(`${count}`), `r${count}`);
    const files = await keptFiles();
    await expect(here.save(...chat, photo("new"), "new")).rejects.toThrow(full);
    await expect(archive.save(...chat, { file: photo("new") })).rejects.toThrow(full);
    // Makes room, so that the next two saves fail for their own reasons and not because the
    // archive is full.
    await archive.remove(...chat, "r0");
    await expect(here.save(...chat, photo("x".repeat(15 * 1024 * 1024 + 1)), "new")).rejects.toThrow("не больше 15 МБ");
    // Epoch 7 isn't the current one, which stands for a changed account. The draft store answers
    // null here instead of throwing.
    expect(await here.save(...chat, photo("new"), "new", 7)).toBeNull();
    expect(await there.read(...chat)).toMatchObject({ revision: "r20" });
    expect(await keptFiles()).toEqual(files.filter((text) => text !== "0"));
  });
});

describe("the archive", () => {
  test("keeps an attachment once, under the name that the composer knows it by", async () => {
    const other = createAttachmentArchive(openWindow());
    const attachment = { file: photo("1"), draftRevision: "r1" };
    expect(await Promise.all([archive.save(...chat, attachment), other.save(...chat, attachment)])).toEqual([
      "r1",
      "r1",
    ]);
    // The archiveId goes before the draftRevision, so this finds r1 and doesn't add an item r7.
    expect(await archive.save(...chat, { ...attachment, archiveId: "r1", draftRevision: "r7" })).toBe("r1");
    // the draft from which the copy was made is replaced later
    await here.save(...chat, photo("1"), "r1");
    // The replaced draft r1 has the id of an archived item that has its own bytes. The archive
    // stays as it is and the draft's copy is dropped, which leaves a single "1".
    await here.save(...chat, photo("2"), "r2");
    expect([await earlier(), await keptFiles()]).toEqual([["r1"], ["1", "2"]]);
    expect(await archive.remove(...chat, "r1")).toBe(true);
    expect([await earlier(), await keptFiles(), await archive.read(...chat, "r1")]).toEqual([[], ["2"], null]);
  });

  test("remembers what only the server has, and refuses what nobody has", async () => {
    const file = { name: "Отчёт.pdf", type: "application/pdf", size: 5 };
    await archive.save(...chat, { file, uploaded: "file-1", draftRevision: "r1" });
    expect(await archive.read(...chat, "r1")).toMatchObject({ uploaded: "file-1", file });
    // With neither bytes nor a server name there is nothing to refer to, so no item is added. An
    // empty file is refused as well, by the size check.
    await expect(archive.save(...chat, { file })).rejects.toThrow("Не удалось сохранить предыдущее вложение");
    await expect(archive.save(...chat, { file: photo("") })).rejects.toThrow(
      "Предыдущее вложение должно быть не больше",
    );
    const late = archive.save(...chat, { file: photo("1") }, 7);
    // The archive rejects under a stale epoch, unlike the draft store, since its save has to
    // answer an id.
    await expect(late).rejects.toThrow("Не удалось сохранить предыдущее вложение");
    expect([await earlier(), await keptFiles()]).toEqual([["r1"], []]);
  });
});
