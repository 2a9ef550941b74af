import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, test as base, expect, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { browserArgs } from "../scripts/test-browser.mjs";
import { openService, type Service } from "../service/service";
import { cookieName } from "../service/session";
import { signIn } from "../service/testing";
import { faults, watchFaults } from "./faults";
import { KillableBrowser } from "./killable-browser";
import { ServiceProcess } from "./service-process";

/** A real service with data of its own. It can be stopped, killed and started again with the same data. */
export class TestService {
  private process: ServiceProcess | null = null;
  /** Chosen at the first start, and kept for all others. */
  port = 0;

  private constructor(
    readonly data: string,
    public files = "dist/site",
    readonly settings: Record<string, string> = {},
  ) {}

  static async open(files?: string, settings?: Record<string, string>): Promise<TestService> {
    const service = new TestService(await mkdtemp(join(tmpdir(), "quilba-")), files, settings);
    await service.start();
    return service;
  }

  get address(): string {
    return `http://app.localhost:${this.port}`;
  }

  get pid(): number | undefined {
    return this.process?.pid;
  }

  async start(): Promise<void> {
    const own = { PORT: String(this.port), DATA: this.data, SITE: "", FILES: this.files };
    // no test may reach another machine, so these addresses lead nowhere
    const outside = { GEOCODER: "http://127.0.0.1:9", TILES: "http://127.0.0.1:9/{z}/{x}/{y}.png" };
    const env = { ...process.env, ...own, ...outside, ...this.settings };
    this.process = ServiceProcess.take();
    this.port = await this.process.start(env);
  }

  /** Ends the service as a power cut would. */
  async kill(): Promise<void> {
    const { process } = this;
    this.process = null;
    await process?.kill();
  }

  /** Ends the service in order, as for an update. Its process waits for the next start of one. */
  async stop(): Promise<void> {
    const { process } = this;
    this.process = null;
    await process?.release();
  }

  async close(): Promise<void> {
    await this.kill();
    await rm(this.data, { recursive: true, force: true });
  }

  /** Closes the service, and leaves its process to the next one. */
  async passOn(): Promise<void> {
    await this.stop();
    await this.close();
  }

  /** The newest code that was sent to this contact. */
  codeFor(to: string): string {
    const lines = readFileSync(join(this.data, "outbox.jsonl"), "utf8").trim().split("\n");
    const sent = lines.map((line) => JSON.parse(line) as { to: string; code: string }).filter((line) => line.to === to);
    const code = sent.at(-1)?.code;
    if (!code) throw new Error(`no code for ${to}`);
    return code;
  }

  /** Changes the data of the running service directly, without its checks. */
  change<Result>(work: (service: Service) => Result): Result {
    const service = openService({ data: this.data, port: 0, site: "", files: "" });
    try {
      return work(service);
    } finally {
      service.db.close();
    }
  }

  /** Signs the browser in to the account with this name, and creates the account if there is none. */
  async signIn(context: BrowserContext, name: string): Promise<string> {
    const { account, token } = this.change((service) => signIn(service, name));
    const cookie = { name: cookieName, value: token, url: this.address, httpOnly: true, sameSite: "Lax" } as const;
    await context.addCookies([cookie]);
    // like most devices, this one has prepared its sections for offline use a few minutes ago. `prepare` does it anew
    const keep = ([mark, signIn]: readonly [string, string]) => {
      // only once: a sign-out takes the mark away
      if (location.protocol !== "http:" || localStorage.getItem(signIn)) return;
      localStorage.setItem(signIn, "prepared");
      localStorage.setItem(mark, `0:${Date.now()}`);
    };
    await context.addInitScript(keep, [`quilba-sections-kept:${account}`, `test-${randomUUID()}`] as const);
    return account;
  }
}

/** Opens the app page, and waits until it is drawn. */
export async function openApp(page: Page, service: Pick<TestService, "address">, fragment = ""): Promise<void> {
  await page.goto(`${service.address}/app${fragment}`);
  await page.waitForSelector('[data-quilba-startup="ready"]', { state: "attached" });
}

/** Waits until the app's worker answers the requests of this page. */
export const untilInstalled = (page: Page) =>
  page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");

export const test = base.extend<
  { service: TestService; killable: KillableBrowser; faultless: undefined },
  { processes: undefined }
>({
  processes: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
    async ({}, use) => {
      await use(undefined);
      await ServiceProcess.endFree();
    },
    { scope: "worker", auto: true },
  ],

  faultless: [
    async ({ browser }, use) => {
      const { newContext } = browser;
      browser.newContext = async (...options) => {
        const context = await newContext.apply(browser, options);
        await watchFaults(context);
        // the runner blocks them with an empty answer, which no browser gives
        if (options[0]?.serviceWorkers === "block")
          await context.addInitScript(() => {
            const refuse = async () => Promise.reject(new DOMException("blocked", "SecurityError"));
            if (navigator.serviceWorker) navigator.serviceWorker.register = refuse;
          });
        return context;
      };
      faults.length = 0;
      await use(undefined);
      browser.newContext = newContext;
      expect(faults).toEqual([]);
    },
    { auto: true },
  ],

  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  service: async ({}, use) => {
    const service = await TestService.open();
    await use(service);
    await service.passOn();
  },
  // biome-ignore lint/correctness/noEmptyPattern: as above
  killable: async ({}, use) => {
    const browser = await KillableBrowser.create();
    await use(browser);
    await browser.close();
  },
});

/** For `test.use` in files whose journeys need notifications or the PDF viewer. */
export const wholeBrowser = { launchOptions: { executablePath: chromiumPath(), args: browserArgs } };

export { expect } from "@playwright/test";
