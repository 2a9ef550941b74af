/*
 * Lets two guests ask for overlapping nights and has the owner confirm both requests from two
 * windows at the same moment, after which one of the two may be confirmed. Requests go straight to
 * the booking endpoint from within each guest's page, and the owner's side is worked through the
 * bookings screen. A third stay over the end of February overlaps neither, so it must be
 * confirmable whatever the race has decided.
 */
import type { Page } from "@playwright/test";
import { addListing } from "../bench/_listings";
import { expect, openApp } from "./service";
import { test } from "./two-people";

/** As the calendar of the flat sends it. */
const askFor = (page: Page, listing: string, start: string, end: string) =>
  page.evaluate(
    async (stay) => {
      // The id of the request is made anew for each call, so two calls are two requests, never a
      // repetition of one.
      const options = { method: "POST", headers: { "content-type": "application/json" }, body: JSON.stringify(stay) };
      return (await fetch("/api/rental-bookings", options)).status;
    },
    { listing, start, end, requestId: crypto.randomUUID() },
  );

test("of two guests who want the same nights one stays, also when the owner confirms both at once", async ({
  anna,
  boris,
  browser,
  service,
}) => {
  const flat = service.change((all) => {
    const owner = all.one<{ id: string }>("select id from accounts where name = 'Борис'")?.id ?? "";
    const rental = { kind: "Аренда", category: "Недвижимость", rental_period: "daily" };
    return addListing(all, owner, { ...rental, title: "Студия у парка", price: 3500.55 });
  });
  const context = await browser.newContext();
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  await openApp(vera, service);

  // These nights are 30 and 31 December and 1 January. The next request wants 1 and 2 January, so
  // they collide on one night, and both are still accepted as requests.
  expect(await askFor(anna, flat, "2027-12-30", "2028-01-02")).toBe(200);
  expect(await askFor(vera, flat, "2028-01-01", "2028-01-03")).toBe(200);
  // the year has this night
  expect(await askFor(vera, flat, "2028-02-28", "2028-03-01")).toBe(200);
  // 2027 has no 29 February, so a date that doesn't exist is refused. This leaves three bookings
  // in the owner's list.
  expect(await askFor(vera, flat, "2027-02-28", "2027-02-29")).toBe(400);

  const windows = [boris, await boris.context().newPage()];
  const booking = (page: Page, start: string) => page.locator(".booking", { hasText: start });
  // Both windows must show the open requests before either is pressed, or the second might no
  // longer offer the button.
  for (const page of windows) {
    await openApp(page, service, "#bookings");
    await expect(page.locator(".booking")).toHaveCount(3);
  }
  // Three nights at 3500.55 make 10 501.65, and the two nights of 28 and 29 February make 7
  // 001.10, which is shown without the last zero.
  await expect(booking(boris, "2027-12-30")).toContainText("10 501,65 ₽");
  await expect(booking(boris, "2028-02-28")).toContainText("7 001,1 ₽");
  const starts = ["2027-12-30", "2028-01-01"];
  // Each window confirms a different one of the two colliding stays, and neither waits for the
  // other.
  await Promise.all(
    windows.map((page, place) =>
      booking(page, starts[place] ?? "")
        .getByRole("button", { name: "Подтвердить заявку" })
        .click(),
    ),
  );
  await booking(boris, "2028-02-28").getByRole("button", { name: "Подтвердить заявку" }).click();
  await boris.reload();
  const states = boris.locator(".booking .state");
  // One winner of the race and the February stay make two. Which of the two it was is left open.
  await expect(states.filter({ hasText: "Подтверждено" })).toHaveCount(2);
  await expect(states.filter({ hasText: "Ожидает подтверждения" })).toHaveCount(1);
  await expect(booking(boris, "2028-02-28").locator(".state")).toHaveText("Подтверждено");

  // the guest of the other nights is told so by the calendar
  await booking(boris, "2028-02-28").getByRole("button", { name: "Календарь объекта" }).click();
  await expect(boris.locator(".month .busy")).toHaveText(["28 ×", "29 ×"]);
  await context.close();
});
