import type { Page } from "@playwright/test";
import { expect, openApp, type TestService, test } from "./service";

/** Anna types something on her phone, and a tenth of a second later the page is gone. */

test.use({ viewport: { width: 390, height: 844 } });

interface LeftForm {
  name: string;
  open: (page: Page, service: TestService) => Promise<unknown>;
  field: string;
  /** The button that gives the text back, where that doesn't come by itself. */
  offer?: string;
}

const forms: LeftForm[] = [
  {
    name: "a note",
    async open(page, service) {
      await openApp(page, service, "#notebook");
      await page.locator("[data-note-action=new-note]").click();
    },
    field: "#noteForm textarea",
    offer: "Восстановить черновик",
  },
  {
    name: "a listing",
    async open(page, service) {
      await openApp(page, service, "#market");
      await page.locator(".section-bar [data-create-listing]").click();
    },
    field: "#listingForm [name=title]",
    offer: "Восстановить сохранённый черновик",
  },
  {
    name: "a client of the salon",
    open: (page, { address }) => page.goto(`${address}/beauty-crm.html?business=salon#clients`),
    field: "form[data-kind=client] [name=name]",
  },
];

for (const { name, open, field, offer } of forms)
  test(`${name} that was being written when the page went is still there`, async ({ context, service }) => {
    const owner = await service.signIn(context, "Анна");
    service.change(({ run }) => {
      run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner);
      run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", owner);
    });
    const page = await context.newPage();
    await openApp(page, service);
    await open(page, service);
    const text = page.locator(field);
    if (!offer) await page.locator(".adding", { has: text }).locator("summary").click();
    await text.fill("Лыж");
    // by then the device has been opened for this form
    await page.waitForTimeout(1000);
    await text.fill("Лыжи");
    await page.waitForTimeout(100);
    await page.close();

    const next = await context.newPage();
    await open(next, service);
    if (offer) await next.getByRole("button", { name: offer }).click();
    await expect(next.locator(field)).toHaveValue("Лыжи");
  });
