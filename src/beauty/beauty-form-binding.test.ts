/*
 * Follows a text typed into a record form: kept on the device, taken up by the next form, offered
 * for a choice when it can't simply be put in, and dropped once the record has it. Each form from
 * openForm has a binding and a pendingId of its own, so they share their drafts through the stored
 * data, as windows do. Most of the work is asynchronous: a test awaits type before it opens the
 * next form, then waits for the status or a field to show what that form has found.
 */
import { expect, test, vi } from "vitest";
import { fill, html } from "../kit/html";
import { useDevice } from "../store/store-testing";
import { createBeautyFormBinding } from "./beauty-form-binding";
import { createBeautyFormDrafts } from "./beauty-form-drafts";
import type { CrmRecord } from "./crm-records";

/**
 * What one store has saved can be read through the next one, so a fresh call also proves that a
 * draft has really reached the device.
 */
const openDevice = useDevice();

/**
 * The id stays the same while version and phone vary, so two calls give two states of one record.
 */
const client = (version: number, phone = ""): CrmRecord => ({
  id: "vera",
  kind: "client",
  branch: "",
  version,
  isArchived: false,
  payload: { name: "Вера", phone },
});

/** The form of a client in a window of its own. */
function openForm(prior: CrmRecord | null = null, typed = "", records: CrmRecord[] = []) {
  const place = document.createElement("div");
  document.body.append(place);
  fill(
    place,
    html`<details><summary>Добавить</summary><form data-kind="client"><label>Имя<input name="name" value="${prior ? String(prior.payload.name) : ""}"></label>
      <label>Телефон<input name="phone" value="${prior ? String(prior.payload.phone ?? "") : ""}"></label>
      <p data-form-draft-status></p><div class="draft-offer"></div></form></details>`,
  );
  const form = place.querySelector("form") as HTMLFormElement;
  const field = form.elements.namedItem("name") as HTMLInputElement;
  const store = openDevice();
  const forms = createBeautyFormBinding({
    owner: "anna",
    // Looks the array up anew at each call: a test can push a record later and so let it arrive
    // while the form is open.
    find: (id) => records.find((record) => record.id === id),
    device: store,
    drafts: createBeautyFormDrafts(store),
  });
  forms.bind(form, { business: "salon", branch: "", prior });
  const binding = forms.forForm(form) as NonNullable<ReturnType<typeof forms.forForm>>;
  // Setting a value from a script fires no input event, so one is sent by hand. The flush then
  // waits for the keeping of the draft.
  const type = async (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event("input", { bubbles: true }));
    await binding.flush();
  };
  // Not awaited on purpose: the value is set and the event sent before openForm returns, thus
  // ahead of the asynchronous reading of drafts.
  if (typed) void type(typed);
  const status = () => form.querySelector("p")?.textContent;
  // Earlier forms stay in the document with buttons of the same words, so the last match is taken.
  // Hidden buttons are found as well.
  const button = (words: string) =>
    [...document.querySelectorAll("button")].findLast((one) => one.textContent === words);
  const phone = form.elements.namedItem("phone") as HTMLInputElement;
  return { binding, field, phone, type, status, button };
}

/**
 * The status says "сохранён" once somebody has typed or prepare has run, and "восстановлен" after
 * a draft has been filled in, which resets isTouched.
 */
const saved = "Черновик сохранён на этом устройстве";
const target = { business: "salon", branch: "", kind: "client", id: "vera", variant: "" } as const;
const restored = "Черновик восстановлен на этом устройстве";

test("what was typed comes back with the id under which it may have been sent, until the server has it", async () => {
  const first = openForm();
  await first.type("Марат");
  expect(first.status()).toBe(saved);
  const second = openForm();
  await vi.waitFor(() => expect(second.status()).toBe(restored));
  // The second form made a pendingId of its own, but filling in the draft replaces it. Sending
  // again therefore uses the id of the first attempt.
  expect([second.field.value, second.binding.pendingId]).toEqual(["Марат", first.binding.pendingId]);

  const { pendingId } = second.binding;
  await second.binding.confirmed(await second.binding.prepare());
  expect(second.binding.pendingId).not.toBe(pendingId);
  expect(await createBeautyFormDrafts(openDevice()).count("anna")).toBe(0);
});

test("a new record that has arrived without an answer is no draft any more; what was typed since is one", async () => {
  const first = openForm();
  await first.type("Марат");
  // The form has no field for bonus, yet the record must count as the one that was typed.
  const record = { ...client(1), id: first.binding.pendingId, payload: { name: "Марат", phone: "", bonus: 0 } };
  // Something stands under the pending id, but with the name "Мара": that isn't what was typed, so
  // the draft is taken up and not cleared.
  const late = openForm(null, "", [{ ...record, payload: { name: "Мара", phone: "" } }]);
  await vi.waitFor(() => expect(late.field.value).toBe("Марат"));
  expect(late.binding.hasArrived()).toBe(false);

  // Empty while the form opens, so the draft is restored. The push below then turns hasArrived to
  // true without another opening.
  const records: CrmRecord[] = [];
  const early = openForm(null, "", records);
  await vi.waitFor(() => expect(early.field.value).toBe("Марат"));
  records.push(record);
  expect(early.binding.hasArrived()).toBe(true);

  // Here the record is known from the start: takeUpNewest clears the draft as arrived and leaves
  // the new form empty.
  const next = openForm(null, "", records);
  await next.binding.flush();
  expect(next.field.value).toBe("");
  expect(await createBeautyFormDrafts(openDevice()).count("anna")).toBe(0);
});

test("a save in one window holds up no other, and what each has typed stays", async () => {
  // Both open before anything is typed, so neither takes up the text of the other, and each keeps
  // a draft of its own.
  const [here, there] = [openForm(), openForm()];
  await here.type("Марат");
  await there.type("Вера");
  await here.binding.confirmed(await here.binding.prepare());
  await there.type("Вера Ким");
  const token = await there.binding.prepare();

  // A third form takes up the text while its token is still out. Confirming under that token must
  // work all the same.
  const third = openForm();
  await vi.waitFor(() => expect(third.field.value).toBe("Вера Ким"));
  expect(await there.binding.confirmed(token)).toBe(true);
});

test("of two texts for one form the older one is a press away", async () => {
  const [here, there] = [openForm(), openForm()];
  await here.type("Марат");
  await there.type("Вера");
  const third = openForm();
  // The newest text, "Вера", goes into the form by itself, so one copy is left to count.
  await vi.waitFor(() => expect(third.button("Отдельные копии черновиков (1)")?.hidden).toBe(false));
  third.button("Отдельные копии черновиков (1)")?.click();
  third.button("Восстановить")?.click();
  await vi.waitFor(() => expect(third.field.value).toBe("Марат"));
  await vi.waitFor(() => expect(document.querySelector("dialog li")).toBeNull());
  // Still one: the texts have changed places, and "Вера" is now the copy.
  expect(third.button("Отдельные копии черновиков (1)")?.hidden).toBe(false);
});

test("who writes before the draft is read keeps his words, and nothing is sent until he has chosen", async () => {
  await openForm().type("Марат");
  const { binding, field, status, button } = openForm(null, "Вера");
  // Both drafts have base version 0, so this is the message about new input and not the one about
  // a changed record.
  await vi.waitFor(() => expect(status()).toBe("Есть сохранённый черновик. Ваш новый ввод не заменён."));
  expect(field.value).toBe("Вера");
  // prepare stores the form before it throws, so the refusal loses nothing. toThrow compares only
  // this part of the longer message.
  await expect(binding.prepare()).rejects.toThrow("Черновик требует восстановления.");
  button("Продолжить с текущими данными")?.click();
  await expect(binding.prepare()).resolves.toBeTruthy();
  expect(await createBeautyFormDrafts(openDevice()).count("anna")).toBe(1);
});

test("a draft of an older version of the record is shown apart", async () => {
  await openForm(client(1)).type("Вера Ким");
  const same = openForm(client(1));
  await vi.waitFor(() => expect(same.field.value).toBe("Вера Ким"));
  // The draft has base version 1 and the record is at 2, so it is offered and the field keeps the
  // name of the record.
  const newer = openForm(client(2));
  await vi.waitFor(() => expect(newer.status()).toBe("Запись изменилась. Старый черновик сохранён отдельно."));
  expect(newer.field.value).toBe("Вера");
});

test("an older draft gives back what was typed in it, and leaves what a colleague has changed since", async () => {
  // The draft differs from what its form had shown in the name alone. Laid over version 2 it gives
  // "Вера Ким" with the phone "21-77"; the old "11-22" was never typed.
  await openForm(client(1, "11-22")).type("Вера Ким");
  const newer = openForm(client(2, "21-77"));
  await vi.waitFor(() => expect(newer.status()).toContain("Запись изменилась."));
  newer.button("Посмотреть старый черновик")?.click();
  newer.button("Восстановить")?.click();
  await vi.waitFor(() => expect(newer.field.value).toBe("Вера Ким"));
  expect(newer.phone.value).toBe("21-77");

  // from now on it is a draft of the newer record
  await newer.binding.prepare();
  // The draft was stored again with base version 2, which equals that of this record, so it comes
  // back without a question.
  const reopened = openForm(client(2, "21-77"));
  await vi.waitFor(() => expect(reopened.status()).toBe(restored));
  expect([reopened.field.value, reopened.phone.value]).toEqual(["Вера Ким", "21-77"]);
  // the record has it since, and a third colleague has changed the number
  openForm({ ...client(4, "33-44"), payload: { name: "Вера Ким", phone: "33-44" } });
  await vi.waitFor(async () => expect(await createBeautyFormDrafts(openDevice()).count("anna")).toBe(0));
});

test("what a record has got from a page that was killed is no draft any more", async () => {
  await openForm(client(1)).type("Вера Ким");
  // The draft laid over version 2 changes nothing, so it is cleared and no offer makes prepare
  // throw. The one draft found below is what prepare has stored.
  const reopened = openForm({ ...client(2), payload: { name: "Вера Ким" } });
  await reopened.binding.prepare();
  expect(reopened.status()).toBe(saved);
  expect(await createBeautyFormDrafts(openDevice()).read("anna", target)).toHaveLength(1);
});

test("what somebody has emptied isn't offered to him again", async () => {
  const form = openForm();
  await form.type("Марат");
  // The form is back to what it showed and nothing was sent, so isWorthKeeping is false and the
  // draft goes.
  await form.type("");
  expect(await createBeautyFormDrafts(openDevice()).count("anna")).toBe(0);
});

test("what an older release has kept of a form is there, with the copies beside it", async () => {
  // earlier builds named the branch on the screen, also for records of the whole organisation
  const path = `draft/beauty-crm/${JSON.stringify(["salon", "north", "client", "vera", ""])}`;
  // Without shown, which is then read as empty: all the fields count as typed.
  const value = (name: string) => ({ pendingId: "p1", baseVersion: 1, fields: { name } });
  const copies = [{ id: "c1", value: value("Вера П."), updated: 4 }];
  await openDevice().saveSnapshot("anna", path, { token: "t1", value: value("Вера Петрова"), updated: 5 });
  await openDevice().saveSnapshot("anna", `${path}/recovery`, { entries: copies });
  // Two texts of one form count once, while read gives both, the current one before its copy.
  expect(await createBeautyFormDrafts(openDevice()).count("anna")).toBe(1);
  const drafts = await createBeautyFormDrafts(openDevice()).read("anna", target);
  expect(drafts.map(({ value: { fields } }) => fields.name)).toEqual(["Вера Петрова", "Вера П."]);
});

test("what was taken back after a lost answer comes back as it stood in the form", async () => {
  const first = openForm(client(1, "11-22"));
  await first.type("Вера Ким");
  // No event is needed here, since prepare reads the whole form itself.
  first.phone.value = "33-44";
  await first.binding.prepare();
  // The form looks unedited again, but after prepare neither value is certain to be the one in the
  // record. That difference alone keeps the draft, and with it "Вера" and "11-22" count as typed
  // when they are laid over the arrived "Вера Ким" and "33-44".
  first.phone.value = "11-22";
  await first.type("Вера");

  // it had arrived, and the page is gone
  const arrived = { ...client(2, "33-44"), payload: { name: "Вера Ким", phone: "33-44" } };
  const later = openForm(arrived);
  await vi.waitFor(() => expect(later.status()).toContain("Запись изменилась."));
  later.button("Посмотреть старый черновик")?.click();
  later.button("Восстановить")?.click();
  await vi.waitFor(() => expect([later.field.value, later.phone.value]).toEqual(["Вера", "11-22"]));
});

test("what was taken back is kept, also when the window has seen that the first text had arrived", async () => {
  const first = openForm(client(1));
  await first.type("Вера Ким");
  await first.binding.prepare();
  const arrived = { ...client(2), payload: { name: "Вера Ким", phone: "" } };
  // From here the form counts from version 2 with "Вера Ким", so typing "Вера" is a change of that
  // version. The later form has the same version and restores it unasked.
  await first.binding.follow(arrived);
  await first.type("Вера");

  const later = openForm(arrived);
  await vi.waitFor(() => expect(later.status()).toBe(restored));
  expect(later.field.value).toBe("Вера");
});
