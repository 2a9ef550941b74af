/*
 * Looks from inside a page at what the accounts of a browser have left on the device, and finds
 * the controls for switching and leaving them. Requests go out from the page itself, so with the
 * service stopped an answer can come only from the device. The search for traces reads the
 * browser's stores directly instead.
 */
import type { BrowserContext, Page } from "@playwright/test";
import { expect, type TestService } from "./service";

/** What the accounts of one browser leave on the device, and how they are left. */

/** Sends a request from the page, through its service worker. */
export const ask = (page: Page, path: string, account?: string, body?: object) =>
  page.evaluate(
    async ([url, owner, text]) => {
      const headers: Record<string, string> = { "content-type": "application/json" };
      if (owner) headers["x-quilba-account"] = owner;
      // A body makes this a POST, its absence a GET. The answer has to be JSON, or the whole call
      // rejects.
      const response = await fetch(url, text ? { method: "POST", headers, body: text } : { headers });
      return { status: response.status, data: await response.json() };
    },
    [path, account, body && JSON.stringify(body)] as const,
  );

/** Returns the account whose data the device opens without the service. */
export async function readableOwner(context: BrowserContext, service: TestService, owners: Record<string, string>) {
  await service.stop();
  const page = await context.newPage();
  await page.goto(`${service.address}/app`);
  const found: string[] = [];
  for (const [name, owner] of Object.entries(owners)) {
    const { status } = await ask(page, "/api/inbox", owner);
    if (status === 200) found.push(name);
  }
  const me = await ask(page, "/api/me");
  await page.close();
  await service.start();
  // At most one account may be readable, and it has to be the one that /api/me names. The keys of
  // owners must therefore be profile names. If nobody is readable, the result is undefined.
  expect(found).toEqual(me.status === 200 ? [me.data.profile.name] : []);
  return found[0];
}

export const savedAccount = (page: Page, name: string) =>
  page.locator(".saved-account").filter({ has: page.getByRole("button", { name: `Переключиться: ${name}` }) });

export const confirmExit = (page: Page) => page.getByRole("dialog").getByRole("button", { name: "Выйти" }).click();

/**
 * Everything that the device still has of this account: encrypted and plain records, their key, copies of answers,
 * notes and notifications.
 */
export const tracesOf = (page: Page, owner: string) =>
  page.evaluate(async (id) => {
    const done = <Value>(request: IDBRequest<Value>) =>
      new Promise<Value>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    const database = await done(indexedDB.open("quilba-offline-v1"));
    const names = ["snapshots", "accounts"];
    const stores = names.map((name) => database.transaction(name).objectStore(name));
    const found: unknown[] = (await Promise.all(stores.map((store) => done(store.getAllKeys())))).flat();
    // Uses the transaction of "accounts" once more. It ends by itself when no request is pending,
    // so nothing else may be awaited between the keys and this read.
    const states = await Promise.all(["$active", "$suspended"].map((key) => done(stores[1]?.get(key) as IDBRequest)));
    database.close();
    found.push(...Object.keys(localStorage));
    for (const worker of await navigator.serviceWorker.getRegistrations())
      found.push(...(await worker.getNotifications()).map(({ data }) => data.target));
    for (const name of await caches.keys()) {
      const cache = await caches.open(name);
      for (const { url } of await cache.keys()) {
        // A cached answer of /api/ or /auth/ counts without being read, whatever account it
        // belongs to; any other entry counts only if its text contains the id.
        const text = /\/(api|auth)\//.test(url) ? id : await (await cache.match(url))?.text();
        if (text?.includes(id)) found.push(`${id} ${url}`);
      }
    }
    // String joins a compound key with commas, so an id inside it is found as well; a missing
    // state becomes "undefined" and doesn't count.
    return [...found, ...states].filter((trace) => String(trace).includes(id)).length;
  }, owner);
