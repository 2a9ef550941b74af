/*
 * Adds one line of text to the page and keeps it in step with the service worker registration and
 * the cached files. The build's description is read once at mounting; after that each event starts
 * a refresh, which looks up the registration anew, picks a status and writes it. Refreshes can
 * overlap, so one whose ticket is no longer current writes nothing. A failed refresh shows an
 * error status instead of rejecting.
 */
import { elementOf, html } from "../kit/html";
import { isRecord } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { inspectDemoShellCache } from "./demo-shell-cache-check";

/** Shows on the local review origins whether the review build's own shell is on this device. */

const origins = ["http://127.0.0.1:8769", "http://localhost:8769"];
const workerPath = "/demo-shell-sw.js";

/** The file in which the review build describes itself. */
interface DemoBuild {
  demoBuild: string;
  demoCacheName: string;
  demoCachePaths: string[];
}

export interface DemoShellStatusOptions {
  origin?: string;
  workers?: Pick<ServiceWorkerContainer, "getRegistration" | "addEventListener">;
  cacheStorage?: Pick<CacheStorage, "keys" | "open">;
  readBuild?: () => Promise<DemoBuild>;
}

type Status = "waiting" | "ready" | "partial" | "installing" | "missing";

/**
 * Compares the path alone, so a query on the script's address makes no difference.
 */
const runsDemo = (worker: ServiceWorker | null | undefined): boolean =>
  Boolean(worker) && new URL(worker?.scriptURL ?? "", location.href).pathname === workerPath;

/**
 * Reduces an error to a code from a fixed list. A `DOMException` named "SecurityError" has the
 * numeric code 18, which matches nothing, so its name decides; the deadline's error is found by
 * its code.
 */
function codeOf(error: unknown): string {
  const { code, name } = isRecord(error) || error instanceof Error ? (error as { code?: unknown; name?: unknown }) : {};
  const known = ["CACHE_TIMEOUT", "SecurityError", "ReferenceError", "TypeError"];
  return known.find((one) => one === code || one === name) ?? "CACHE_CHECK_ERROR";
}

async function readOwnBuild(): Promise<DemoBuild> {
  const reply = await fetch("/demo-build.json");
  return reply.json();
}

export async function mountDemoShellStatus({
  origin = location.origin,
  workers = navigator.serviceWorker,
  cacheStorage = globalThis.caches,
  readBuild = readOwnBuild,
}: DemoShellStatusOptions = {}): Promise<void> {
  // Leaves before the build is read, so other origins get neither a request nor a line.
  if (!origins.includes(origin) || !workers) return;
  const { demoBuild, demoCacheName: cacheName, demoCachePaths: paths } = await readBuild();
  const line = elementOf(html`<p class="hint" data-demo-build="${demoBuild}" role="status"></p>`);
  document.body.append(line);
  const looks = createTickets();

  function showStatus(status: Status | "checking" | "error", text: string): void {
    line.dataset.demoShellStatus = status;
    line.textContent = `Интерфейс демо ${demoBuild} · ${text}`;
  }

  async function inspectShell(): Promise<[Status, string]> {
    const registration = await workers.getRegistration("/");
    // Every refresh passes the same function, so the same registration doesn't collect duplicate
    // listeners.
    registration?.addEventListener("updatefound", refresh);
    const { active, waiting, installing } = registration ?? {};
    // The listener goes after one change; the refresh it starts adds it again while the worker is
    // still installing or waiting.
    for (const worker of [installing, waiting]) worker?.addEventListener("statechange", refresh, { once: true });
    // Comes before the look at the active worker, since a complete cache would otherwise hide the
    // pending update.
    if (waiting) {
      return [
        "waiting",
        "Новый интерфейс демо подготовлен, но ещё не применён. Завершите запись и сохраните черновики, затем закройте все вкладки демо и откройте его снова.",
      ];
    }
    // An active worker with another script doesn't count, and the checks below decide.
    if (runsDemo(active)) {
      const { complete, available, expected } = await inspectDemoShellCache({ cacheStorage, cacheName, paths });
      return complete
        ? ["ready", `Файлы оболочки проверены: ${available}. Запуск без сети проверяется отдельно.`]
        : [
            "partial",
            `Кэш оболочки неполный: ${available} из ${expected}. Для загрузки недостающих файлов нужна связь.`,
          ];
    }
    if (installing) return ["installing", "Сохраняем офлайн-интерфейс демо…"];
    return ["missing", "Офлайн-интерфейс демо пока не сохранён."];
  }

  async function refresh(): Promise<void> {
    // Taken before the first wait, so the order of the calls counts and not the order in which
    // they finish.
    const { isCurrent } = looks.take();
    try {
      const [status, text] = await inspectShell();
      if (!isCurrent()) return;
      // Without this the code of an earlier failure would stay beside a good status.
      delete line.dataset.demoShellError;
      showStatus(status, text);
    } catch (error) {
      if (!isCurrent()) return;
      const code = codeOf(error);
      line.dataset.demoShellError = code;
      const isLate = code === "CACHE_TIMEOUT";
      showStatus(
        "error",
        isLate
          ? "Проверка файлов заняла слишком много времени. Повторите открытие демо."
          : "Не удалось проверить офлайн-готовность.",
      );
    }
  }

  showStatus("checking", "проверяем офлайн-готовность");
  // The listeners are in place before the first refresh, so a change during it starts another one.
  window.addEventListener("quilba-demo-shell-registration", refresh);
  workers.addEventListener("controllerchange", refresh);
  await refresh();
}
