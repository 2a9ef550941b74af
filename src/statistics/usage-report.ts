import { unheard } from "../kit/faults";
import type { StatisticsRequest } from "./statistics-requests";

export interface UsageReportOptions {
  request: StatisticsRequest;
  /** The part of the service that this page shows now. */
  getSection: () => string;
  isVisible: () => boolean;
  now?: () => number;
}

const reportMs = 15_000;
const idleMs = 60_000;
const mostSeconds = 30;
const failurePauseMs = 30_000;

/** Reports which sections a person opens, and how long he really uses them. A report that gets lost isn't repeated. */
export function createUsageReport({ request, getSection, isVisible, now = Date.now }: UsageReportOptions) {
  let section = "";
  /** The seconds since then haven't been reported yet. */
  let countedFrom = now();
  let reported = 0;
  let touched = now();
  let failed = Number.NEGATIVE_INFINITY;

  const send = (path: string, body: Record<string, unknown>) => request(path, body).catch(unheard);

  return {
    /** Call it when somebody presses, types or scrolls: only then his time counts as use. */
    touch(): void {
      touched = now();
    },

    tick(): void {
      const time = now();
      if (!isVisible()) {
        countedFrom = time;
        section = "";
        return;
      }
      const current = getSection();
      if (current !== section) {
        section = current;
        countedFrom = reported = time;
        void send("usage", { kind: "visit", section });
      } else if (time - reported >= reportMs) {
        const seconds = time - touched < idleMs ? Math.min(mostSeconds, Math.floor((time - countedFrom) / 1000)) : 0;
        countedFrom = reported = time;
        if (seconds > 0) void send("usage", { kind: "active", section, seconds });
      }
    },

    /** Reports a script that has failed; one that fails on and on is reported once in a while. */
    fail(kind: "script" | "unhandled"): void {
      if (now() - failed < failurePauseMs) return;
      failed = now();
      void send("client-error", { kind, section: getSection() });
    },
  };
}
