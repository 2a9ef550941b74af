/*
 * Clicks the update button in one situation after another and compares the status text that is
 * left at the end. Each case also checks that the button can be used again and that the link to
 * the site appears after a successful update alone. The fake worker's reaction to a message
 * decides how a waiting release ends.
 */
import { afterEach, expect, test } from "vitest";
import { bindWebUpdate } from "./web-update";

afterEach(() => document.body.replaceChildren());

class FakeWorker extends EventTarget {
  state = "installed";
  /** What the worker does when it is asked to take over. */
  constructor(private readonly answer: "activated" | "redundant" | null) {
    super();
  }
  /**
   * With null the worker stays "installed" and sends no event, as when another window holds the
   * takeover up. Otherwise the state changes before the event, so that a listener finds the new
   * one.
   */
  postMessage() {
    if (!this.answer) return;
    this.state = this.answer;
    this.dispatchEvent(new Event("statechange"));
  }
}

/**
 * A case names just what differs from the ordinary: online, idle, with a registration and no
 * waiting worker.
 */
interface Situation {
  worker?: FakeWorker;
  onLine?: boolean;
  isIdle?: boolean;
  isNew?: boolean;
}

const cases: [name: string, situation: Situation, status: string][] = [
  ["no new release", {}, "Проверка завершена. Новая веб-версия не найдена."],
  ["a new release", { worker: new FakeWorker("activated") }, "Веб-версия обновлена. Можно открыть сайт."],
  ["a spoilt one", { worker: new FakeWorker("redundant") }, "Обновление не установлено. Текущая версия сохранена."],
  [
    "another window is open",
    { worker: new FakeWorker(null) },
    "Обновление загружено и ожидает включения. Повторите проверку позже.",
  ],
  ["no network", { onLine: false }, "Нет интернета. Подключитесь и повторите проверку."],
  ["a first visit", { isNew: true }, "Откройте сайт QUILBA с интернетом, затем повторите проверку."],
  ["a recording", { isIdle: false }, "Завершите звонок или запись и сохраните выбранные файлы перед обновлением."],
];

for (const [name, { worker, onLine = true, isIdle = true, isNew = false }, status] of cases) {
  test(name, async () => {
    document.body.innerHTML =
      '<button id="checkWebUpdate"></button><p id="webUpdateStatus"></p><a id="openWebVersion" hidden></a>';
    // The waiting worker is there from the start, so `update` has nothing to do in these cases.
    const registration = Object.assign(new EventTarget(), {
      installing: null,
      waiting: worker ?? null,
      update: async () => {},
    });
    // Without a registration the site counts as not yet visited.
    const serviceWorker = { getRegistration: async () => (isNew ? undefined : registration) };
    bindWebUpdate({
      navigator: { onLine, serviceWorker: serviceWorker as unknown as ServiceWorkerContainer },
      isIdle: () => isIdle,
      timeoutMs: 50,
    });
    const button = document.querySelector<HTMLButtonElement>("#checkWebUpdate");
    button?.click();
    // The result comes some time after the click, and texts shown on the way to it are passed over
    // by the poll.
    await expect.poll(() => document.querySelector("#webUpdateStatus")?.textContent).toBe(status);
    expect(button?.disabled).toBe(false);
    expect(document.querySelector<HTMLElement>("#openWebVersion")?.hidden).toBe(name !== "a new release");
  });
}
