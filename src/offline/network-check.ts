/*
 * Adds a menu entry that opens a dialog and checks whether the server can be reached. The question
 * goes to the native shell if it offers the check, otherwise to the server's health page; both
 * answers take the same form and become one sentence. Two lifetimes are nested: one for the open
 * dialog, and within it one for each run, so closing the dialog also ends a running check. A
 * success marks the page as online again and announces it.
 */
import { announce } from "../kit/announce";
import { withDeadline } from "../kit/deadline";
import { isSavedCopy } from "../kit/fresh-read";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";

export interface NetworkCheckOptions {
  /** The menu to which the entry is added. */
  target: Element | null;
  document?: Document;
  events?: Window;
  device?: QuilbaDevice;
  fetcher?: Fetcher;
  /**
   * The limit for one whole run, whichever side is asked.
   */
  timeoutMs?: number;
}

const noConnection = "Не удалось связаться с сервером QUILBA через текущую сеть.";
/**
 * The keys are `unknown` because a category comes from outside and may be any value; one that
 * isn't listed finds nothing.
 */
const words = new Map<unknown, string>([
  ["dns_timeout", "DNS текущей сети не ответил вовремя. Соединение с сервером ещё не проверено."],
  ["dns_busy", "Предыдущие DNS-проверки ещё ожидают ответ сети. Повторите позже."],
  [
    "dns",
    "Не определяется адрес QUILBA (DNS). Wi-Fi может быть подключён, но адрес сайта недоступен через текущую сеть.",
  ],
  ["tls", "Ошибка защищённого соединения с QUILBA (TLS)."],
  ["timeout", "Сервер QUILBA не ответил вовремя."],
  ["connection", noConnection],
  ["response", "Сервер вернул неожиданный ответ."],
  ["busy", "Предыдущая проверка ещё выполняется. Повторите немного позже."],
]);

/** The result from the native shell or from the server's health page. Unknown categories get the general sentence. */
interface CheckResult {
  httpsOk: boolean;
  category?: unknown;
  status?: unknown;
}

/**
 * Success is decided before the category is looked at. For example, `httpsOk: false`, category
 * "http" and status 200 give "HTTP 200", which happens when the health page answers but doesn't
 * report `ok: true`.
 */
function describe({ httpsOk, category, status }: CheckResult): string {
  if (httpsOk) return "Соединение с сервером QUILBA работает.";
  if (category === "http") return `Сервер QUILBA вернул ошибку HTTP ${status ?? ""}.`;
  return words.get(category) ?? "Не удалось проверить соединение с QUILBA.";
}

/**
 * Only a literal `true` counts as success. A value that isn't a record becomes a failure without a
 * category, which gets the general sentence.
 */
const readResult = (value: unknown): CheckResult =>
  isRecord(value)
    ? { httpsOk: value.httpsOk === true, category: value.category, status: value.status }
    : { httpsOk: false };

/** The entry "Проверить соединение" and its dialog. A server that answers brings the page back online at once. */
export function mountNetworkCheck({
  target,
  document: page = document,
  events = window,
  device = events.QuilbaDevice,
  fetcher = (url, options) => fetch(url, options),
  timeoutMs = 25_000,
}: NetworkCheckOptions): HTMLElement | null {
  if (!target) return null;

  // Answers when the shell sends an event with the id of this question. The promise stays open if
  // no such event comes, so the caller must set a deadline.
  function askShell(bridge: QuilbaDevice, run: Lifetime): Promise<CheckResult> {
    const id = uuid();
    return new Promise((resolve) => {
      // Listens before asking, so that an answer sent during the call isn't missed.
      run.listen(events, "quilba-network-check", ({ detail }) => {
        if (isRecord(detail) && detail.requestId === id) resolve(readResult(detail.result));
      });
      bridge.requestNetworkCheck?.(id);
    });
  }

  async function askServer(run: Lifetime): Promise<CheckResult> {
    const request = new AbortController();
    // Ending the run aborts the request, be it after the deadline or when the dialog closes.
    run.own(() => request.abort());
    const { signal } = request;
    const response = await fetcher("/healthz", { credentials: "omit", cache: "no-store", signal });
    // A saved copy says nothing about the network, even if its content is `ok: true`.
    if (isSavedCopy(response)) return { httpsOk: false, category: "connection" };
    const health: unknown = await response.json();
    const httpsOk = response.ok && isRecord(health) && health.ok === true;
    // "reachable" has no sentence in `words` and needs none, because `describe` stops at
    // `httpsOk`.
    return { httpsOk, category: httpsOk ? "reachable" : "http", status: response.status };
  }

  function bringBack(): void {
    // Both flags are set before the announcement, so that a listener that reads them finds the new
    // state.
    events.__quilbaServerReachable = true;
    events.__quilbaNativeOffline = false;
    askDevice(device, "networkRestored");
    announce(events, "quilba-local-network", { offline: false });
  }

  function openDialog(): Lifetime {
    const life = createLifetime();
    const dialog = elementOf(html`<dialog class="sheet" aria-label="Соединение QUILBA">
      <h2>Соединение QUILBA</h2><p role="status"></p>
      <button class="primary" type="button">Проверить снова</button>
      <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`) as HTMLDialogElement;
    const [status] = dialog.getElementsByTagName("p");
    const [again, close] = dialog.getElementsByTagName("button");

    async function check(): Promise<void> {
      // The disabled button also serves as the lock against a second run in the same dialog.
      if (!status || !again || again.disabled) return;
      again.disabled = true;
      status.textContent = "Проверяем адрес сайта и защищённое соединение…";
      const run = createLifetime();
      life.own(run.end);
      let text: string;
      try {
        const isNative = typeof device?.requestNetworkCheck === "function";
        const answer = async () => (isNative ? askShell(device, run) : askServer(run));
        const late = () => new DOMException("", "TimeoutError");
        const result = await withDeadline(timeoutMs, answer, late);
        text = describe(result);
        // After the dialog is closed, a success that still arrives must not change the page's
        // state.
        if (result.httpsOk && !life.ended) bringBack();
      } catch (error) {
        // The name tells the deadline's own error from the others. A failed request, an aborted
        // one and a reply that isn't JSON all get the sentence for no connection.
        const isLate = error instanceof DOMException && error.name === "TimeoutError";
        text = isLate ? "Проверка не завершилась вовремя. Повторите позже." : noConnection;
      } finally {
        // Needed after a timeout too: otherwise the listener or the request would outlive its run.
        run.end();
      }
      // if the dialog was closed meanwhile, this changes only a removed element
      status.textContent = text;
      again.disabled = false;
    }

    if (again) again.onclick = check;
    if (close) close.onclick = () => dialog.close();
    // Every way of closing leads here, the Escape key as well as the button, so the cleanup hangs
    // on the event and not on the click.
    dialog.onclose = life.end;
    life.own(() => dialog.remove());
    // The dialog must be in the page first: `showModal` throws for an element that isn't
    // connected.
    page.body.append(dialog);
    dialog.showModal();
    void check();
    return life;
  }

  let open: Lifetime | null = null;
  const entry = elementOf(html`<button type="button" data-icon="globe">Проверить соединение</button>`);
  entry.onclick = () => {
    // An ended lifetime means that the dialog was closed, so a new one is built; while it is open,
    // further clicks do nothing.
    if (!open || open.ended) open = openDialog();
  };
  target.append(entry);
  return entry;
}
