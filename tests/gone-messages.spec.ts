/*
 * Checks what stays on Boris's device after Anna deletes a message or its time runs out. The
 * fixture signs both in, creates their chat and starts the app for Boris alone; Anna acts through
 * bare requests from a plain page. Each test fills the device with prepare, removes something,
 * then cuts the network and asks for the attachment, so that an answer can only come from the
 * device.
 */
import type { Page } from "@playwright/test";
import { prepare } from "./preparation";
import { test as base, expect, openApp, untilInstalled } from "./service";

/** What somebody deletes, or lets disappear, also goes from the device of the other one. */

interface Conversation {
  /** Has the app, and looks at his list. */
  boris: Page;
  sendPhoto(id: string): Promise<void>;
  /** What Anna does in the conversation, or Boris when he is named. */
  post(path: string, form: object, who?: Page): Promise<void>;
  /** Whether the attachment of a message opens on Boris's device without a network. */
  opensOffline(id: string): Promise<boolean>;
}

/**
 * The address is relative, so the page must already show something from the service. A refusal
 * throws with the service's own text and stops the test at that call.
 */
const post = (page: Page, path: string, form: object) =>
  page.evaluate(
    async ([url, body]) => {
      const headers = { "content-type": "application/json" };
      const response = await fetch(url, { method: "POST", headers, body });
      if (!response.ok) throw new Error(await response.text());
      return response.json();
    },
    [`/api/${path}`, JSON.stringify(form)] as const,
  );

const test = base.extend<{ conversation: Conversation }>({
  async conversation({ browser, page: boris, context, service }, use) {
    const peer = await service.signIn(context, "Борис");
    const other = await browser.newContext();
    await service.signIn(other, "Анна");
    const anna = await other.newPage();
    // Any page of the service will do: it gives Anna's requests their origin without starting the
    // app for her.
    await anna.goto(`${service.address}/terms.html`);
    const address = { scope: "chat", target: (await post(anna, "chats", { peer })).id };

    await openApp(boris, service);
    await untilInstalled(boris);
    await use({
      boris,
      post: (path, form, who = anna) => post(who, path, { ...address, ...form }),
      async sendPhoto(id) {
        const media = await anna.evaluate(async () => {
          const photo = await (await fetch("/quilba-icon.png")).blob();
          return (await (await fetch("/api/upload", { method: "POST", body: photo })).json()).id;
        });
        await post(anna, "thread", { ...address, id, body: "", media });
      },
      async opensOffline(message) {
        await context.setOffline(true);
        const path = `/api/chat-file?${new URLSearchParams({ ...address, message })}`;
        // With the network cut, a fetch that nothing answers would reject and fail the test. False
        // therefore means that something on the device answered with an error status.
        const isOpen = await boris.evaluate(async (url) => (await fetch(url)).ok, path);
        await context.setOffline(false);
        // The page notices the returning network with a delay; without this wait the next step
        // could still meet it in its offline state.
        await expect(boris.locator("html")).not.toHaveClass(/quilba-offline/);
        return isOpen;
      },
    });
    await other.close();
  },
});

test("a deleted photo goes from the other one's device, with his chat open or not", async ({ conversation }) => {
  const { boris, post, sendPhoto, opensOffline } = conversation;
  const remove = (message: string) => post("message-action", { message, action: "delete" });
  for (const id of ["closed", "open", "starred", "kept"]) await sendPhoto(id);
  // Boris's own star is what later keeps this photo on his device, although Anna deletes it for
  // both.
  await post("message-action", { message: "starred", action: "favorite", active: true }, boris);
  await prepare(boris);
  for (const id of ["closed", "open", "starred"]) expect(await opensOffline(id)).toBe(true);

  await remove("closed");
  // The chat has not been opened yet, so the photo must go while Boris only has his list on the
  // screen.
  await prepare(boris);
  expect(await opensOffline("closed")).toBe(false);

  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  await remove("starred");
  await remove("open");
  // "closed", "starred" and "open" make three; "kept" is not deleted. Waiting for the notices also
  // makes sure that the deletions have arrived before the device is asked.
  await expect(boris.locator(".message-text", { hasText: "Сообщение удалено" })).toHaveCount(3);
  expect(await opensOffline("open")).toBe(false);
  for (const id of ["starred", "kept"]) expect(await opensOffline(id)).toBe(true);
});

test("a disappearing photo ends on the other one's device without a network, and so does its quote", async ({
  context,
  conversation,
  service,
}) => {
  const { boris, post, sendPhoto, opensOffline } = conversation;
  await sendPhoto("photo");
  await post("thread", { id: "secret", body: "Код 4711", media: null });
  await post("thread", { id: "answer", body: "Запомнил", media: null, replyTo: "secret" }, boris);
  // Opening the chat, preparing and the first check must fit into these 15 seconds. The wait below
  // takes only what is left of them: 9 seconds if 6 have passed.
  const expires = Date.now() + 15_000;
  service.change(({ run }) => run("update messages set expires = ? where id in ('photo', 'secret')", expires));
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  await expect(boris.locator(".reply-quote")).toContainText("Код 4711");
  await prepare(boris);
  expect(await opensOffline("photo")).toBe(true);

  await context.setOffline(true);
  await boris.waitForTimeout(expires - Date.now());
  await openApp(boris, service);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  // A list demands exactly these elements, so the photo and the secret must both be gone and just
  // the answer left.
  await expect(boris.locator(".message-text")).toHaveText(["Запомнил"]);
  await expect(boris.locator(".reply-quote-unavailable")).toBeVisible();
  expect(await opensOffline("photo")).toBe(false);
});
