/*
 * Lets one of two people block the other through the service, and watches the page of the blocked
 * one change without a reload. Each test first waits until the photo or the message is there,
 * because its absence would otherwise prove nothing.
 */
import { randomUUID } from "node:crypto";
import { expect } from "./service";
import { post, test } from "./two-people";

test("whoever has been blocked sees the photo no more, also where it stands already", async ({ anna, boris }) => {
  // Runs inside Boris's page, so the upload carries his session. Any picture will do, and a
  // refused upload fails here rather than later at a missing photo.
  await boris.evaluate(async () => {
    const photo = await (await fetch("/quilba-icon.png")).blob();
    const reply = await fetch("/api/avatar", { method: "POST", body: photo });
    if (!reply.ok) throw new Error(await reply.text());
  });
  const target = await anna.locator("#sendForm").getAttribute("data-target");
  await post(anna, "thread", { scope: "chat", target, id: randomUUID(), body: "Привет", media: null });
  const photo = anna.locator(".chat-head [data-peer-avatar] img");
  await expect(photo).toBeVisible({ timeout: 20_000 });

  // Anna's own id, asked for in her page: Boris has to name whom he blocks.
  const { id: peer } = await anna.evaluate(async () => (await fetch("/api/me")).json());
  await post(boris, "privacy", { kind: "blocks", peer, active: true });
  await expect(photo).toHaveCount(0, { timeout: 20_000 });
});

test("a conversation that was closed by a block says so, and is there again after it", async ({ anna, boris }) => {
  const target = await anna.locator("#sendForm").getAttribute("data-target");
  await post(anna, "thread", { scope: "chat", target, id: randomUUID(), body: "Привет", media: null });
  const messages = anna.locator("#messages");
  await expect(messages).toHaveText(/Привет/);
  const { id: peer } = await anna.evaluate(async () => (await fetch("/api/me")).json());
  await post(boris, "privacy", { kind: "blocks", peer, active: true });
  await expect(messages).toHaveText("Доступ к переписке закрыт.");
  await post(boris, "privacy", { kind: "blocks", peer, active: false });
  await expect(messages).toHaveText(/Привет/);
  // The refusals during the block must leave no error message behind.
  await expect(anna.locator("#syncStatus")).toBeEmpty();
});
