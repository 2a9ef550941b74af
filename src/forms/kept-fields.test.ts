import { expect, test, vi } from "vitest";
import { elementOf, html } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import { useDevice } from "../store/store-testing";
import { keepFields } from "./kept-fields";
import { offerVersions } from "./offer-versions";

const openDevice = useDevice();

/** In a window of its own. */
function openForm(typed = "") {
  const form = elementOf(html`<form><input name="text" value=""><p></p></form>`) as HTMLFormElement;
  document.body.append(form);
  const field = form.querySelector("input") as HTMLInputElement;
  const onSaved = vi.fn();
  const type = (text: string) => {
    field.value = text;
    form.dispatchEvent(new Event("input"));
  };
  const keeping = keepFields<{ text: string }>(form, {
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
    onSaved,
  });
  if (typed) type(typed);
  return { form, field, onSaved, type, keeping };
}

test("a form comes back as it was left, and an emptied one stays empty", async () => {
  const first = openForm();
  await first.keeping;
  first.type("Лыжи");
  await vi.waitFor(() => expect(first.onSaved).toHaveBeenCalledWith(undefined));
  const second = openForm();
  expect((await second.keeping).isRestored).toBe(true);
  expect(second.field.value).toBe("Лыжи");
  second.form.reset();
  await vi.waitFor(() => expect(second.onSaved).toHaveBeenCalled());
  const third = openForm();
  await third.keeping;
  expect(third.field.value).toBe("");
});

test("whoever writes before the kept text is there goes on with his own, and finds the other one", async () => {
  const first = openForm();
  await first.keeping;
  first.type("Лыжи");
  await vi.waitFor(() => expect(first.onSaved).toHaveBeenCalled());

  const early = openForm("Сани");
  const kept = await early.keeping;
  expect(early.field.value).toBe("Сани");
  await vi.waitFor(() => expect(early.onSaved).toHaveBeenCalledWith(undefined));
  expect((await kept.versions()).map(({ value }) => value.text)).toEqual(["Сани", "Лыжи"]);
  first.type("Лыжи и палки");
  await vi.waitFor(() => expect(first.onSaved).toHaveBeenLastCalledWith(expect.any(Error)));

  const status = early.form.querySelector("p") as HTMLElement;
  offerVersions({ status, kept, label: "Версии", title: "Версии заметки", nameOf: ({ text }) => text });
  early.form.querySelector("button")?.click();
  const rows = () => [...document.querySelectorAll("dialog li")];
  await vi.waitFor(() =>
    expect(rows().map((row) => row.querySelector("small")?.textContent)).toContain("Лыжи и палки"),
  );
  rows()
    .find(({ textContent }) => textContent?.includes("палки"))
    ?.querySelector("button")
    ?.click();
  await vi.waitFor(() => expect(status.textContent).toContain("Версия формы восстановлена."));
  expect(early.field.value).toBe("Лыжи и палки");
  expect((await kept.versions()).map(({ value }) => value.text)).toContain("Сани");
});
