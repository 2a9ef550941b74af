import type { ChildProcess } from "node:child_process";

/** When a test is given up before it can close what it has opened, the machine would go on with it for hours. */
export function endWithProcess(child: ChildProcess): void {
  const end = () => child.kill("SIGKILL");
  process.once("exit", end);
  child.once("exit", () => process.off("exit", end));
}
