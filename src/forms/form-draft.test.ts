/*
 * Runs `openFormDraft` through lost answers, refusals, clashing windows, a full device and a
 * change of account. Every call of `open` stands for another window or a reload: it gets a store
 * of its own, so what it finds must have come through the device and not from the memory of an
 * earlier form. The fake senders decide how `submit` ends, and the tests then look at the id, the
 * text and the versions that are left. Two forms clash only if both are opened before either of
 * them writes.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { ApiError, writeUnconfirmed } from "../kit/request-json";
import { fillDevice, useDevice } from "../store/store-testing";
import { type FormDraftOptions, openFormDraft } from "./form-draft";

interface Note {
  id: string;
  text: string;
  pending?: boolean;
}

/**
 * Serves as `read` for stored and for new content alike. `pending` survives only when true, so a
 * thawed note stored with `pending: false` comes back without the key, and `toEqual` can compare
 * it with a bare id and text.
 */
function readNote(value: unknown): Note {
  if (!isRecord(value) || textOf(value.text).length > 20) throw new Error("Проверьте текст");
  return { id: textOf(value.id), text: textOf(value.text), ...(value.pending === true && { pending: true }) };
}

const openDevice = useDevice();

/** Each has a device store of its own, as every window has. */
const open = (more: Partial<FormDraftOptions<Note>> = {}) =>
  openFormDraft<Note>({
    owner: "anna",
    scope: "group",
    target: "note-form",
    maxLength: 200,
    read: readNote,
    renew: (note) => ({ ...note, id: uuid() }),
    store: openDevice(),
    ...more,
  });

const ok = async () => "ok";
/**
 * A plain `Error` and no `ApiError`, so `sendingFailure` calls it unknown: `submit` then neither
 * thaws the form nor forgets the draft.
 */
const lost = async () => Promise.reject(new Error(writeUnconfirmed));
const refused =
  (status: number, code = "") =>
  async () =>
    Promise.reject(new ApiError("Нет", status, code));

for (const freezes of [false, true])
  test(`${freezes ? "a form that freezes" : "a form"} keeps its id until the server has answered for it`, async () => {
    const form = await open({ freezes });
    await form.save({ id: "one", text: "Привет" });
    await expect(form.submit({ id: "one", text: "Привет" }, lost)).rejects.toThrow(writeUnconfirmed);

    const reopened = await open({ freezes });
    expect(reopened.value).toMatchObject({ id: "one", text: "Привет" });
    expect(reopened.value?.pending === true).toBe(freezes);
    // Typing differs from the pending content, so the frozen form rejects it in `writeAs` before
    // anything is stored. The other form takes the new text under the old id.
    const typing = reopened.save({ id: "one", text: "Другое" });
    if (freezes) await expect(typing).rejects.toThrow("Сначала проверьте прежнюю отправку");
    else await typing;

    const send = vi.fn(ok);
    await reopened.submit(reopened.value as Note, send);
    expect(send).toHaveBeenCalledWith(expect.objectContaining({ id: "one", text: freezes ? "Привет" : "Другое" }));
    expect((await open()).value).toBeNull();
  });

test("a refusal gives the form back with its text and its id", async () => {
  const form = await open({ freezes: true });
  await expect(form.submit({ id: "one", text: "Привет" }, refused(403))).rejects.toThrow("Нет");
  await form.save({ id: "one", text: "Исправлено" });
  expect((await open()).value).toEqual({ id: "one", text: "Исправлено" });
  // somebody else is signed in, or too much was sent: that says nothing of this form
  for (const status of [401, 409, 429]) {
    // These statuses count as unknown, so the note stays pending. The next round still gets
    // through because it sends the very same content again.
    await expect(form.submit({ id: "one", text: "Исправлено" }, refused(status))).rejects.toThrow("Нет");
    await expect(form.save({ id: "one", text: "Ещё" })).rejects.toThrow("Сначала проверьте прежнюю отправку");
  }
});

test("a form whose id is used up goes on under another one", async () => {
  const onRenewed = vi.fn();
  const form = await open({ onRenewed, freezes: true });
  // The code is looked at before the status: a bare 409 would leave the form frozen, while this
  // one makes `submit` renew the id and thaw the note.
  await expect(form.submit({ id: "one", text: "Второй" }, refused(409, "request-taken"))).rejects.toThrow("Нет");
  const [renewed] = onRenewed.mock.lastCall as [Note];
  expect(renewed).toMatchObject({ text: "Второй", pending: false });
  expect(renewed.id).not.toBe("one");
  expect((await open()).value?.id).toBe(renewed.id);
});

test("what is typed while the form is on its way becomes the next thing to make", async () => {
  const onRenewed = vi.fn();
  const form = await open({ onRenewed });
  await form.submit({ id: "one", text: "Лыжи" }, async () => {
    // Not awaited here: `submit` itself waits for the newest change before it compares the kept
    // text with the sent one. They differ, so the draft is renewed instead of forgotten.
    void form.save({ id: "one", text: "Лыжи и сани" });
  });
  const left = (await open()).value;
  expect(left?.text).toBe("Лыжи и сани");
  expect(left?.id).not.toBe("one");
  expect(onRenewed).toHaveBeenCalledWith(left);
});

test("a second window's text stays as a version, and comes back with its own id", async () => {
  // Both windows have read an empty draft, so whichever writes second meets a revision that it
  // doesn't know.
  const [here, there] = [await open(), await open()];
  await here.save({ id: "one", text: "Здесь" });
  await expect(there.save({ id: "two", text: "Там" })).rejects.toThrow("В другом окне есть более новый черновик");
  // `flush` waits for the newest change, here the failed save, and so fails with the same error.
  await expect(there.flush()).rejects.toThrow("В другом окне есть более новый черновик");
  const [current, other] = await there.versions();
  expect([current?.value.text, other?.value.text]).toEqual(["Здесь", "Там"]);
  expect(await there.restore(other?.revision ?? "", current?.revision)).toEqual({ id: "two", text: "Там" });
  // Sending removes only the revision of this text. The one that `restore` has displaced is still
  // there for the next window.
  await there.submit({ id: "two", text: "Там" }, ok);
  expect((await open()).hasVersions).toBe(true);
});

test("a second window's text can go as it stands once the first one has sent its own", async () => {
  const [here, there] = [await open(), await open()];
  await here.save({ id: "one", text: "Здесь" });
  const submit = () => there.submit({ id: "two", text: "Там" }, ok);
  await expect(submit()).rejects.toThrow("В другом окне есть более новый черновик");
  const [, copy] = await there.versions();
  await expect(submit()).rejects.toThrow("В другом окне есть более новый черновик");
  // A repeated attempt with the same body reuses the revision of the kept version, so trying again
  // piles up no copies and a choice made from the list stays valid.
  expect((await there.versions())[1]).toEqual(copy);
  await here.submit({ id: "one", text: "Здесь" }, ok);
  expect(await submit()).toBe("ok");
  expect(await open()).toMatchObject({ value: null, hasVersions: false });
});

test("whoever sends means the text before him, and the other window's stays as a version", async () => {
  const [here, there] = [await open(), await open()];
  await here.save({ id: "one", text: "Здесь" });
  // The save inside fails with a conflict. `takeOver` then looks up its own text among the
  // versions and restores it over the other window's.
  await there.takeOver({ id: "two", text: "Там" });
  expect(await there.submit({ id: "two", text: "Там" }, async ({ id }) => id)).toBe("two");
  expect((await (await open()).versions()).map(({ value }) => value.text)).toEqual(["Здесь"]);
});

test("what was typed right before the form closed is safe, too", async () => {
  let isOpen = true;
  const form = await open({ isCurrent: () => isOpen });
  for (const text of ["Лыж", "Лыжи"]) void form.save({ id: "one", text });
  // Both saves are still queued. `change` checks only the account and not `isCurrent`, otherwise
  // closing would drop them; `flush` waits for the second, which runs after the first.
  isOpen = false;
  await form.flush();
  expect((await open()).value?.text).toBe("Лыжи");
});

for (const freezes of [false, true])
  test(`a device without room doesn't hold up ${freezes ? "a form that freezes" : "a form"}, and calls nothing a failure`, async () => {
    const form = await open({ freezes });
    await form.save({ id: "one", text: "При" });
    const clearUp = fillDevice();
    // Also frees the device when an expectation fails, so that later tests find room again.
    onTestFinished(clearUp);
    // An ordinary save reports the lack of room. Only a text on its way out may go on without
    // being stored, held by the form alone.
    await expect(form.save({ id: "one", text: "Привет" })).rejects.toThrow("full");
    const submit = (text: string, send: () => Promise<string>) =>
      form.submit({ id: "one", text }, async (note) => `${note.id}: ${note.text} ${await send()}`);
    await expect(submit("Привет", lost)).rejects.toThrow(writeUnconfirmed);
    // Sends the same text as the lost attempt, as a frozen form demands. The refusal then thaws it
    // in memory, though the device can't store that either.
    await expect(submit("Привет", refused(403))).rejects.toThrow("Нет");
    await form.takeOver({ id: "one", text: "Привет!" });
    expect(await submit("Привет!", ok)).toBe("one: Привет! ok");
    // `forget` empties the form's own copy before it turns to the device, so a failing deletion
    // can't bring the text back here.
    expect(form.value).toBeNull();

    // what stayed there has the id of what has arrived
    expect((await open()).value).toMatchObject({ id: "one", text: "При" });
    clearUp();
    await form.save({ id: "two", text: "Пока" });
    expect((await open()).value).toMatchObject({ id: "two", text: "Пока" });
  });

test("nothing is stored or sent for an account that has left", async () => {
  const form = await open();
  // Another window signs somebody else in. The open form notices at the start of its next change,
  // before `send` is reached.
  await openDevice().activateOfflineOwner("boris", undefined, true);
  const send = vi.fn(ok);
  await expect(form.submit({ id: "one", text: "Привет" }, send)).rejects.toThrow("Аккаунт изменился");
  expect(send).not.toHaveBeenCalled();
  await expect(open()).rejects.toThrow("Аккаунт изменился");
});
