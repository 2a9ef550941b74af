/*
 * Follows missed calls from the service's records to the conversation, where they appear as cards,
 * count as read once seen, and can be called back. The calls are written into the database
 * directly, so no real call is needed. The page is then told by an event to read them again, and
 * the unread number is asked from the service, not taken from the screen.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";
import { expect, type TestService } from "./service";
import { test } from "./two-people";

const idOf = (service: TestService, name: string) =>
  service.change(({ one }) =>
    one<{ id: string }>("select id from accounts where json_extract(profile, '$.name') = ?", name),
  )?.id ?? "";

/** Adds a call from Boris to Anna that nobody answered. */
function missCall(service: TestService, mode: "audio" | "video"): void {
  const [caller, callee] = [idOf(service, "Борис"), idOf(service, "Анна")];
  // The call began a minute ago and has just ended, so both times lie in the past when the page
  // reads it.
  service.change(({ run, now }) =>
    run(
      `insert into calls (id, caller, callee, status, mode, section, offer, caller_session, created, seen, finished)
       values (?, ?, ?, 'missed', ?, 'chats', '{}', '', ?, ?, ?)`,
      randomUUID(),
      caller,
      callee,
      mode,
      now() - 60_000,
      now() - 60_000,
      now(),
    ),
  );
}

/**
 * Fires the event of a returning line without ever cutting it.
 */
const comeBack = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event("online")));

test("a missed call stands in the conversation, counts as read once seen, and a press on it calls back", async ({
  anna,
  service,
}) => {
  // Collects the page's own reports of seen calls. Reading the number uses GET and isn't counted.
  const posts: string[] = [];
  anna.on("request", (request) => {
    if (request.method() === "POST" && request.url().endsWith("/api/calls/missed"))
      posts.push(request.postData() ?? "");
  });
  const unread = async () => {
    const reply = await anna.evaluate(async () => (await fetch("/api/calls/missed")).json());
    return (reply as { unread: number }).unread;
  };
  missCall(service, "video");
  await comeBack(anna);
  const card = anna.locator(".missed-call-card");
  await expect(card).toContainText("Пропущенный видеозвонок");
  await expect.poll(unread).toBe(0);
  await expect(card).toHaveCount(1);

  // a call behind a dialog doesn't count as seen
  await anna.locator("#chatSettings").click();
  missCall(service, "audio");
  // the page reads the missed calls again after a call
  await anna.evaluate(() => window.dispatchEvent(new Event("quilba-call-over")));
  await expect(card).toHaveCount(2);
  expect(await unread()).toBe(1);
  await anna.keyboard.press("Escape");
  // Closing the dialog is followed by a scroll event, and after that the second call has to count
  // as seen.
  await anna.locator("#messages").dispatchEvent("scroll");
  await expect.poll(unread).toBe(0);
  // Two calls were seen one after the other, and each led to one report.
  expect(posts).toHaveLength(2);

  const callBack = card.first().getByRole("button", { name: "Перезвонить: Борис" });
  await anna.locator("#chatSettings").click();
  await anna.getByRole("button", { name: "Выбрать сообщения" }).click();
  await expect(anna.locator("[data-selection=count]")).toBeVisible();
  // A trial press checks whether the button could be pressed, without doing it. While messages are
  // being selected it must not be, so the attempt has to run into its timeout.
  await expect(callBack.click({ trial: true, timeout: 1000 })).rejects.toThrow();
  await anna.getByRole("button", { name: "Отменить выбор" }).click();

  await callBack.click();
  // this service has no relays, so the text shows that the press has reached the call engine
  await expect(anna.locator("#notice")).toContainText("Звонки пока недоступны");
});
