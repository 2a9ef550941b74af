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

/** Tells what somebody opens and how long he really uses it. A report goes out once: what gets lost is lost. */
export function createUsageReport({ request, getSection, isVisible, now = Date.now }: UsageReportOptions) {
  let section = "";
  /** From here on the seconds count. */
  let countedFrom = now();
  let reported = 0;
  let touched = now();
  let failed = Number.NEGATIVE_INFINITY;

  const send = (path: string, body: Record<string, unknown>) => request(path, body).catch(unheard);

  return {
    /** Somebody presses, types or scrolls. */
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

    /** A script has failed. One that fails on and on is told once in a while. */
    fail(kind: "script" | "unhandled"): void {
      if (now() - failed < failurePauseMs) return;
      failed = now();
      void send("client-error", { kind, section: getSection() });
    },
  };
}
