/*
 * Checks that a kept large file opens for its own account and not for another, and that closing
 * the conversation also stops a file object handed out before.
 */
import { expect, test } from "vitest";
import { createThreadOfflineAccess } from "../worker/thread-offline-access";
import { createLargeFileDevice, largeBytes } from "./large-files-testing";
import { createLocalLargeAttachmentAccess } from "./local-large-attachment-access";

const fields = "scope=chat&target=boris";
const url = new URL(`/api/chat-file?${fields}&message=m1`, location.origin);

test("a large file is given to its own account, until the conversation is closed", async () => {
  const { store, keep } = await createLargeFileDevice();
  await keep("m1");
  const { load } = createLocalLargeAttachmentAccess({ store });
  const found = await load(url, "anna");
  expect(found).toMatchObject({ owner: "anna", epoch: 0, file: { name: "Отпуск.mp4", size: largeBytes.length } });
  // Reads the range anew on each call, so that the same object can be tried before and after the
  // closing.
  const read = async () => new Uint8Array((await found?.file.slice(5, 9).arrayBuffer()) ?? []);
  expect(await read()).toEqual(largeBytes.slice(5, 9));
  expect(await load(url, "boris")).toBeNull();
  // The file of a note has the same path, so the extra field alone must lead to null.
  expect(await load(new URL(`${url}&note=n1`))).toBeNull();

  await createThreadOfflineAccess(store).reject("anna", new URL(`/api/thread?${fields}`, url), 0);
  await expect(read()).rejects.toThrow("Доступ к сохранённой переписке закрыт");
  await expect(load(url)).rejects.toThrow("Доступ к сохранённой переписке закрыт");
});
