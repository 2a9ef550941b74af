import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fill, html } from "./html";
import { partsOf } from "./parts";
import { keepTypingQuiet } from "./quiet-typing";

keepTypingQuiet();

let heard: string[] = [];
const find = partsOf(document);

/** Changes the lines as a form does: at once, and again when the device has answered. */
async function type(letters: number, ends = "Черновик сохранён"): Promise<void> {
  for (let letter = 0; letter < letters; letter++) {
    find("input").dispatchEvent(new Event("input", { bubbles: true }));
    find("form p").textContent = "Сохраняем черновик…";
    await vi.advanceTimersByTimeAsync(100);
    find("form p").textContent = ends;
    await vi.advanceTimersByTimeAsync(300);
  }
}

/** Reads like an assistive technology: what has changed in a live line. */
const listener = new MutationObserver((records) => {
  const lines = new Set(records.map(({ target }) => (target as HTMLElement).closest<HTMLElement>("[role=status]")));
  for (const line of lines)
    if (line?.textContent && line.ariaLive !== "off") heard.push(line.textContent.replace("\u200B", ""));
});

beforeEach(() => {
  vi.useFakeTimers();
  fill(
    document.body,
    html`<main><form><input><p role="status"></p><button type="button">Отправить</button></form></main>`,
  );
  heard = [];
  listener.observe(document.body, { childList: true, subtree: true });
});
afterEach(() => {
  vi.useRealTimers();
});

test("nothing is heard over one's typing, and a pause says once what is new", async () => {
  await type(14);
  expect(heard).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(heard).toEqual(["Черновик сохранён"]);
  // the same again is no news, neither when somebody goes on to the next field nor when he types on
  find("input").dispatchEvent(new Event("change", { bubbles: true }));
  find("form p").textContent = "Сохраняем черновик…";
  find("form p").textContent = "Черновик сохранён";
  await type(3);
  await vi.advanceTimersByTimeAsync(2000);
  expect(heard).toHaveLength(1);
  await type(1, "На устройстве нет места");
  await vi.advanceTimersByTimeAsync(2000);
  expect(heard.slice(1)).toEqual(["На устройстве нет места"]);
});

test("a press is answered at once, each time", async () => {
  await type(2);
  for (const _ of [1, 2]) {
    find("button").click();
    find("form p").textContent = "Добавьте вопрос";
    await vi.advanceTimersByTimeAsync(200);
  }
  expect(heard).toEqual(["Добавьте вопрос", "Добавьте вопрос"]);
});
