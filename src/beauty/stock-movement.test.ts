/*
 * Runs the real page, form and outbox against a pretended server, to show that a movement is
 * booked once and typed text survives. Each `openWindow` stands for a browser window; the windows
 * meet only through the device's store and through `applied`. A test sets `answer` before a press
 * to choose what the server does with it. `press` gives the message of a success or a failure
 * alike, so both are compared as plain text.
 */
import { beforeEach, expect, test } from "vitest";
import { hasUnsavedForm } from "../kit/edited-forms";
import { fill } from "../kit/html";
import { ApiError } from "../kit/request-json";
import { useDevice } from "../store/store-testing";
import { stockScreen } from "./stock-cards";
import { bindMovementForm } from "./stock-movement";
import { createStockOutbox } from "./stock-outbox";

const openDevice = useDevice();
/** The movements that the server has applied, by their ids. */
let applied: Map<string, string>;
/**
 * "lost" books the movement and then fails, so the form can't know that it went through.
 * "shortage" fails before booking, with the one code that the outbox takes as final.
 */
let answer: "yes" | "lost" | "shortage";
beforeEach(() => {
  applied = new Map();
  answer = "yes";
});

/** The stock page in a window of its own. */
async function openWindow(store = openDevice()) {
  const place = document.createElement("div");
  // `restore` gives up on a form that isn't connected to the document, so the page must be
  // attached before it is called.
  document.body.append(place);
  const paint = { id: "paint", title: "Краска", unit: "мл", kind: "consumable", balance: 0, allow_negative: false };
  fill(place, stockScreen({ title: "Верба", role: "owner", items: [paint], moves: [] }));
  const form = place.querySelector("#move") as HTMLFormElement;
  const movement = bindMovementForm(form, {
    owner: "anna",
    business: "salon",
    outbox: createStockOutbox({ store }),
    async send({ id, reason }) {
      if (answer === "shortage") throw new ApiError("Не хватает", 422, "stock_insufficient");
      // Keyed by id, as a repeat under the same id must not add a second entry.
      applied.set(id, reason);
      if (answer === "lost") throw new Error("Нет ответа");
      return { negative: false, balance: 1 };
    },
    tell: () => undefined,
    onSentElsewhere: () => undefined,
  });
  await movement.restore();
  const field = (id: string) => form.elements.namedItem(id) as HTMLInputElement;
  return {
    unfold: () => form.closest("details")?.setAttribute("open", ""),
    reason: () => field("reason").value,
    isOpen: () => !field("reason").disabled,
    type(reason: string) {
      field("quantity").value = "1";
      field("reason").value = reason;
      // Setting `value` from code fires no event, and without one the form would never save its
      // draft.
      form.dispatchEvent(new Event("input"));
    },
    press: () => movement.submit().catch(({ message }: Error) => message),
  };
}

const reasons = () => [...applied.values()];

test("a window whose movement has no answer lets no other one past, and nobody's text is lost", async () => {
  // Both windows open before anything is sent, so the second one has no idea of the first one's
  // movement until it presses.
  const [first, second] = [await openWindow(), await openWindow()];
  answer = "lost";
  first.type("Брак");
  await first.press();
  second.type("Пробник");
  expect(await second.press()).toBe("Сначала повторите неподтверждённое движение с прежними данными");
  // The refused press put the waiting movement into the second form and locked it. "Пробник" is
  // still on the device as the draft, and comes back once "Брак" is confirmed.
  expect([second.reason(), second.isOpen()]).toEqual(["Брак", false]);
  answer = "yes";
  expect(await second.press()).toBe("Движение сохранено");
  expect([second.reason(), second.isOpen(), reasons()]).toEqual(["Пробник", true, ["Брак"]]);

  expect(await first.press()).toBe("Это движение уже отправлено.");
  expect([first.reason(), first.isOpen()]).toEqual(["Пробник", true]);
  await first.press();
  // The second window still holds the revision of the draft that the first one sent. The device
  // has that revision marked as cleared, so the form empties instead of booking it twice.
  expect(await second.press()).toBe("Это движение уже отправлено.");
  expect([second.reason(), reasons()]).toEqual(["", ["Брак", "Пробник"]]);
});

test("a refused movement comes back as it was changed since, and goes out under a new id", async () => {
  const page = await openWindow();
  answer = "shortage";
  page.type("Съёмка");
  expect([await page.press(), page.isOpen()]).toEqual(["Не хватает", true]);
  // The draft was cleared before sending, so this text comes from the refused entry in the slot.
  expect((await openWindow()).reason()).toBe("Съёмка");
  page.type("Съёмка, второй день");
  await page.press();
  answer = "yes";
  expect(await page.press()).toBe("Движение сохранено");
  expect((await openWindow()).reason()).toBe("");
  expect(reasons()).toEqual(["Съёмка, второй день"]);
});

test("a page that dies before the answer leaves no text that could be sent again", async () => {
  const dying = await openWindow();
  answer = "lost";
  dying.type("Брак");
  await dying.press();
  answer = "yes";
  const next = await openWindow();
  // Locked, because the slot still says pending: the text can only go out again under its old id.
  expect([next.reason(), next.isOpen()]).toEqual(["Брак", false]);
  await next.press();
  expect([(await openWindow()).reason(), reasons()]).toEqual(["", ["Брак"]]);
});

test("a movement that another window repeats in the same moment is booked once", async () => {
  answer = "lost";
  const first = await openWindow();
  first.type("Брак");
  await first.press();
  answer = "yes";
  let isFaster = false;
  const device = openDevice();
  const second = await openWindow({
    ...device,
    async loadSnapshot(owner, path) {
      const record = await device.loadSnapshot(owner, path);
      if (isFaster && path.startsWith("pending-send/")) {
        // Reset before the press, so that later reads of the slot by this window don't trigger
        // another one. The record is already loaded as pending, so the second window goes on to
        // send a movement that has just been confirmed.
        isFaster = false;
        expect(await first.press()).toBe("Движение сохранено");
      }
      return record;
    },
  });
  // Set only now, since opening a window reads the slot too and would use up the race.
  isFaster = true;
  expect(await second.press()).toBe("Движение сохранено");
  expect([isFaster, second.reason(), reasons()]).toEqual([false, "", ["Брак"]]);
});

test("whoever leaves a movement that the device couldn't keep is asked first", async () => {
  const device = openDevice();
  let isFull = true;
  const page = await openWindow({
    ...device,
    async updateSnapshot(...write) {
      if (isFull) throw new DOMException("full", "QuotaExceededError");
      return device.updateSnapshot(...write);
    },
  });
  page.unfold();
  page.type("Брак");
  await expect.poll(() => hasUnsavedForm(document)).toBe(true);
  isFull = false;
  // The text has to differ: `edited` skips text equal to the last one it tried to save, even if
  // that save failed.
  page.type("Брак, две банки");
  await expect.poll(() => hasUnsavedForm(document)).toBe(false);
});
