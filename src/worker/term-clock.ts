import { RecentMap } from "../kit/recent-map";

/** A time limit that the server has set, as the device stores it. All times are ms of the device's clock. */
export interface Term {
  /** New with every decision of the server. */
  token: string;
  /** When the term ends; null for one without an end. */
  deadline: number | null;
  lastSeen: number;
  /** True after the clock went back: the time left is unknown until the server's next answer. */
  clockChanged: boolean;
}

export interface TermView extends Pick<Term, "clockChanged"> {
  isOver: boolean;
  /** The changes to store in the record of the term; null when there are none. */
  news: Pick<Term, "lastSeen" | "clockChanged"> | null;
}

/** How often the time goes into the record of a term that is checked every second. */
const noteTimeMs = 60_000;

/** Whether it is time to write the clock into the record. A term without an end needs no such writes. */
export const isTimeDue = ({ deadline, lastSeen }: Pick<Term, "deadline" | "lastSeen">, now: number): boolean =>
  deadline !== null && now - lastSeen >= noteTimeMs;

/** Answers how much is left of a term. Between two writes of its record the last seen time stays in memory. */
export function createTermClock(clock: () => number): (term: Term) => TermView {
  const times = new RecentMap<number>(100);
  return ({ token, deadline, lastSeen, clockChanged: wasChanged }) => {
    const now = clock();
    const clockChanged = wasChanged || !Number.isSafeInteger(now) || now < Math.max(lastSeen, times.get(token) ?? 0);
    if (!clockChanged) times.set(token, now);
    const isOver = deadline !== null && (clockChanged ? lastSeen : now) >= deadline;
    // the end is written at once, so that setting the clock back doesn't reopen anything
    const isNews = clockChanged || isTimeDue({ deadline, lastSeen }, now) || (isOver && lastSeen < deadline);
    const news = isNews && !wasChanged ? { lastSeen: clockChanged ? lastSeen : now, clockChanged } : null;
    return { clockChanged, isOver, news };
  };
}
