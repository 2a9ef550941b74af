export interface PhonebookWindow<Row> {
  total: number;
  /** The rows to draw: from `start` up to `end`. */
  start: number;
  end: number;
  /** The height of what isn't drawn above and below them, in px. */
  top: number;
  bottom: number;
  rows: Row[];
}

/** The part of a long list of equally high rows that is worth drawing. */
export function phonebookWindow<Row>(
  results: readonly Row[],
  { scrollTop = 0, height = 600, rowHeight = 72, overscan = 5 } = {},
): PhonebookWindow<Row> {
  if (!Number.isFinite(rowHeight) || rowHeight <= 0) throw new Error("Неверная высота строки");
  const total = results.length;
  const first = Math.floor(Math.max(0, scrollTop) / rowHeight) - overscan;
  const start = Math.max(0, Math.min(total, first));
  const end = Math.min(total, start + Math.ceil(height / rowHeight) + 2 * overscan);
  return {
    total,
    start,
    end,
    top: start * rowHeight,
    bottom: (total - end) * rowHeight,
    rows: results.slice(start, end),
  };
}
