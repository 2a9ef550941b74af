/*
 * Checks the sweep in two stages. A table of single slots goes through the pure `planSweep` with a
 * fixed clock, and then `sweepLargeFiles` runs twice on a real store whose uploader has no
 * network. The second run differs only in its clock, so what disappears there does so because the
 * references have aged.
 */
import { deleteDB } from "idb";
import { afterEach, expect, test } from "vitest";
import { createOfflineStore } from "../store/offline-store";
import { createEncryptedUploadRepository } from "./encrypted-upload-repository";
import { planSweep, sweepLargeFiles } from "./large-file-sweep";
import type { FileSlot } from "./large-files";
import { createResumableUploader } from "./resumable-upload";

const hour = 3_600_000;
/**
 * Far above one hour, so a slot with the default `changed` of 0 counts as old and its references
 * are judged.
 */
const now = 100 * hour;
const slot = (references: string[], changed = 0): FileSlot => ({ generation: "", size: 1, references, changed });

// The last row needs the absolute difference: `now - changed` is minus two hours, which without
// `Math.abs` would count as young and keep the file.
test.each<[name: string, slot: FileSlot, released: string[], isRemoved: boolean]>([
  ["nobody needs it", slot([]), [], true],
  ["somebody does", slot(["draft:1"]), [], false],
  ["its holder has forgotten it", slot(["draft:2"]), ["draft:2"], true],
  ["one holder has, another one has not", slot(["queue:2", "draft:1"]), ["queue:2"], false],
  ["its holder can't tell", slot(["history:9"]), [], false],
  ["nobody knows the holder", slot(["other:1"]), [], false],
  ["it has just been stored, and may get its holder now", slot(["draft:2"], now - 1), [], false],
  ["nothing has ever named it", slot([], now - 1), [], true],
  ["it was stored before the clock went back", slot(["draft:2"], now + 2 * hour), ["draft:2"], true],
])("a file is judged: %s", (_name, file, released, isRemoved) => {
  // `history:` is left out, as after a holder that failed. The lookup then gives undefined instead
  // of false, so `history:9` isn't released.
  const needed = new Map([
    ["draft:", new Set(["draft:1"])],
    ["queue:", new Set(["queue:1"])],
  ]);
  expect(planSweep({ file }, needed, now)).toEqual({
    released: released.map((reference) => ({ id: "file", reference })),
    removed: isRemoved ? ["file"] : [],
  });
});

const name = `sweep-${crypto.randomUUID()}`;
afterEach(() => {
  void deleteDB(name);
  localStorage.clear();
});

test("what a killed page left behind frees its room, without a network too", async () => {
  const store = createOfflineStore({ name, ownerStorageKey: name });
  await store.activateOfflineOwner("anna");
  const epoch = await store.offlineEpoch();
  const repository = createEncryptedUploadRepository({ store, owner: "anna", epoch });
  const fetcher = async () => {
    throw new TypeError("Failed to fetch");
  };
  const uploader = createResumableUploader({ owner: "anna", currentOwner: () => "anna", ...repository, fetcher });
  const [left, needed, sent] = ["left", "needed", "sent"].map((word) => `${word}-0123456789abcdef`);
  for (const id of [left, needed, sent]) {
    await repository.saveFile(id ?? "", new File(["photo"], "Снимок.png"));
    await repository.retainFile(id ?? "", `draft:${id}`);
  }
  // An unfinished job makes the sweep ask the server to cancel, which fails here. The draft
  // reference is released all the same, but the slot stays.
  await repository.save("anna", sent ?? "", { owner: "anna", requestId: "request-0123456789", state: "uploading" });
  const nothing = async () => [];
  // An empty list is an answer, unlike a failure: it disowns every reference with that prefix.
  const holders = { "queue:": nothing, "history:": nothing, "draft:": async () => [`draft:${needed}`] };
  const later = () => Date.now() + 2 * hour;
  // By the real clock the references are only moments old, so nothing is released yet.
  await sweepLargeFiles({ owner: "anna", repository, uploader, holders });
  expect(Object.keys(await repository.slots())).toHaveLength(3);
  await sweepLargeFiles({ owner: "anna", repository, uploader, holders, now: later });
  // the third file stays until the server knows that it was given up
  expect(Object.keys(await repository.slots()).sort()).toEqual([needed, sent]);
});
