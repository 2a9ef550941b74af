import type { BrowserContextOptions, Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { test as base, expect, openApp, type TestService, untilInstalled } from "./service";

interface TwoPeople {
  /** The address at which Anna reaches the service. */
  line: Pick<TestService, "address">;
  /** Anna's device; by default a phone. */
  device: BrowserContextOptions;
  /** At a desk, with the chat list open. */
  boris: Page;
  /** On her device, in the conversation with Boris. */
  anna: Page;
}

/** Two people who write to each other, each in a browser of their own. */
export const test = base.extend<TwoPeople>({
  line: async ({ service }, use) => use(service),
  device: [{ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true }, { option: true }],
  boris: async ({ page, context, service }, use) => {
    await service.signIn(context, "Борис");
    await openApp(page, service);
    await use(page);
  },
  anna: async ({ browser, service, line, device, boris }, use) => {
    const context = await browser.newContext(device);
    await service.signIn(context, "Анна");
    const page = await context.newPage();
    await openApp(page, line, "#people");
    await page.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
    await expect(page.locator("#messageInput")).toBeVisible();
    await expect(boris.locator(".inbox")).toBeVisible();
    await untilInstalled(page);
    await use(page);
    await context.close();
  },
});

/** The same two people, but Anna's connection can be slow or broken. */
export const overBadLine = test.extend<{ network: FaultyNetwork }>({
  network: async ({ service }, use) => {
    const network = await openFaultyNetwork(service);
    await use(network);
    await network.close();
  },
  line: async ({ network }, use) => use(network),
});

/** Sends a request as the user of this page. Returns the service's reply, or fails with its error. */
export const post = (page: Page, path: string, body: object) =>
  page.evaluate(
    async ([path, text]) => {
      const options = { method: "POST", headers: { "content-type": "application/json" }, body: text };
      const reply = await fetch(`/api/${path}`, options);
      if (!reply.ok) throw new Error(await reply.text());
      return reply.json();
    },
    [path, JSON.stringify(body)] as const,
  );
