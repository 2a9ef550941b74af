/*
 * Wires the update button to a check that reports its outcome in the status line. A press runs
 * `answer`, `check`, `install` and `takeOver` in that order. Each of the first three hands back
 * the sentence to show, and a step that throws inside `check` is turned into a sentence by
 * `describeFailure`. One lifetime per check is shared by the listeners and the late status
 * changes, so that a run past its deadline can't overwrite the newer text.
 */
import { withDeadline } from "../kit/deadline";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { followWorker, requestActivation, shellActivationIdle, watchShellActivation } from "../worker/shell-activation";

export interface WebUpdateOptions {
  document?: Document;
  navigator?: { serviceWorker?: ServiceWorkerContainer; onLine: boolean };
  timeoutMs?: number;
  isIdle?: () => boolean;
}

const firstVisit = "Откройте сайт QUILBA с интернетом, затем повторите проверку.";
const notFetched = "Не удалось проверить обновление. Текущая версия сохранена. Проверьте интернет и повторите.";

/** Asks the worker to take over while the page is idle. Resolves once it has, or was given up. */
function takeOver(worker: ServiceWorker, isIdle: () => boolean, life: Lifetime): Promise<void> {
  return new Promise((resolve) => {
    const advance = () => {
      // A worker that is installed while the page is busy isn't asked yet; a later call of
      // `advance` tries again.
      if (worker.state === "installed" && isIdle()) requestActivation(worker);
      // "redundant" has to resolve as well, or a discarded worker would keep the caller waiting
      // until the deadline. The caller tells the two apart by the state.
      if (worker.state === "activated" || worker.state === "redundant") resolve();
    };
    life.own(followWorker(worker, advance));
  });
}

/** Tells the user what happens after a check that has failed. */
function describeFailure(registration: ServiceWorkerRegistration | undefined, error: unknown): string {
  // The state of the workers outranks the error: a check that hits the deadline during a download
  // reads as still loading. Without a registration the error's own message is shown, such as
  // `firstVisit`.
  if (registration?.waiting?.state === "installed")
    return "Обновление загружено и ожидает включения. Повторите проверку позже.";
  if (registration?.installing && ["installing", "installed", "activating"].includes(registration.installing.state))
    return "Обновление ещё загружается. Повторите проверку позже.";
  return messageOf(error, "Не удалось проверить обновление. Повторите позже.");
}

/** The button that looks for a new release of the web app, installs it and asks it to take over. */
export function bindWebUpdate({
  document: page = document,
  navigator: browser = navigator,
  timeoutMs = 15_000,
  isIdle = shellActivationIdle,
}: WebUpdateOptions = {}): void {
  const button = page.querySelector<HTMLButtonElement>("#checkWebUpdate");
  const status = page.querySelector<HTMLElement>("#webUpdateStatus");
  const link = page.querySelector<HTMLElement>("#openWebVersion");
  if (!button || !status || button.dataset.bound) return;
  button.dataset.bound = "1";

  const showStatus = (text: string) => {
    status.textContent = text;
  };

  /** Installs the newest release and answers the text about it. Once `life` has ended, it shows nothing more. */
  async function install(registration: ServiceWorkerRegistration, life: Lifetime): Promise<string> {
    let found: ServiceWorker | null = null;
    // Listens before `update()` is called, since the event may fire before that promise settles.
    // By then the worker may have left both `installing` and `waiting`, and only `found` still
    // refers to it.
    life.listen(registration, "updatefound", () => {
      found = registration.installing;
    });
    watchShellActivation(registration);
    await registration.update().catch(() => {
      throw new Error(notFetched);
    });
    // The newest comes first. A worker left waiting by an earlier check is taken up here even when
    // this update finds nothing new.
    const worker = registration.installing ?? registration.waiting ?? found;
    if (!worker) return "Проверка завершена. Новая веб-версия не найдена.";
    if (!life.ended) showStatus("Обновление веб-версии устанавливается…");
    await takeOver(worker, isIdle, life);
    if (worker.state !== "activated") throw new Error("Обновление не установлено. Текущая версия сохранена.");
    if (link && !life.ended) link.hidden = false;
    return "Веб-версия обновлена. Можно открыть сайт.";
  }

  async function check(workers: ServiceWorkerContainer): Promise<string> {
    const life = createLifetime();
    // Kept outside `work` so that the catch block can still look at its workers when the deadline
    // passes.
    let registration: ServiceWorkerRegistration | undefined;
    const work = async () => {
      registration = await workers.getRegistration("/");
      if (!registration) throw new Error(firstVisit);
      return install(registration, life);
    };
    try {
      return await withDeadline(timeoutMs, work, () => new Error("Проверка не завершилась. Повторите позже."));
    } catch (error) {
      return describeFailure(registration, error);
    } finally {
      life.end();
    }
  }

  async function answer(): Promise<string> {
    if (!isIdle()) return "Завершите звонок или запись и сохраните выбранные файлы перед обновлением.";
    if (!browser.onLine) return "Нет интернета. Подключитесь и повторите проверку.";
    if (!browser.serviceWorker) return "Откройте сайт в Safari или Chrome для обновления веб-версии.";
    return check(browser.serviceWorker);
  }

  button.onclick = async (event) => {
    event.preventDefault();
    // Stays disabled until the answer is shown, so checks from this button don't overlap.
    if (button.disabled) return;
    button.disabled = true;
    if (link) link.hidden = true;
    showStatus("Проверяем обновление веб-версии…");
    showStatus(await answer());
    button.disabled = false;
  };
}
