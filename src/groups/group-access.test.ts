/*
 * Checks how the end date of an access is parsed, which reminders are shown, and when the term
 * form counts as holding unsaved input. A new dialog element is made before each test, and the
 * panels open in it through createModal with a fake api. The parser and the reminder panel are
 * given a fixed time; the access panel gets none, so its test enters a term far ahead.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { hasUnsavedForm } from "../kit/edited-forms";
import { createModal } from "../shell/modal";
import { openGroupAccessPanel, parseAccessExpiry } from "./group-access-panel";
import { openGroupReminderPanel } from "./group-reminder-panel";

const members = ["anna", "boris", "vera"].map((id) => ({ id, name: id }));
// Vitest moves this call above the imports. That works because the factory touches `members` only
// inside readFresh, which runs after the constant is set.
vi.mock("../kit/fresh-read", () => ({
  readFresh: async () => ({ group: { owner: "anna" }, members, grants: [] }),
}));

const now = new Date(2026, 0, 15, 12).getTime();

// Date would roll 30 February 2026 over to 2 March, so days that do not exist must be refused
// rather than shifted. The last row equals `now` to the millisecond and is refused too: the end
// has to be later than now.
test.each([
  ["2026-12-31T23:59", null],
  ["2027-02-29T10:00", "Укажите существующую дату и время"],
  ["2026-02-30T10:00", "Укажите существующую дату и время"],
  ["2026-02-20", "Укажите дату и время окончания"],
  ["", "Укажите дату и время окончания"],
  ["2026-01-15T12:00", "Выберите будущую дату окончания"],
])("an access until %s", (value, fault) => {
  if (fault) expect(() => parseAccessExpiry(value, now)).toThrow(fault);
  else expect(parseAccessExpiry(value, now)).toBe(new Date(2026, 11, 31, 23, 59).getTime());
});

let dialog: HTMLDialogElement;
beforeEach(() => {
  dialog = document.createElement("dialog");
  const body = document.createElement("div");
  dialog.append(body);
  document.body.append(dialog);
  // Vitest runs the function returned here after the test, so no dialog stays behind for the next
  // one.
  return () => dialog.remove();
});

const reminder = (more: object) => ({
  id: "r",
  groupId: "g",
  groupName: "Лыжи",
  kind: "1day",
  expiresAt: now + 1,
  ...more,
});

async function open(reply: unknown) {
  const state = testState("anna");
  const api = vi.fn(async () => reply);
  const app = testApp({ state, api, modal: createModal(dialog, dialog.firstElementChild as HTMLElement) });
  await openGroupReminderPanel(app, { now: () => now });
  return { state, api };
}

test("only what ends soon is reminded of, and nothing stays for the next account", async () => {
  // Ending exactly at `now` counts as over, while the default row ends one millisecond later and
  // is shown.
  const past = reminder({ groupName: "Сани", expiresAt: now });
  const { state } = await open({ reminders: [reminder({}), past, reminder({ groupName: "Коньки", kind: "week" })] });
  expect(dialog.textContent).toContain("Лыжи");
  expect(dialog.textContent).not.toMatch(/Сани|Коньки/);
  // The account changes before the event is sent, so a listener already finds boris in the state.
  state.me = { id: "boris", profile: null };
  window.dispatchEvent(new Event("quilba-account-context-changed"));
  expect(dialog.open).toBe(false);
  expect(dialog.textContent).not.toContain("Лыжи");
});

test("a reply of another form is told as a failure", async () => {
  await open({ reminders: Array(101).fill(reminder({})) });
  expect(dialog.textContent).toContain("Не удалось загрузить напоминания.");
});

test("a term that is saved, or a look at another member, is nothing to lose", async () => {
  const api = async (_: string, body: unknown) => {
    const { member, expiresAt } = body as Record<string, unknown>;
    return { memberId: member, expiresAt };
  };
  const modal = createModal(dialog, dialog.firstElementChild as HTMLElement);
  await openGroupAccessPanel(testApp({ state: testState("anna"), api, modal }), "g");
  const [choice, end] = ["select", "input"].map((field) => dialog.querySelector(field)) as [
    HTMLSelectElement,
    HTMLInputElement,
  ];
  const choose = (member: string) => {
    choice.value = member;
    choice.dispatchEvent(new Event("change"));
  };
  choose("vera");
  expect(hasUnsavedForm(dialog)).toBe(false);
  // No event follows this assignment, so the check has to notice the changed value itself.
  end.value = "2090-01-01T10:00";
  expect(hasUnsavedForm(dialog)).toBe(true);
  dialog.querySelector("form")?.requestSubmit();
  await vi.waitFor(() => expect(dialog.textContent).toContain("Срок сохранён"));
  expect(hasUnsavedForm(dialog)).toBe(false);
  choose("boris");
  expect(hasUnsavedForm(dialog)).toBe(false);
});
