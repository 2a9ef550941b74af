/*
 * Runs both ways of choosing a service's room against fake requests: the field in the form of a
 * new service, and the dialog for an existing one. The form tests hold each answer back and
 * release it in a chosen order, to show that late answers can't replace newer ones. The dialog
 * tests follow what is sent on saving, above all the version, and what the reader learns when a
 * save fails or stays unanswered.
 */
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { watchEditedForms } from "../kit/edited-forms";
import { elementOf, html } from "../kit/html";
import { bindNewServiceRoom, openServiceRoom, type ServiceRoomOptions } from "./service-room-ui";

beforeAll(watchEditedForms);
afterEach(() => {
  for (const dialog of document.querySelectorAll("dialog")) dialog.close();
  document.body.replaceChildren();
});

/** A form whose branches have these rooms. Each answer waits until it is let go. */
function openForm(rooms: Record<string, readonly string[]>) {
  // The first branch is preselected, so binding the form asks for its rooms at once. The submit
  // button has to be the first button in the form, since the binding looks it up that way; the
  // retry button is appended after it.
  const form = elementOf(html`<form>
    <select name="branch">${Object.keys(rooms).map((id) => html`<option value="${id}">${id}</option>`)}</select>
    <select name="room" disabled></select><p data-room-state></p><button disabled>Добавить</button></form>`) as HTMLFormElement;
  document.body.append(form);
  const field = (name: string) => form.elements.namedItem(name) as HTMLSelectElement;
  // Keyed by branch: a second request for the same branch replaces the resolver of the first.
  const waiting = new Map<string, (reply: unknown) => void>();
  const request = vi.fn(async (path: string) => {
    const branch = new URLSearchParams(path.split("?")[1]).get("branch") ?? "";
    return new Promise((resolve) => waiting.set(branch, resolve));
  });
  const binding = bindNewServiceRoom(form, "b1", request);
  return {
    form,
    binding,
    field,
    request,
    choose(branch: string) {
      field("branch").value = branch;
      // Setting a value from a script fires no event, so the change is announced by hand.
      field("branch").dispatchEvent(new Event("change"));
    },
    async answer(branch: string) {
      // The rooms are looked up when the answer is released, not when it was asked for, so a test
      // may change them in between.
      waiting.get(branch)?.({ rooms: (rooms[branch] ?? []).map((id) => ({ id, title: id })) });
      // Lets the promise callbacks of the form run before the test goes on.
      await new Promise((done) => setTimeout(done));
    },
    choices: () => [...field("room").options].map(({ value }) => value),
    state: () => form.querySelector("[data-room-state]")?.textContent,
    isOpen: () => !(form.querySelector("button") as HTMLButtonElement).disabled,
  };
}

test("only the rooms of the branch that was chosen last stand in the form", async () => {
  // Three loads are under way after the two choices: north from the binding, then south, then
  // west. Only the third is current, so the answer for south leaves the form locked.
  const { binding, choose, answer, choices, isOpen } = openForm({ north: ["a"], south: ["b"], west: [] });
  choose("south");
  choose("west");
  await answer("south");
  expect([binding.ready(), isOpen()]).toEqual([false, false]);
  await answer("west");
  await answer("north");
  // West has no rooms, which still opens the form with the single choice of no room. The late
  // answer for north changes nothing.
  expect([binding.ready(), isOpen(), choices()]).toEqual([true, true, [""]]);
});

test("a chosen room stays through a reload as long as it exists, and none is taken along to another branch", async () => {
  const rooms = { north: ["a", "b"], south: ["a"] };
  const { binding, field, choose, answer } = openForm(rooms);
  await answer("north");
  field("room").value = "b";
  void binding.reload();
  await answer("north");
  expect(field("room").value).toBe("b");
  // "b" no longer exists after this, so the reload falls back to no room.
  rooms.north = ["a"];
  void binding.reload();
  await answer("north");
  expect(field("room").value).toBe("");
  // Both branches have a room "a". Comparing ids alone would carry it over; it is dropped because
  // the loaded branch isn't the chosen one.
  field("room").value = "a";
  choose("south");
  await answer("south");
  expect(field("room").value).toBe("");
});

test("a form that comes back from the device gets its branch's rooms, and its own room", async () => {
  const { form, field, answer } = openForm({ north: ["a"], south: ["b", "c"] });
  field("branch").value = "south";
  // "c" isn't among the options yet, so the event carries it and the reload selects it once the
  // rooms of south are there.
  form.dispatchEvent(new CustomEvent("restored", { detail: { branch: "south", room: "c" } }));
  await answer("south");
  expect(field("room").value).toBe("c");
});

test("without a branch there is nothing to ask; what failed is tried again", async () => {
  const { state, isOpen, request, form } = openForm({});
  // An empty branch raises the message before any request is made, and the retry button appears as
  // after a failed load.
  await vi.waitFor(() => expect(state()).toBe("Сначала добавьте филиал"));
  expect([isOpen(), request.mock.calls]).toEqual([false, []]);
  expect((form.querySelector("[type=button]") as HTMLButtonElement).hidden).toBe(false);
});

const mapping = { mapping: { room: "a", version: 3 }, rooms: [{ id: "a", title: "Зал" }], canEdit: true };

async function openDialog(reply: object, saved: unknown = { ok: true }, options: Partial<ServiceRoomOptions> = {}) {
  // A call with a body is a save, one without is the reading of the mapping.
  const request = vi.fn(async (_: string, body?: object) => (body ? saved : { ...mapping, ...reply }));
  const dialog = await openServiceRoom({ request, business: "b1", service: "s1", ...options });
  const choice = dialog?.querySelector("select") as HTMLSelectElement;
  const save = dialog?.querySelector("[type=submit]") as HTMLButtonElement;
  return { request, dialog, choice, save };
}

test("a room that is gone can only be replaced", async () => {
  // The mapping still names room "a" while the list is empty. The dialog shows a disabled entry
  // for it and blocks saving until something else is chosen.
  const { request, dialog, choice, save } = await openDialog({ rooms: [], futureUnassigned: 3 });
  expect([choice.selectedOptions[0]?.text, save.disabled]).toEqual(["Текущий кабинет недоступен", true]);
  expect(dialog?.querySelector(".banner")?.textContent).toMatch(/^3 будущих записей/);
  choice.value = "";
  choice.dispatchEvent(new Event("change"));
  save.click();
  await vi.waitFor(() => expect(dialog?.isConnected).toBe(false));
  // No room is an empty string in the field but `null` in the request.
  expect(request).toHaveBeenLastCalledWith("service-room", { business: "b1", service: "s1", room: null, version: 3 });
});

test("who may not change it sees it; a save that nobody confirms keeps the dialog", async () => {
  const closed = await openDialog({ canEdit: false });
  expect([closed.choice.disabled, closed.save.disabled, closed.choice.value]).toEqual([true, true, "a"]);
  closed.dialog?.close();
  const onSaved = vi.fn();
  // The empty reply lacks `ok: true`, which counts as a failure even though the request itself
  // succeeded.
  const { dialog, save } = await openDialog({}, {}, { onSaved });
  save.click();
  const line = dialog?.querySelector("[role=alert]");
  await vi.waitFor(() => expect(line?.textContent).toBe("Сохранение кабинета не подтверждено"));
  expect([save.disabled, onSaved.mock.calls]).toEqual([false, []]);
});

test("whoever chooses again after a lost answer changes his own choice, not somebody else's", async () => {
  const { request, dialog, choice, save } = await openDialog({
    rooms: [...mapping.rooms, { id: "b", title: "Студия" }],
  });
  const choose = (room: string) => {
    choice.value = room;
    choice.dispatchEvent(new Event("change"));
    save.click();
  };
  // The opening read is already done, so this rejection meets the save of "b".
  request.mockRejectedValueOnce(new Error("Нет подтверждения"));
  choose("b");
  await vi.waitFor(() => expect(save.disabled).toBe(false));
  // The new choice differs from the unanswered one, so the mapping is read again first and takes
  // this reply. It shows "b" in place, hence the save builds on version 4 instead of 3.
  request.mockResolvedValueOnce({ ...mapping, mapping: { room: "b", version: 4 } });
  choose("");
  await vi.waitFor(() => expect(dialog?.isConnected).toBe(false));
  expect(request).toHaveBeenLastCalledWith("service-room", { business: "b1", service: "s1", room: null, version: 4 });
});

test("whoever has left the screen meanwhile sees no dialog", async () => {
  // The mapping is still requested; the screen is checked only after its answer.
  expect((await openDialog({}, {}, { isCurrent: () => false })).dialog).toBeUndefined();
});

test("whoever closes it without waiting for the answer hears that the change has failed", async () => {
  const onFailed = vi.fn();
  const { request, dialog, choice, save } = await openDialog({}, {}, { title: "Стрижка", onFailed });
  choice.value = "";
  let fail = (_: Error) => {};
  // Keeps the save pending until `fail` is called, by which time the dialog is closed and can't
  // show the error itself.
  request.mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  save.click();
  await page.getByRole("button", { name: "Закрыть" }).click();
  const question = page.getByRole("dialog", { name: "Закрыть, не дожидаясь ответа?" });
  await question.getByRole("button", { name: "Закрыть" }).click();
  await vi.waitFor(() => expect(dialog?.isConnected).toBe(false));
  fail(new Error("Нет связи."));
  await vi.waitFor(() => expect(onFailed).toHaveBeenCalledWith("Кабинет услуги «Стрижка»: Нет связи."));
});
