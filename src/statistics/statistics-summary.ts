/*
 * Turns the server's untyped reply into a complete `StatisticsSummary`, so that the tables can be
 * drawn without further checks. Only a reply that isn't a record is refused; inside one, a missing
 * or unusable number becomes 0. Complaints are the exception and become null, which keeps "not
 * counted" apart from "none".
 */
import { isRecord, recordsOf, textOf } from "../kit/records";

/** One day of the service, as the server counts it. */
export interface StatisticsSummary {
  /**
   * The bounds of the day in milliseconds since 1970, as the date formatter takes them.
   */
  from: number;
  to: number;
  /** When the server began to count. */
  started: number;
  totals: Record<"users" | "email" | "phone" | "both", number>;
  newUsers: number;
  activeUsers: number;
  /**
   * Sorted with the most used section first; the tables take the first entry as the measure for
   * the others.
   */
  sections: SectionUsage[];
  /**
   * `section` can also hold "audio" or "video", which the tables show in place of a channel.
   */
  events: { kind: string; channel: string; section: string; reason: string; count: number }[];
  unfinished: { channel: string; count: number }[];
  inactive7days: number;
  /** Null when the server doesn't count them. */
  complaints: number | null;
  feedback: { kind: string; at: number; body: string }[];
  recordingFailures: number;
}

export interface SectionUsage {
  name: string;
  users: number;
  visits: number;
  seconds: number;
}

/**
 * Text isn't converted: "5" gives 0, just like NaN or a missing field.
 */
const numberOf = (value: unknown): number => (typeof value === "number" && Number.isFinite(value) ? value : 0);

/** Every section, the most used first. */
function readUsage(sections: unknown, usage: unknown): SectionUsage[] {
  // If a section occurs twice, its last row wins.
  const rows = new Map(recordsOf(usage).map((row) => [row.section, row]));
  // The list of names decides which rows exist: usage for a key it lacks is left out. Equal
  // numbers of users are ordered by time, so 4 users with 900 s stand before 4 users with 300 s.
  return Object.entries(isRecord(sections) ? sections : {})
    .map(([key, name]) => {
      // A section that nobody opened has no row, and the empty object turns its numbers into
      // zeros.
      const { users, visits, seconds } = rows.get(key) ?? {};
      return { name: textOf(name), users: numberOf(users), visits: numberOf(visits), seconds: numberOf(seconds) };
    })
    .sort((one, other) => other.users - one.users || other.seconds - one.seconds);
}

export function readSummary(reply: unknown): StatisticsSummary {
  if (!isRecord(reply)) throw new Error("Статистика недоступна");
  const totals = isRecord(reply.totals) ? reply.totals : {};
  return {
    from: numberOf(reply.from),
    to: numberOf(reply.to),
    started: numberOf(reply.started),
    totals: {
      users: numberOf(totals.users),
      email: numberOf(totals.email),
      phone: numberOf(totals.phone),
      both: numberOf(totals.both),
    },
    newUsers: numberOf(reply.newUsers),
    activeUsers: numberOf(reply.activeUsers),
    sections: readUsage(reply.sections, reply.usage),
    events: recordsOf(reply.events).map(({ kind, channel, section, reason, count }) => ({
      kind: textOf(kind),
      channel: textOf(channel),
      section: textOf(section),
      reason: textOf(reason),
      count: numberOf(count),
    })),
    unfinished: recordsOf(reply.unfinishedProspectFlows).map(({ channel, count }) => ({
      channel: textOf(channel),
      count: numberOf(count),
    })),
    inactive7days: numberOf(reply.inactive7days),
    complaints: typeof reply.complaints === "number" ? reply.complaints : null,
    feedback: recordsOf(reply.feedback).map(({ kind, at, body }) => ({
      kind: textOf(kind),
      at: numberOf(at),
      body: textOf(body),
    })),
    recordingFailures: numberOf(reply.recordingFailures),
  };
}
