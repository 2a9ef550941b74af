import type { ChildProcess } from "node:child_process";

/**
 * Ends a child process together with this one. A cancelled test can't close what it has opened, which would run on
 * for hours.
 */
export function endWithProcess(child: ChildProcess, kill = (one: ChildProcess): unknown => one.kill("SIGKILL")): void {
  const end = () => kill(child);
  process.once("exit", end);
  child.once("exit", () => process.off("exit", end));
}
