import { reportFault } from "./faults";
import { elementOf, html } from "./html";
import type { JsonReply } from "./request-json";

/** How long a read has taken. The menu lists the reads that users wait for most. */
export interface ReadTiming {
  label: string;
  ms: number;
  status: number | "ошибка";
  /** Whether the answer was a copy from the device. */
  cached: boolean;
}

const labels = new Map([
  ["/api/me", "Профиль"],
  ["/api/inbox", "Список чатов"],
  ["/api/thread", "Переписка"],
]);
const mostRows = 30;
const rows: ReadTiming[] = [];

export function timingLabel(address: string, { method = "GET" }: RequestInit = {}): string | null {
  if (method.toUpperCase() !== "GET") return null;
  try {
    return labels.get(new URL(address, "http://page").pathname) ?? null;
  } catch (error) {
    reportFault(error);
    return null;
  }
}

const line = ({ label, ms, status, cached }: ReadTiming) =>
  `${label}: ${ms} мс · ${status}${cached ? " · сохранённая копия" : ""}`;

/** Updates the list only while it is open, because each change in the page costs time on a slow phone. */
function writeList(panel: Element): void {
  const list = panel.querySelector("pre");
  if (list && panel.hasAttribute("open")) list.textContent = rows.map(line).join("\n");
}

function showTiming(row: ReadTiming): void {
  rows.push(row);
  if (rows.length > mostRows) rows.shift();
  // the service worker uses this module too, and has no menu
  const menu = typeof document === "undefined" ? null : document.querySelector(".header-menu");
  if (!menu) return;
  let panel = menu.querySelector("#demo-read-timings");
  if (!panel) {
    const fresh = elementOf(
      html`<details id="demo-read-timings"><summary>Время загрузки демо</summary><pre></pre></details>`,
    );
    fresh.addEventListener("toggle", () => writeList(fresh));
    menu.append(fresh);
    panel = fresh;
  }
  writeList(panel);
}

/** Runs a read and records its time. The result and the errors are those of `operation`. */
export async function measureDemoRead(
  address: string,
  options: RequestInit,
  operation: () => Promise<JsonReply>,
  {
    now = () => performance.now(),
    record = showTiming,
  }: { now?: () => number; record?: (row: ReadTiming) => void } = {},
): Promise<JsonReply> {
  const label = timingLabel(address, options);
  if (label === null) return operation();
  const started = now();
  const finish = (reply?: JsonReply) => {
    try {
      record({
        label,
        ms: Math.max(0, Math.round(now() - started)),
        status: reply?.response.status ?? "ошибка",
        cached: reply?.response.headers.has("x-quilba-offline") ?? false,
      });
    } catch (error) {
      reportFault(error);
      // a failure to show the time must not fail the request
    }
  };
  try {
    const reply = await operation();
    finish(reply);
    return reply;
  } catch (error) {
    finish();
    throw error;
  }
}
