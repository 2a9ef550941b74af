/*
 * Drives the sound dialogs through their real controls and checks the status text, the shown
 * values and the engine behind them. Each test gets a new account and a new settings object, and
 * the helpers search whatever dialog is in the document. That is why the cleanup waits until the
 * dialog is gone before the next test starts. The cases cover custom files, a second window,
 * sections, the Android bridge, a changed account and a page without accounts.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { openDeviceSounds } from "./device-sound-dialog";
import { createQuilbaSounds } from "./notification-sounds";
import { createSectionSoundSettings } from "./section-sound-settings";
import { sineFile } from "./sound-testing";

let owner: string | null;
let settings: ReturnType<typeof createSectionSoundSettings>;

/**
 * Looks the element up at every call, because choosing another section replaces the whole panel
 * and an element kept from before would be detached.
 */
const find = <Kind extends HTMLElement>(selector: string) => document.querySelector(`dialog ${selector}`) as Kind;
const melody = () => find<HTMLSelectElement>(".tone select");
const status = () => find(".tone [role=status]").textContent;
const [choose, remove] = [".tone button", ".tone button + button"].map(
  (part) => () => find<HTMLButtonElement>(part),
) as [() => HTMLButtonElement, () => HTMLButtonElement];

function select(field: HTMLSelectElement, value: string): void {
  // Setting the value from a script fires no event, so the change has to be dispatched by hand.
  field.value = value;
  field.dispatchEvent(new Event("change", { bubbles: true }));
}

function give(file: File): void {
  // The files of an input can only be set to a FileList, and a DataTransfer is a way to get one.
  const files = new DataTransfer();
  files.items.add(file);
  const input = find<HTMLInputElement>(".tone input");
  input.files = files.files;
  input.dispatchEvent(new Event("change", { bubbles: true }));
}

beforeEach(() => {
  // Sounds are stored under the account's name, so a random one starts with default settings
  // although nothing is cleared between tests.
  owner = crypto.randomUUID();
  settings = createSectionSoundSettings({ getOwner: () => owner });
});
afterEach(async () => {
  // The settings close their dialog on this event, as they do when the user leaves the page.
  window.dispatchEvent(new Event("pagehide"));
  delete window.QuilbaDevice;
  await expect.poll(() => document.querySelector("dialog")).toBeNull();
});

test("an own file is chosen, left for a built-in melody, taken again and removed", async () => {
  settings.open();
  await expect.poll(() => choose().disabled).toBe(false);
  expect(remove().disabled).toBe(true);
  // The steps build on each other. The unreadable file leaves "classic" in place, and "custom" can
  // be chosen again after "pulse" because a built-in melody doesn't discard the saved file.
  for (const [act, said, chosen] of [
    [
      () => give(new File(["шум"], "a.mp3", { type: "audio/mpeg" })),
      "Этот аудиофайл не открывается на устройстве. Выберите другой.",
      "classic",
    ],
    [() => give(sineFile({ name: "Дождь.wav" })), "Сохранён свой файл: Дождь.wav", "custom"],
    [() => select(melody(), "pulse"), "Выбрана встроенная мелодия", "pulse"],
    [() => select(melody(), "custom"), "Выбран свой файл на этом устройстве", "custom"],
    [() => remove().click(), "Свой файл убран. Выбрана классическая мелодия.", "classic"],
  ] as const) {
    act();
    await expect.poll(status).toBe(said);
    expect([melody().value, settings.manager.forSection("chats").getMelody("message")]).toEqual([chosen, chosen]);
  }
  expect(melody().textContent).not.toContain("Свой файл");
});

test("whoever removes his file with the keyboard goes on at the melody", async () => {
  settings.open();
  await expect.poll(() => choose().disabled).toBe(false);
  give(sineFile());
  await expect.poll(() => remove().disabled).toBe(false);
  remove().focus();
  remove().click();
  await expect.poll(() => document.activeElement).toBe(melody());
});

test("what is chosen in one window holds in the other", async () => {
  const frame = document.createElement("iframe");
  document.body.append(frame);
  // The frame has a window of its own but shares the storage, so it acts as a second window of the
  // same account.
  const other = createSectionSoundSettings({ events: frame.contentWindow as Window, getOwner: () => owner }).manager;
  other.setOwner(owner);
  const engine = other.forSection("chats");
  settings.open();
  select(melody(), "pulse");
  find("[data-enabled]").click();
  await expect.poll(() => [engine.getMelody("message"), engine.enabled]).toEqual(["pulse", false]);
  other.destroy();
  frame.remove();
});

test("another section shows its own sounds", async () => {
  const dialog = settings.open();
  find<HTMLInputElement>("[data-volume=call]").value = "35";
  find("[data-volume=call]").dispatchEvent(new Event("input", { bubbles: true }));
  find("[data-enabled]").click();
  const section = dialog.querySelector("select") as HTMLSelectElement;
  const shown = () => [
    find<HTMLInputElement>("[data-volume=call]").value,
    find<HTMLInputElement>("[data-enabled]").checked,
  ];
  select(section, "beauty");
  // These are the defaults: the 35 and the switched-off sound belong to "chats" and must come back
  // on return.
  expect(shown()).toEqual(["80", true]);
  select(section, "chats");
  expect(shown()).toEqual(["35", false]);
  expect(settings.open()).toBe(dialog);
});

test("in the Android app a section leads to Android's own sounds", () => {
  const opened: string[][] = [];
  // Must be set before opening, because the dialog looks for the bridge once, while it is built.
  window.QuilbaDevice = { openSectionNotificationSettings: (...asked) => opened.push(asked) };
  const dialog = settings.open();
  select(dialog.querySelector("select") as HTMLSelectElement, "market");
  for (const button of dialog.querySelectorAll<HTMLElement>("[data-native-sound]")) button.click();
  expect(opened).toEqual([
    ["market", "calls"],
    ["market", "messages"],
  ]);
});

test("after a change of the account the first press closes the dialog and changes nothing", async () => {
  const before = owner;
  settings.open();
  // Only the answer of getOwner changes; nothing tells the manager or the open dialog, which must
  // notice at the next press.
  owner = "other";
  find("[data-enabled]").click();
  await expect.poll(() => document.querySelector("dialog")).toBeNull();
  // Going back to the first account shows whether the blocked click was stored after all.
  settings.manager.setOwner(before);
  expect(settings.manager.forSection("chats").enabled).toBe(true);
  owner = null;
  expect(settings.open).toThrow("Сначала войдите в QUILBA");
});

test("a page without accounts has the sounds of the device", async () => {
  const engine = createQuilbaSounds();
  const dialog = openDeviceSounds(engine);
  await expect.poll(() => choose().disabled).toBe(false);
  select(melody(), "gentle");
  await expect.poll(status).toBe("Выбрана встроенная мелодия");
  expect(engine.getMelody("message")).toBe("gentle");
  find("[data-close]").click();
  await expect.poll(() => dialog.isConnected).toBe(false);
  engine.destroy();
});
