import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Page } from "@playwright/test";
import { pageEnginePath } from "../scripts/machine.mjs";
import { withoutUnseen } from "../scripts/test-browser.mjs";
import { endWithProcess } from "./end-with-process";
import { watchFaults } from "./faults";

/** Opens a page in a window of its own, because the browser pauses all but one page of a window. */
export async function openWindow(context: BrowserContext): Promise<Page> {
  const url = `about:blank#${randomUUID()}`;
  const opened = context.waitForEvent("page", (page) => page.url() === url);
  const session = await context.browser()?.newBrowserCDPSession();
  await session?.send("Target.createTarget", { url, newWindow: true, width: 1280, height: 900 });
  return opened;
}

/** Kills the browser with all its processes: what was started may be a script that waits for the browser itself. */
function killAll({ pid }: ChildProcess): void {
  if (pid) process.kill(-pid, "SIGKILL");
}

/** A browser that can be killed, as a phone does it, and started again with the same data. */
export class KillableBrowser {
  private child: ChildProcess | null = null;

  private constructor(private readonly folder: string) {}

  static async create(): Promise<KillableBrowser> {
    return new KillableBrowser(await mkdtemp(join(tmpdir(), "quilba-browser-")));
  }

  async start(): Promise<BrowserContext> {
    // containers have little shared memory
    const system = ["--headless", "--no-sandbox", "--disable-dev-shm-usage", withoutUnseen];
    const media = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
    const args = [...system, ...media, "--remote-debugging-port=0", `--user-data-dir=${this.folder}`];
    const child = spawn(pageEnginePath(), args, { detached: true, stdio: ["ignore", "ignore", "pipe"] });
    endWithProcess(child, killAll);
    this.child = child;
    const endpoint = await new Promise<string>((found, fail) => {
      let text = "";
      child.stderr.on("data", (part: Buffer) => {
        text += part;
        const address = /DevTools listening on (ws:\S+)/.exec(text)?.[1];
        if (address) found(address);
      });
      child.once("exit", () => fail(new Error(text)));
    });
    // a starting browser on a busy machine may miss the first connection and never answer it
    const connect = (timeout: number) => chromium.connectOverCDP(endpoint, { timeout });
    const [context] = (await connect(10_000).catch(() => connect(30_000))).contexts();
    if (!context) throw new Error("no window");
    await watchFaults(context);
    return context;
  }

  async kill(): Promise<void> {
    const { child } = this;
    this.child = null;
    if (!child || child.exitCode !== null) return;
    // the last of its processes closes it
    const ended = new Promise((done) => child.once("close", done));
    killAll(child);
    await ended;
  }

  async close(): Promise<void> {
    await this.kill();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
