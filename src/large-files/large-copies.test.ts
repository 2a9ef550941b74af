/*
 * Checks that large files kept in parts follow the same clean-up as small copies: by conversation,
 * on deletion, on expiry and after an interrupted removal. Each test keeps some files under
 * message names on a fresh device, runs the clean-up, and then reads the slots to see which
 * references survived.
 */
import { expect, test } from "vitest";
import { clearDeletedMessageCaches } from "../worker/deleted-message-cache";
import { noteExpiringFiles, removeEndedFiles } from "../worker/expiring-files";
import { rememberMessageAction } from "../worker/offline-message-marks";
import { createLargeChatCacheCleanup } from "./large-chat-cache-cleanup";
import { withLargeCopies } from "./large-copies";
import { createLargeFileDevice, largeBytes } from "./large-files-testing";

const fileOf = (message: string) => `/api/chat-file?message=${message}&scope=chat&target=boris`;
const thread = { scope: "chat", id: "boris" } as const;

test("clearing a conversation frees the large files too, but for what is starred or a draft as well", async () => {
  const { store, repository, keep } = await createLargeFileDevice();
  const [, drafted, starred] = [await keep("plain"), await keep("drafted"), await keep("starred")];
  await repository.retainFile(drafted, `draft:${drafted}`);
  await store.saveBlobSnapshot("anna", fileOf("photo"), new Blob(["photo"]));
  // Only the starred message is a favourite, so its file is the protected one in the plan below.
  const messages = ["plain", "drafted", "starred", "photo"].map((id) => ({ id, favorite: id === "starred" }));
  const { plan, clear } = createLargeChatCacheCleanup({ store, read: async () => ({ messages }) });

  const found = await plan("anna", 0, [thread]);
  const photo = "photo".length + 16;
  // Three entries are planned: plain, drafted and photo. The drafted file adds no bytes, as its
  // draft still holds it, so the sum is one large file plus 5 + 16 = 21 for the photo.
  expect(found).toMatchObject({ bytes: largeBytes.length + photo, heldFiles: 1, protectedFiles: 1, unknownFiles: 0 });
  expect(found.entries).toHaveLength(3);
  const cleared = await clear(found);
  // All three copies count as removed, although the drafted file keeps its bytes: it loses only
  // the reference of the history.
  expect(cleared).toMatchObject({ removed: 3, bytes: found.bytes, retainedForReferences: 1 });
  const left = await repository.slots();
  expect(Object.keys(left)).toHaveLength(2);
  expect([left[drafted]?.references, left[starred]?.references]).toEqual([[`draft:${drafted}`], ["history:starred"]]);
  expect((await plan("anna", 0, [thread])).entries).toEqual([]);
});

test("a large file goes with its message: deleted or expired", async () => {
  const device = await createLargeFileDevice();
  const { identity, repository, keep } = device;
  const store = withLargeCopies(device.store);
  for (const message of ["deleted", "expired", "left"]) await keep(message);
  const messages = ["deleted", "unknown"];
  const gone = { ...identity, scope: "chat", target: "boris", messages, confirmed: true };
  const [one, other] = await Promise.all([
    // the page and the worker notice the deletion at the same time
    clearDeletedMessageCaches({ ...gone, store }),
    clearDeletedMessageCaches({ ...gone, store }),
  ]);
  // Only one of the two calls may count the file, and the message without a copy adds nothing.
  expect(one.removed + other.removed).toBe(1);
  // The ends are 1 for "expired" and 2 for "left", so a clean-up at time 1 takes the first and
  // spares the second.
  const ends = ["expired", "left"].map((message, index) => [fileOf(message), index + 1] as const);
  await noteExpiringFiles(store, identity, new Map(ends));
  await removeEndedFiles(store, identity, 1);
  expect(Object.values(await repository.slots()).map(({ references }) => references)).toEqual([["history:left"]]);
});

test("what could not be removed with its message is found again", async () => {
  const { store, identity, history, repository, keep } = await createLargeFileDevice();
  for (const message of ["hidden", "interrupted", "left"]) await keep(message);
  // Records the hiding without removing the file, as if the clean-up after it had never run.
  await rememberMessageAction(store, {
    ...identity,
    scope: "chat",
    target: "boris",
    message: "hidden",
    action: "hide",
  });
  const note = `large-history${fileOf("interrupted")}`;
  // Marks the note as if an eviction had begun and then stopped halfway.
  await store.updateSnapshot("anna", note, (old) => ({ ...(old as object), evicting: true }));
  await history.removeUnseen();
  expect(Object.values(await repository.slots()).map(({ references }) => references)).toEqual([["history:left"]]);
  expect(await store.listSnapshots("anna", "large-history")).toHaveLength(1);
});
