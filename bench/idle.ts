// Measures the open app while nearly nothing happens: somebody publishes a listing each minute, and the calendar
// checks who arrives today. The chat list, an open conversation and the statuses are measured. The preparation for
// offline use runs every half hour, after the end of this measurement. `npx tsx bench/idle.ts [seconds]`: how long
// each of them is watched.
import { type Cost, kilobytes, watch } from "./_costs";
import { closeAll, openBrowser, openInstalled } from "./_installed-app";

/** About once a minute the browser writes up to 40 KB of usage data, so a single minute could contain that twice. */
const seconds = Number(process.argv[2] ?? 180);
const sizes = [200, 2000];
/** The limits in KB per minute. The written data are compared with those of an empty page. */
const goals = { network: 60, written: 100 };

const results: Record<string, Record<string, string | number>> = {};

function report(screen: string, [empty, ...costs]: Cost[]): void {
  if (!empty) return;
  results[`empty page beside it: ${screen}`] = { "written, KB": kilobytes(empty.written), "CPU, s": empty.cpu };
  for (const [index, { network, written, cpu }] of costs.entries()) {
    const isReached = kilobytes(network) < goals.network && kilobytes(written - empty.written) <= goals.written;
    results[`${sizes[index]} conversations, ${screen}`] = {
      "network, KB": kilobytes(network),
      "written, KB": kilobytes(written),
      "CPU, s": cpu,
      goal: `${goals.network} KB, ${goals.written} KB more than empty: ${isReached ? "reached" : "MISSED"}`,
    };
    if (!isReached) process.exitCode = 1;
  }
}

try {
  const [{ profile }, ...apps] = await Promise.all([openBrowser(), ...sizes.map(openInstalled)]);
  const all = [{ profile, counter: { bytes: 0 } }, ...apps];
  report("list", await watch(all, seconds));
  for (const { openGroup } of apps) await openGroup();
  report("one open", await watch(all, seconds));
  for (const { openStatuses } of apps) await openStatuses();
  report("statuses", await watch(all, seconds));
  console.log("A minute in which nothing happens:");
  console.table(results);
} finally {
  await closeAll();
}
