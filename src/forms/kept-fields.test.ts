/*
 * Opens forms on one device and checks what of their text comes back, becomes a version or is
 * forgotten. `openForm` goes through `keepToldFields`, `openComment` through `keepRequest`. Owner
 * and target are fixed in both, so two forms from the same helper act like two windows with the
 * same draft. Saving goes on in the background: the tests wait for a status, a button or a
 * restored text before they take the next step.
 */
import { expect, test, vi } from "vitest";
import { hasUnsavedForm } from "../kit/edited-forms";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import { createUnfinishedForms } from "../store/unfinished-forms";
import { fillFields, readFields } from "./form-fields";
import { keepRequest } from "./kept-fields";
import { keepToldFields } from "./told-fields";

const openDevice = useDevice();

/** In a window of its own. */
function openForm(typed = "") {
  const form = elementOf(html`<form><input name="text" value=""><p></p></form>`) as HTMLFormElement;
  document.body.append(form);
  const field = form.querySelector("input") as HTMLInputElement;
  const status = form.querySelector("p") as HTMLElement;
  // Setting `value` fires no event, and it is the `input` event that has the text saved.
  const type = (text: string) => {
    field.value = text;
    form.dispatchEvent(new Event("input"));
  };
  const keeping = keepToldFields<{ text: string }>(form, {
    owner: "anna",
    scope: "chat",
    target: "note",
    maxLength: 100,
    store: openDevice(),
    read: (value) => ({ text: isRecord(value) ? textOf(value.text) : "" }),
    renew: (value) => value,
    valuesOf: () => ({ text: field.value }),
    fillForm: (_, { text }) => {
      field.value = text;
    },
    status,
    saved: "Сохранено",
    restored: "Восстановлено",
    versions: "Версии",
    nameOf: ({ text }) => text,
  });
  // Nothing is awaited before this, so the text is there while the kept one is still being read.
  if (typed) type(typed);
  const tells = (text: string) => vi.waitFor(() => expect(status.textContent).toContain(text));
  return { form, field, type, keeping, tells };
}

test("a form comes back as it was left, and an emptied one stays empty", async () => {
  const first = openForm();
  await first.keeping;
  first.type("Лыжи");
  await first.tells("Сохранено");
  const second = openForm();
  expect((await second.keeping)?.isRestored).toBe(true);
  expect(second.field.value).toBe("Лыжи");
  await second.tells("Восстановлено");
  // The field goes back to its empty `value` attribute, and that emptiness is saved like a typed
  // text. Otherwise the third form would show "Лыжи" again.
  second.form.reset();
  await second.tells("Сохранено");
  const third = openForm();
  await third.keeping;
  expect(third.field.value).toBe("");
});

test("whoever writes before the kept text is there goes on with his own, and finds the other one", async () => {
  const first = openForm();
  await first.keeping;
  first.type("Лыжи");
  await first.tells("Сохранено");

  // "Сани" is typed before "Лыжи" has been read. It is the newer text, so it stays in the field
  // and becomes the current version, with "Лыжи" behind it.
  const early = openForm("Сани");
  const kept = await early.keeping;
  expect(early.field.value).toBe("Сани");
  await early.tells("Сохранено");
  const versions = async () => (await kept?.versions())?.map(({ value }) => value.text);
  expect(await versions()).toEqual(["Сани", "Лыжи"]);
  // Displacing an older text is no conflict, so nothing is offered here.
  expect(early.form.querySelector("button")).toBeNull();

  // This window still builds on "Лыжи", which "Сани" has displaced meanwhile. Its save ends in a
  // conflict: the text is kept as a version, and a button leads to the others.
  first.type("Лыжи и палки");
  await first.tells("В другом окне есть более новый черновик.");
  first.form.querySelector("button")?.click();
  const rows = () => [...document.querySelectorAll("dialog li")];
  await vi.waitFor(() => expect(rows().map((row) => row.querySelector("small")?.textContent)).toContain("Сани"));
  rows()
    .find(({ textContent }) => textContent?.includes("Сани"))
    ?.querySelector("button")
    ?.click();
  await first.tells("Версия формы восстановлена.");
  expect(first.field.value).toBe("Сани");
  // Restoring "Сани" doesn't cost the text that stood in the form before: it is still among the
  // versions.
  expect(await versions()).toContain("Лыжи и палки");
});

/** The form of a comment, in a window of its own. */
async function openComment(store: OfflineStore = openDevice()) {
  // `data-draft` says that the form keeps its own text, so closing it asks only while
  // `data-unkept` is set.
  const form = elementOf(
    html`<form data-draft><input type="hidden" name="requestId" value="${uuid()}"><textarea name="body"></textarea></form>`,
  ) as HTMLFormElement;
  document.body.append(form);
  const field = form.querySelector("textarea") as HTMLTextAreaElement;
  const draft = keepRequest<{ requestId: string; body: string }>(form, {
    owner: "anna",
    target: "comment",
    answers: true,
    maxLength: 100,
    store,
    read: (value) => value as { requestId: string; body: string },
    valuesOf: () => readFields(form) as { requestId: string; body: string },
    fillForm: (_, values) => fillFields(form, values),
  });
  // From here on the kept text stands in the form, and a test may compare `field.value` at once.
  await draft.opened;
  const type = (text: string) => {
    field.value = text;
    // The listener is on the form, so an event fired at the field has to bubble.
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };
  return { form, field, draft, type, button: () => form.querySelector("button") };
}

test("a text about something that others have taken away isn't kept, and closing its form asks", async () => {
  const { form, type, draft } = await openComment();
  type("Лыжи");
  // With `answers` set, a 404 makes `submit` forget the draft, mark the form as unkept and throw
  // the error on. The text then stands in this form alone.
  const gone = () => Promise.reject(new ApiError("Публикация недоступна.", 404));
  await expect(draft.submit(gone)).rejects.toThrow("Публикация недоступна.");
  expect(hasUnsavedForm(document)).toBe(true);
  form.remove();
  expect(await createUnfinishedForms(openDevice()).count("anna")).toBe(0);
  expect((await openComment()).field.value).toBe("");
});

test("a form that makes one thing offers what another window has left, also after its own text was sent", async () => {
  // Both are opened before anything is typed, so neither starts from a text of the other.
  const [one, other] = [await openComment(), await openComment()];
  one.type("Лыжи");
  await one.draft.submit(async () => undefined);
  one.type("Сани");
  // Each attempt opens one more form, until one of them finds "Сани" on the device.
  await vi.waitFor(async () => expect((await openComment()).field.value).toBe("Сани"));
  // "Сани" was saved after this window had opened, so "Коньки" runs into a conflict and becomes a
  // version beside it. That counts as kept: the form gets its button, and closing it needn't ask.
  other.type("Коньки");
  await vi.waitFor(() => expect(other.button()).toBeTruthy());
  expect(hasUnsavedForm(document)).toBe(false);
  await one.draft.submit(async () => undefined);

  // "Сани" was sent, so no text is current and the field starts empty. "Коньки" is left as a
  // version, and the button is there from the start.
  const next = await openComment();
  expect(next.field.value).toBe("");
  next.button()?.click();
  await vi.waitFor(() => expect(document.querySelector("dialog li small")?.textContent).toBe("Коньки"));
  document.querySelector<HTMLElement>("dialog li button")?.click();
  await vi.waitFor(() => expect(next.field.value).toBe("Коньки"));

  const full = await openComment({
    ...openDevice(),
    // A full device is no conflict: the text is nowhere but in the form, which is marked as unkept
    // in spite of `data-draft`.
    updateSnapshotPair: async () => Promise.reject(new DOMException("", "QuotaExceededError")),
  });
  full.type("Ледянки");
  await vi.waitFor(() => expect(hasUnsavedForm(document)).toBe(true));
});
