import { beforeEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { createModal } from "../shell/modal";
import { parseAccessExpiry } from "./group-access-panel";
import { openGroupReminderPanel } from "./group-reminder-panel";

const now = new Date(2026, 0, 15, 12).getTime();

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
  const past = reminder({ groupName: "Сани", expiresAt: now });
  const { state } = await open({ reminders: [reminder({}), past, reminder({ groupName: "Коньки", kind: "week" })] });
  expect(dialog.textContent).toContain("Лыжи");
  expect(dialog.textContent).not.toMatch(/Сани|Коньки/);
  state.me = { id: "boris", profile: null };
  window.dispatchEvent(new Event("quilba-account-context-changed"));
  expect(dialog.open).toBe(false);
  expect(dialog.textContent).not.toContain("Лыжи");
});

test("a reply of another form is told as a failure", async () => {
  await open({ reminders: Array(101).fill(reminder({})) });
  expect(dialog.textContent).toContain("Не удалось загрузить напоминания.");
});
