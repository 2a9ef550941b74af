/*
 * Converts an untyped reply about a stock into typed values, field by field, so that one odd field
 * doesn't spoil the rest of its row.
 */
import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the server tells of a stock. Amounts are in thousandths of the unit. */

export interface StockItem {
  id: string;
  title: string;
  unit: string;
  kind: string;
  balance: number;
  /** Write-offs may take the balance below zero. */
  allow_negative: boolean;
}

export interface Stock {
  title: string;
  role: string;
  items: readonly StockItem[];
  moves: readonly { created: number; title: string; delta: number; unit: string; reason: string }[];
}

/**
 * A balance that isn't a number becomes 0: "1500" gives 1500, while "abc" gives NaN and then 0.
 * Negative balances pass unchanged.
 */
export const readItems = (value: unknown): StockItem[] =>
  recordsOf(value).map(({ id, title, unit, kind, balance, allow_negative }) => ({
    id: textOf(id),
    title: textOf(title),
    unit: textOf(unit),
    kind: textOf(kind),
    balance: Number(balance) || 0,
    allow_negative: Boolean(allow_negative),
  }));

export function readStock(reply: unknown): Stock {
  // `org` is checked first, because its title and role are read below; a reply without it fails
  // with words that people can act on.
  if (!isRecord(reply) || !isRecord(reply.org)) throw new Error("Склад не прочитан. Обновите страницу.");
  return {
    title: textOf(reply.org.title),
    role: textOf(reply.org.role),
    items: readItems(reply.items),
    moves: recordsOf(reply.moves).map(({ created, title, delta, unit, reason }) => ({
      created: Number(created),
      title: textOf(title),
      delta: Number(delta) || 0,
      unit: textOf(unit),
      reason: textOf(reason),
    })),
  };
}
