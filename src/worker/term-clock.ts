import { RecentMap } from "../kit/recent-map";

/** What the device keeps of a time that the server has given, all in ms of its own clock. */
export interface Term {
  /** New with every decision of the server. */
  token: string;
  /** Null is without an end. */
  deadline: number | null;
  lastSeen: number;
  /** The clock went back: nobody knows how much time is left until the server has said it again. */
  clockChanged: boolean;
}

export interface TermView extends Pick<Term, "clockChanged"> {
  isOver: boolean;
  /** What its record has to take over; null when that is nothing. */
  news: Pick<Term, "lastSeen" | "clockChanged"> | null;
}

/** While a term is looked at every second, the time goes into its record this often. */
const noteTimeMs = 60_000;

/** Without an end there is no time to count: then the record stays as it is, however long somebody looks. */
export const isTimeDue = ({ deadline, lastSeen }: Pick<Term, "deadline" | "lastSeen">, now: number): boolean =>
  deadline !== null && now - lastSeen >= noteTimeMs;

/** Tells how terms stand. In between the records it remembers the time itself. */
export function createTermClock(clock: () => number): (term: Term) => TermView {
  const times = new RecentMap<number>(100);
  return ({ token, deadline, lastSeen, clockChanged: wasChanged }) => {
    const now = clock();
    const clockChanged = wasChanged || !Number.isSafeInteger(now) || now < Math.max(lastSeen, times.get(token) ?? 0);
    if (!clockChanged) times.set(token, now);
    const isOver = deadline !== null && (clockChanged ? lastSeen : now) >= deadline;
    // an end is noted at once: with the clock set back before it, nothing opens again
    const isNews = clockChanged || isTimeDue({ deadline, lastSeen }, now) || (isOver && lastSeen < deadline);
    const news = isNews && !wasChanged ? { lastSeen: clockChanged ? lastSeen : now, clockChanged } : null;
    return { clockChanged, isOver, news };
  };
}
