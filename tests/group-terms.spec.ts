/*
 * Follows a timed membership through the eyes of a reader. Boris founds the group and sets Anna's
 * terms by bare requests, while her page runs the app; the first term ends when she is offline,
 * and a second one must bring back both the messages and her unsent draft.
 */
import { expect, type Page } from "@playwright/test";
import { test } from "./two-people";

/** Asks the service in the name of whoever uses this page. */
const ask = (page: Page, path: string, body?: object) =>
  page.evaluate(
    async ([path, body]) => {
      const headers = { "content-type": "application/json" };
      // A body makes it a POST, none a GET. The status is not looked at, so a refusal comes back
      // as its parsed answer.
      const reply = await fetch(`/api/${path}`, body ? { method: "POST", headers, body: JSON.stringify(body) } : {});
      return reply.json();
    },
    [path, body] as const,
  );

test("a term runs out while somebody reads, and a renewal opens the group again by itself", async ({ anna, boris }) => {
  const founded = {
    requestId: "lake",
    title: "Озеро",
    topic: "Отдых",
    format: "Чат",
    access: "open",
    description: "Лодки",
  };
  const { id: group } = await ask(boris, "groups", founded);
  await ask(anna, "groups/join", { group });
  await ask(boris, "thread", { scope: "group", target: group, id: "m1", body: "Код от сарая 4711", media: null });
  const { id: annaId } = await ask(anna, "me");
  // The term counts from the moment of each call, so a second call replaces the end with a later
  // one.
  const setTerm = (ms: number) =>
    ask(boris, "group-topics/grant", { group, member: annaId, expiresAt: Date.now() + ms });

  await setTerm(12_000);
  await anna.getByRole("button", { name: "Чаты" }).click();
  await anna.locator(`[data-chat="${group}"]`).click();
  await expect(anna.locator("#messages")).toContainText("Код от сарая 4711");
  await anna.locator("#messageInput").fill("Лодка цела");
  // also without a network the device keeps to the term
  await anna.context().setOffline(true);
  await expect(anna.locator("#syncStatus")).toContainText("Срок доступа к группе закончился", { timeout: 15_000 });
  await expect(anna.getByText("Код от сарая 4711")).toHaveCount(0, { timeout: 15_000 });

  await anna.context().setOffline(false);
  // the list follows the server, which has closed the group, too
  await expect(anna.locator(`[data-chat="${group}"]`)).toHaveCount(0, { timeout: 15_000 });
  // Nothing is pressed on Anna's page after this: the group has to reopen by itself.
  await setTerm(3_600_000);
  await expect(anna.locator("#messages")).toContainText("Код от сарая 4711", { timeout: 15_000 });
  await expect(anna.locator("#messageInput")).toHaveValue("Лодка цела");
});
