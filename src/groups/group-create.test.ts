/*
 * Runs the draft of a new community through a lost answer and through two windows that write at
 * once. Each openForm call builds a separate form with its own requestId, but the forms of a test
 * use the same device, so one can find what another has saved. The id that is finally sent shows
 * which draft won.
 */
import { expect, test, vi } from "vitest";
import { fill, html } from "../kit/html";
import { useDevice } from "../store/store-testing";
import { bindGroupCreateDraft } from "./group-create-draft";
import { bindGroupDraftVersions } from "./group-draft-versions";

const openDevice = useDevice();

/** Opens the form in a window of its own. */
async function openForm(requestId: string) {
  const place = document.createElement("div");
  document.body.append(place);
  fill(
    place,
    html`<form><input type="hidden" name="requestId" value="${requestId}"><input name="title"><textarea name="description"></textarea><button type="submit"></button></form>`,
  );
  const form = place.querySelector("form") as HTMLFormElement;
  const tell = vi.fn();
  const draft = await bindGroupCreateDraft(form, { owner: "anna", store: openDevice(), tell });
  const field = (field: string) => form.elements.namedItem(field) as HTMLInputElement;
  return {
    form,
    draft,
    tell,
    field,
    async type(title: string) {
      // Forgets earlier messages, so that the wait below ends with the answer to this input and
      // not with an older one.
      tell.mockClear();
      field("title").value = title;
      form.dispatchEvent(new Event("input"));
      await vi.waitFor(() => expect(tell).toHaveBeenCalled());
      return tell.mock.lastCall?.[0] as string;
    },
  };
}

test("an unfinished community comes back with everything, also with the id that may have founded it", async () => {
  const first = await openForm("one");
  expect(await first.type("Лыжи")).toBe("Черновик группы сохранён на устройстве");
  // A rejected send stands for a lost answer: the community may exist, so the draft must stay,
  // with its id.
  const lost = new Error("Нет подтверждения от сервера.");
  await expect(first.draft.submit(() => Promise.reject(lost))).rejects.toBe(lost);

  const second = await openForm("two");
  expect(second.tell).toHaveBeenCalledWith("Черновик группы восстановлен");
  const send = vi.fn(async () => ({ id: "g" }));
  await second.draft.submit(send);
  // The second form started with the id "two", but the restored draft has put "one" in its place.
  expect(send).toHaveBeenCalledWith({ requestId: "one", title: "Лыжи", description: "" });
  // After a confirmed send nothing is restored, so the third form keeps the id it was built with.
  expect((await openForm("three")).field("requestId").value).toBe("three");
});

test("of two windows the later one is held up, and finds both texts", async () => {
  // Both forms are open before either is typed into; otherwise the second would simply restore the
  // text of the first.
  const [here, there] = [await openForm("one"), await openForm("two")];
  await here.type("Лыжи");
  expect(await there.type("Сани")).toContain("В другом окне есть более новый черновик");
  const send = vi.fn();
  await expect(there.draft.submit(send)).rejects.toThrow("В другом окне");
  expect(send).not.toHaveBeenCalled();

  bindGroupDraftVersions(there.form, there.draft, () => true);
  const press = (label: string) =>
    [...there.form.querySelectorAll("button")].find(({ textContent }) => textContent?.includes(label))?.click();
  press("Сохранённые версии");
  await vi.waitFor(() => expect(there.form.textContent).toContain("Выберите версию"));
  press("Восстановить эту версию");
  await vi.waitFor(() => expect(there.form.textContent).toContain("Версия восстановлена."));
  // The held-up text was the separate version, so restoring it brings "Сани" back into the form
  // and moves "Лыжи" into the list.
  expect(there.field("title").value).toBe("Сани");
  expect(there.form.querySelector("li b")?.textContent).toBe("Лыжи");
  // Restoring also ends the hold: the same submit that was refused above now goes through, under
  // the id "two".
  await there.draft.submit(send);
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ requestId: "two", title: "Сани" }));
});
