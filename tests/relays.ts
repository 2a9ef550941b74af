import type { ChildProcess } from "node:child_process";
import { startRelays } from "../scripts/relays.mjs";
import { test as base, TestService } from "./service";

/** One of the two TURN servers for calls. */
class TestRelay {
  constructor(
    private readonly child: ChildProcess,
    /** The address as host:port, for the devices. */
    readonly address: string,
  ) {}

  /** Suspends the server, so that requests get no answer, as on a broken route. */
  pause(): void {
    this.child.kill("SIGSTOP");
  }

  resume(): void {
    this.child.kill("SIGCONT");
  }

  /** Ends the server at once, as when its machine fails. */
  kill(): void {
    this.child.kill("SIGKILL");
  }
}

interface Relays {
  /** Devices try the first one first. */
  all: [TestRelay, TestRelay];
  settings: Record<string, string>;
}

/** Gives each test two relays of its own, and a service that offers calls through them. */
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
    await service.passOn();
  },
});

export { expect } from "./service";
