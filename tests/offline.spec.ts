/*
 * Playwright tests that take an installed app through lost connections, changed accounts and new
 * releases. A typical test signs in through the service fixture, waits for the service worker, has
 * the page ask for data, then stops the server and looks at what still answers. Requests go out
 * with fetch inside the page, so the worker stands between test and server. The order of these
 * steps matters: what was not read, or not installed, before the server stopped cannot be expected
 * from the device later. The release tests swap the folder being served and follow the new worker
 * through its states.
 */
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import type { BrowserContext, Page, Response } from "@playwright/test";
import { addConversations, addMessage } from "../bench/_conversations";
import { consentRecord } from "../src/model/consent-record";
import { buildNext, nextRelease, raised } from "./next-build";
import { test } from "./releases";
import { expect, openApp, type TestService, untilInstalled } from "./service";

/** The installed app without its server, with another account, and with the next release. */

async function openInstalled(context: BrowserContext, service: TestService): Promise<Page> {
  const page = await context.newPage();
  await openApp(page, service);
  // The callers soon stop the server or change its files. Without this wait the worker might still
  // be installing then, and the outcome would depend on timing.
  await untilInstalled(page);
  return page;
}

/**
 * Swaps the served folder while the server is down, so no request gets a mix of two releases. Open
 * pages stay open and meet the new files at their next request.
 */
async function serve(service: TestService, files: string): Promise<void> {
  await service.stop();
  service.files = files;
  await service.start();
}

/** Sends a request from the page, through its service worker. */
async function ask(page: Page, path: string, body?: object, headers: Record<string, string> = {}) {
  // The presence of a body picks the method: ask(page, "/api/me") is a GET, ask(page,
  // "/auth/verify", {...}) a POST. Headers given by the caller come last and so win over the
  // content type.
  const request = { method: body ? "POST" : "GET", headers: { "content-type": "application/json", ...headers } };
  return page.evaluate(
    async ([url, options]) => {
      const response = await fetch(url, options);
      // The tests tell a stored answer from a fresh one by this header alone, since a stored one
      // also has status 200. The body must be JSON, also for the 503 and 409 replies, or the call
      // rejects.
      const saved = response.headers.has("x-quilba-offline");
      return { status: response.status, saved, data: await response.json() };
    },
    [path, { ...request, body: body && JSON.stringify(body) }] as const,
  );
}

/** Looks for a new release; answers what became of its worker. */
const update = (page: Page) =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready;
    // The listener is in place before update() is called, so the event cannot slip by between the
    // two.
    const found = new Promise<ServiceWorker | null>((resolve) => {
      registration.addEventListener("updatefound", () => resolve(registration.installing), { once: true });
    });
    // fails when the new worker does: the worker's own state tells that better
    registration.update().catch(() => undefined);
    // A worker that is already waiting or installing fires no further updatefound, so it is taken
    // directly. If there is neither and no update turns up, the wait ends only with the test's
    // timeout.
    const worker = registration.waiting ?? registration.installing ?? (await found);
    // A worker leaves "installing" either as "installed" or, when its installation fails, as
    // "redundant". Reading the state again after each event makes the loop end in both cases.
    while (worker?.state === "installing")
      await new Promise((resolve) => worker.addEventListener("statechange", resolve, { once: true }));
    return worker?.state;
  });

const versionOf = (page: Page) =>
  page.evaluate(() => {
    // One port goes with the message and the answer comes back on the other, so it cannot be
    // confused with other worker messages. A page without a controller posts nothing and waits
    // until the test times out.
    const { port1, port2 } = new MessageChannel();
    navigator.serviceWorker.controller?.postMessage({ type: "quilba-release-version" }, [port2]);
    return new Promise((resolve) => {
      port1.onmessage = ({ data }) => resolve(data);
    });
  });

/**
 * The names come in the order in which the caches were created; the hand-over test relies on this
 * to pick out the newer one.
 */
const cacheNames = (page: Page) => page.evaluate(() => caches.keys());

/** A stopped server leaves the browser in the belief that it is online: these are two roads. */
const losses = {
  "its server": (_: BrowserContext, service: TestService) => service.stop(),
  "a network": (context: BrowserContext) => context.setOffline(true),
};

for (const [what, lose] of Object.entries(losses)) {
  test(`the app opens without ${what}, with what was read before`, async ({ context, service }) => {
    const anna = await service.signIn(context, "Анна");
    const page = await openInstalled(context, service);
    // Gives the device an answer to keep. The same question after the loss must bring it back with
    // Anna's id and the saved mark.
    await ask(page, "/api/me");
    // the server sends a signed-in user on to the app: that must not be kept as the sign-in page
    await page.goto(`${service.address}/login`);
    expect(page.url()).toBe(`${service.address}/`);
    await lose(context, service);

    for (const address of ["/", "/app", "/index.html"]) {
      await page.goto(service.address + address);
      await page.waitForSelector('[data-quilba-startup="ready"]', { state: "attached" });
    }
    expect(await ask(page, "/api/me")).toMatchObject({ status: 200, saved: true, data: { id: anna } });
    // nobody has opened this section before
    await openApp(page, service, "#more");
    await expect(page.locator("#main h1")).toHaveText("Ваш QUILBA");
    await page.goto(`${service.address}/account`);
    await expect(page.locator("h1")).toHaveText("Вход и безопасность");
    // the page with the saved accounts, not the form for a first sign-in
    for (const address of ["/login", "/login?switch=1"]) {
      await page.goto(service.address + address);
      await expect(page.locator("h1")).toHaveText("Вход в QUILBA");
    }
  });
}

test("what came a message at a time is all there after a killed browser, without the server", async ({
  killable,
  service,
}) => {
  let context = await killable.start();
  const anna = await service.signIn(context, "Анна");
  // Fills the inbox before the app opens. The two ids are the open conversation (first) and one
  // that changes only in the list (second); the empty defaults merely satisfy the type checker.
  const [first = "", second = ""] = service.change((all) => addConversations(all, anna, 12, 8));
  const page = await openInstalled(context, service);
  await page.locator(`[data-chat="${first}"]`).click();
  // Takes a comparable picture of list and open conversation. Runs of white space become one
  // space, so a different line break in a row does not count as a difference.
  const show = async (screen: Page) => ({
    rows: (await screen.locator("#inboxList [data-chat]").allInnerTexts()).map((row) => row.replace(/\s+/g, " ")),
    texts: await screen.locator(".message-text").allInnerTexts(),
  });
  for (const text of ["Раз", "Два", "Три"])
    for (const chat of [second, first]) {
      // The sender is looked up as the member of the chat who is not Anna, so these messages reach
      // her from outside. Waiting for every text before adding the next makes them arrive singly,
      // not as one batch.
      service.change((all) => {
        const other = "select account as id from members where chat = ? and account <> ?";
        addMessage(all, chat, all.one<{ id: string }>(other, chat, anna)?.id ?? "", Date.now(), text);
      });
      await expect(page.locator(`#inboxList [data-chat="${chat}"]`)).toContainText(text);
      // Only the first conversation is open, so a message to the second can be seen in its row
      // alone.
      if (chat === first) await expect(page.locator(".message-text").last()).toHaveText(text);
    }
  // the next poll says that the last message was read
  const isRead = (reply: Response) => reply.url().endsWith("/api/inbox") && reply.status() === 304;
  // The picture is taken after this reply; otherwise a row could still change between the picture
  // and the kill.
  await page.waitForResponse(isRead);
  const shown = await show(page);
  // The browser goes first, while the server still runs, so it never notices a lost server. The
  // second start then has only what was already stored.
  await killable.kill();
  await service.stop();

  context = await killable.start();
  const restarted = await context.newPage();
  await openApp(restarted, service);
  // the app begins with the conversation that was open
  await expect.poll(() => show(restarted)).toEqual(shown);
});

test("nobody sees what another account has left on the device", async ({ context, service }) => {
  const anna = await service.signIn(context, "Анна");
  const page = await openInstalled(context, service);
  // the app itself would go to the login between two questions
  await page.goto(`${service.address}/terms.html`);
  await ask(page, "/api/me");
  await ask(page, "/api/people");

  const contact = "boris@example.com";
  const consents = consentRecord(true, true);
  // Signs in as Boris from inside the page, in the same browser profile. The challenge in this
  // answer must go back together with the code, or the two steps would not belong together.
  const sent = await ask(page, "/auth/request", { channel: "email", contact, purpose: "login", consents });
  const code = service.codeFor(contact);
  const verified = await ask(page, "/auth/verify", { challenge: sent.data.challenge, code });
  expect(verified.data).toMatchObject({ ok: true });
  await service.stop();
  const me = await ask(page, "/api/me");
  expect(me).toMatchObject({ status: 200, saved: true });
  expect(me.data.id).not.toBe(anna);
  // Anna's list was stored a moment ago, yet Boris gets 503 instead. Naming Anna in the header
  // does not help either: the account no longer matches and the answer is 409.
  expect(await ask(page, "/api/people")).toMatchObject({ status: 503, saved: false });
  expect(await ask(page, "/api/people", undefined, { "x-quilba-account": anna })).toMatchObject({ status: 409 });

  await service.start();
  await ask(page, "/api/people");
  // The exit names the session it expects to end, so the id is read first, while the server is up.
  const [session] = (await ask(page, "/auth/sessions")).data;
  expect(await ask(page, "/auth/logout", { all: true, expectedSession: session.id })).toMatchObject({ status: 200 });
  await service.stop();
  for (const path of ["/api/me", "/api/people"])
    expect(await ask(page, path)).toMatchObject({ status: 503, saved: false });

  await service.start();
  await service.signIn(context, "Анна");
  await ask(page, "/api/me");
  await service.stop();
  // The test has not asked for this list since Anna came back, only for /api/me, and still expects
  // a stored answer.
  expect(await ask(page, "/api/people")).toMatchObject({ status: 200, saved: true });
});

test("an image is loaded only for the account whose data the device holds", async ({ context, service }) => {
  // The width tells whose picture came: 180 for Anna, 192 for Boris. A picture that fails to load
  // gives 0 instead of throwing.
  const show = (page: Page, address: string) =>
    page.evaluate(async (source) => {
      const image = new Image();
      image.src = source;
      return image.decode().then(
        () => image.naturalWidth,
        () => 0,
      );
    }, address);
  await service.signIn(context, "Анна");
  const page = await openInstalled(context, service);
  await ask(page, "/api/me");
  const setPhoto = (size: number) =>
    page.evaluate(async (source) => {
      const photo = await (await fetch(source)).blob();
      await fetch("/api/avatar", { method: "POST", body: photo });
    }, `/quilba-icon-${size}.png`);
  await setPhoto(180);
  expect(await show(page, "/api/avatar?t=1")).toBe(180);

  // another account signs in behind the back of the page, whose own polls would tell the device
  await page.evaluate(() => Object.defineProperty(document, "hidden", { value: true }));
  // Kept before Boris signs in, so that putting them back later restores Anna's session without
  // another sign-in.
  const cookies = await context.cookies();
  await service.signIn(context, "Борис");
  await setPhoto(192);
  // The server would now send Boris's 192 pixels, while the device still holds Anna's data. The
  // expected 0 means that neither picture is shown. The changing t gives each request an address
  // of its own.
  expect(await show(page, "/api/avatar?t=2")).toBe(0);

  await context.addCookies(cookies);
  // the page may have asked meanwhile who is signed in
  await ask(page, "/api/me");
  await service.stop();
  expect(await show(page, "/api/avatar?t=3")).toBe(180);
});

test("the next release takes over when a page asks for it, and not before", async ({ context, site, service }) => {
  const next = join(site, "next");
  await buildNext(next, raised);
  await service.signIn(context, "Анна");
  const page = await openInstalled(context, service);
  expect(await versionOf(page)).toEqual({ version: "3.0", versionCode: 341 });

  await serve(service, next);
  // "installed" means that the new worker waits. The reload after it must still report 341, since
  // a reload alone does not hand over.
  expect(await update(page)).toBe("installed");
  await page.reload();
  expect(await versionOf(page)).toEqual({ version: "3.0", versionCode: 341 });
  // Two caches exist side by side here; the first belongs to the running release and is skipped.
  const [, added] = await cacheNames(page);
  expect(added).toContain(nextRelease.SHELL);

  // the page still starts: its requests must not hold up the hand-over
  const taken = page.waitForEvent("load");
  await page.locator("[data-web-release-notice] button").click();
  await taken;
  expect(await versionOf(page)).toEqual({ version: "3.0", versionCode: 999 });
  // The old cache must go and the new one stay. Its removal may lag behind the load, hence the
  // poll; the start without a server then shows that the remaining cache is enough.
  await expect.poll(() => cacheNames(page)).toEqual([added]);
  await service.stop();
  await openApp(page, service);
});

test("a release with one changed byte is not installed, and nothing of it reaches the page", async ({
  context,
  site,
  service,
}) => {
  const broken = join(site, "broken");
  // what is as it was comes from the device: only a new file can be spoilt on its way
  const newName = (text: string) => text.replace("Заполнить профиль", "Как вас зовут?");
  await buildNext(broken, { ...raised, "shell/live.ts": newName });
  // Added after the build has finished, so the release was put together without this line.
  appendFileSync(join(broken, "live.js"), "\nthrow new Error('not from this release');");
  await service.signIn(context, "Анна");
  const page = await openInstalled(context, service);

  await serve(service, broken);
  expect(await update(page)).toBe("redundant");
  // Opened twice: first while the server offers the spoilt files, then with no server. Both times
  // the page must start from the old release, 341.
  await openApp(page, service);
  await service.stop();
  await openApp(page, service);
  expect(await versionOf(page)).toEqual({ version: "3.0", versionCode: 341 });
});

test("a message written without a network is sent when the app is closed already", async ({
  browser,
  context,
  service,
}) => {
  // A context of its own keeps Boris's cookies and storage apart from Anna's.
  const other = await browser.newContext();
  const boris = await service.signIn(other, "Борис");
  await service.signIn(context, "Анна");
  const page = await openInstalled(context, service);
  const chat = await ask(page, "/api/chats", { peer: boris });
  await page.reload();
  await page.getByRole("button", { name: "Борис" }).first().click();
  await expect(page.locator("#messageInput")).toBeVisible();
  await service.stop();

  await openApp(page, service);
  await page.getByRole("button", { name: "Борис" }).first().click();
  await page.locator("#messageInput").fill("Напишу без сети");
  await page.locator("#sendForm [type=submit]").click();
  await expect(page.locator("[data-queue-cancel]")).toBeAttached();

  // a page that knows nothing of messages keeps the tools of the browser at hand
  const terms = await context.newPage();
  await terms.goto(`${service.address}/terms.html`);
  // Closed before the server returns, so no open app page can send the message; only the worker is
  // left to do it.
  await page.close();
  await service.start();
  await context.grantPermissions(["background-sync"]);
  const tools = await context.newCDPSession(terms);
  // Listening starts before the domain is enabled, since enabling it is what brings the
  // registration reports.
  const registered = new Promise<string>((resolve) =>
    tools.on("ServiceWorker.workerRegistrationUpdated", ({ registrations: [found] }) => {
      if (found) resolve(found.registrationId);
    }),
  );
  await tools.send("ServiceWorker.enable");
  const event = { origin: service.address, registrationId: await registered, lastChance: false };
  // Fires the sync event by hand, so the test does not depend on when the browser would do it.
  await tools.send("ServiceWorker.dispatchSyncEvent", { ...event, tag: "quilba-message-queue-v1" });

  const reader = await openInstalled(other, service);
  const history = () => ask(reader, `/api/thread?scope=chat&target=${chat.data.id}`);
  // An array of one element matches only an array of the same length, so a message sent twice
  // fails here.
  await expect.poll(async () => (await history()).data.messages).toMatchObject([{ body: "Напишу без сети" }]);
  await other.close();
});
