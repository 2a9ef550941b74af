/*
 * Lets a separate process start the relays, ends it with SIGKILL, which leaves no time for exit
 * handlers, and waits until both relays are gone.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { findProgram } from "./machine.mjs";

test.skipIf(!findProgram("turnserver") || !findProgram("setpriv"))(
  "relays end with who has started them, also when that is killed",
  async () => {
    const start = `
      const { startRelays } = await import("./scripts/relays.mjs");
      const { relays } = await startRelays();
      console.log(relays.map(({ child }) => child.pid).join());`;
    const owner = spawn(process.execPath, ["--input-type=module", "--eval", start], { stdio: ["ignore", "pipe", 2] });
    const [line] = (await once(owner.stdout, "data")) as [Buffer];
    // A dead process that nobody has collected yet keeps its folder in `/proc`, but its `exe`
    // leads nowhere, so it counts as ended.
    const running = () =>
      line
        .toString()
        .trim()
        .split(",")
        .filter((id) => existsSync(`/proc/${id}/exe`));
    expect(running()).toHaveLength(2);
    owner.kill("SIGKILL");
    await vi.waitFor(() => expect(running()).toEqual([]));
  },
);
