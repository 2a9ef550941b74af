/*
 * Fills the service with 250 accounts and checks that the ones far down the list can be reached on
 * a phone-sized screen. The people page and the calls page are scrolled to the last name, while
 * the call picker and the member choice of an agreement are searched. The accounts go straight
 * into the database before the app is opened.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, type TestService, test } from "./service";

test.use({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true });

const members = 250;

function addMembers(service: TestService): void {
  service.change(({ atomic, run }) =>
    atomic(() => {
      for (let number = 0; number < members; number += 1) {
        // Three digits keep the order of the texts the same as that of the numbers: 7 becomes
        // "Житель 007", and the last one is "Житель 249".
        const name = `Житель ${String(number).padStart(3, "0")}`;
        const profile = JSON.stringify({
          name,
          city: "Казань",
          allow_calls: 1,
          roles: '["Клиент"]',
          territories: "[]",
        });
        run(
          "insert into accounts (id, created, nickname, profile) values (?, 1, ?, ?)",
          `m${number}`,
          `m_${number}`,
          profile,
        );
      }
    }),
  );
}

/** Scrolls down until the text is there: the next people are read meanwhile. */
async function scrollTo(page: Page, scroller: string, text: string): Promise<void> {
  // Rows that are added make the place higher, so one scroll is not enough. An attempt gives up
  // after 300 ms and the next one scrolls to the new end.
  await expect(async () => {
    await page.locator(scroller).evaluate((place) => place.scrollTo(0, place.scrollHeight));
    await expect(page.locator(scroller).getByText(text).first()).toBeVisible({ timeout: 300 });
  }).toPass();
}

test("in a large community everybody is found: by scrolling, and by a search", async ({ context, page, service }) => {
  await service.signIn(context, "Анна");
  addMembers(service);
  await openApp(page, service, "#people");
  await expect(page.locator(".person").first()).toContainText("Анна");
  await scrollTo(page, "main", "Житель 249");

  await openApp(page, service, "#calls");
  // With 250 more accounts the list stops at 99, so the people looked for below are beyond what is
  // loaded at first.
  await expect(page.locator("[data-call-people] [role=status]")).toHaveText("Контактов больше 99 · найдено: 99");
  await page.getByRole("button", { name: "Новый звонок" }).click();
  const picker = page.locator(".call-picker");
  await picker.getByRole("searchbox").fill("житель 248");
  await expect(picker.locator(".call-person")).toHaveText([/Житель 248/]);
  await picker.getByRole("button", { name: "Закрыть" }).click();
  await scrollTo(page, "main", "Житель 249");

  await page.goto(`${service.address}/agreements.html`);
  await page.locator("#create [name=title]").fill("Субботник");
  await page.getByRole("button", { name: "Создать карточку" }).click();
  const card = page.locator(".affair");
  await card.getByLabel("Найти участника").fill("житель 247");
  await expect(card.locator("[name=peer] option")).toHaveText(["Житель 247"]);
  await card.getByRole("button", { name: "Пригласить участника" }).click();
  await expect(card.locator(".members")).toContainText("Житель 247 (приглашение отправлено)");
  // The search had narrowed the choice to one name. After the invitation it is back at 99.
  await expect(card.locator("[name=peer] option")).toHaveCount(99);
});
