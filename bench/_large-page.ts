/*
 * Adds a file input to the page and publishes a `bench` object that times three ways to handle the
 * chosen file. Both seal and upload open the owner's repository within the measured time, while
 * plain goes straight to an address.
 */
import { createEncryptedUploadRepository } from "../src/large-files/encrypted-upload-repository";
import { createResumableUploader } from "../src/large-files/resumable-upload";
import * as offlineStore from "../src/store/offline-store";

/** Runs in the page of `large.ts`: sends a chosen file in the way of large files, and in one plain request. */

export interface LargeBench {
  /** Each function returns how many ms it took. */
  seal(owner: string): Promise<number>;
  upload(owner: string): Promise<number>;
  plain(address: string): Promise<number>;
}

/**
 * The file is saved by seal under this id and read back by upload, so seal has to come first, with
 * the same owner.
 */
const id = "bench-0123456789abcdef";
const input = document.body.appendChild(Object.assign(document.createElement("input"), { type: "file", id: "large" }));

const openRepository = async (owner: string) =>
  createEncryptedUploadRepository({ owner, epoch: await offlineStore.offlineEpoch() });

/**
 * Rejects if no file is chosen, even for upload, which ignores the file it is given here.
 */
async function timeOf(work: (file: File) => Promise<unknown>): Promise<number> {
  const file = input.files?.[0];
  if (!file) throw new Error("no file");
  const started = performance.now();
  await work(file);
  return performance.now() - started;
}

const bench: LargeBench = {
  seal: (owner) => timeOf(async (file) => (await openRepository(owner)).saveFile(id, file)),
  upload: (owner) =>
    timeOf(async () => {
      const repository = await openRepository(owner);
      const uploader = createResumableUploader({ owner, currentOwner: () => owner, ...repository });
      await uploader.upload(id, await repository.file(id), { verifyPublished: true });
    }),
  // With no-cors the page can't read the status, so an error reply also ends the measurement
  // normally; only a failed request rejects.
  plain: (address) => timeOf((file) => fetch(address, { method: "POST", mode: "no-cors", body: file })),
};
Object.assign(globalThis, { bench });
