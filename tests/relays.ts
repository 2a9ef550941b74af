import type { ChildProcess } from "node:child_process";
import { startRelays } from "../scripts/relays.mjs";
import { test as base, TestService } from "./service";

/** One of the two TURN servers that calls go over. */
class TestRelay {
  constructor(
    private readonly child: ChildProcess,
    /** host:port, as devices get it. */
    readonly address: string,
  ) {}

  /** It stands still, like a line that leads nowhere: whoever asks hears nothing. */
  pause(): void {
    this.child.kill("SIGSTOP");
  }

  resume(): void {
    this.child.kill("SIGCONT");
  }

  /** It dies as with its machine. */
  kill(): void {
    this.child.kill("SIGKILL");
  }
}

interface Relays {
  /** Devices begin with the first. */
  all: [TestRelay, TestRelay];
  settings: Record<string, string>;
}

/** Each test has two relays of its own, and a service that offers calls over them. */
export const test = base.extend<{ relays: Relays }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  relays: async ({}, use, info) => {
    const { relays, settings } = await startRelays();
    const [first, second] = relays.map(({ child, address }) => new TestRelay(child, address));
    if (!first || !second) return info.skip(true, "coturn is not installed");
    await use({ all: [first, second], settings: settings as Record<string, string> });
    first.kill();
    second.kill();
  },

  service: async ({ relays }, use) => {
    const service = await TestService.open(undefined, relays.settings);
    await use(service);
    await service.close();
  },
});

export { expect } from "./service";
