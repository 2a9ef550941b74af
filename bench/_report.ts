import { median } from "./_median";

/** The table that a measurement prints at its end. */
export const results: Record<string, { measured: string; goal?: string }> = {};

/** Adds a line to the table. A missed goal makes the whole run fail. */
export function report(name: string, value: number, unit: string, goal: number, words = `${goal} ${unit}`): void {
  const isReached = value <= goal;
  results[name] = { measured: `${value.toFixed(1)} ${unit}`, goal: `${words} ${isReached ? "reached" : "MISSED"}` };
  if (!isReached) process.exitCode = 1;
}

/** For work of which the browser does the most: the app may take twice as long as the browser alone (`_alone`). */
export function reportBeside(name: string, times: number[], alone: number[]): void {
  const part = median(alone);
  report(name, median(times), "ms", 2 * part, `2 × ${part.toFixed(1)} ms of the browser alone`);
}
