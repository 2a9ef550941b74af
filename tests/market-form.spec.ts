/*
 * Tests the form for a new listing where it is easiest to lose or double something: lost answers,
 * a browser that dies, a dialog closed while sending, and a draft that is picked up later. Photos
 * are made in the page and handed to the file field as buffers, and their colours tell afterwards
 * whether each arrived in its place. The network's faults are queued before the presses that meet
 * them. What counts in the end is what another person sees or what the database holds.
 */
import type { BrowserContext, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { openWindow } from "./killable-browser";
import { expect, openApp, type TestService, test } from "./service";

/** Ten photos of a camera, each a little redder than the one before. */
const makePhotos = (page: Page) =>
  page.evaluate(async () => {
    const canvas = document.createElement("canvas");
    canvas.width = 2800;
    canvas.height = 1400;
    const pen = canvas.getContext("2d") as CanvasRenderingContext2D;
    return Array.from({ length: 10 }, (_, index) => {
      // Red rises in steps of 25, from 0 to 225, so a photo's index can be worked out from its
      // colour.
      pen.fillStyle = `rgb(${index * 25}, 90, 90)`;
      pen.fillRect(0, 0, 2800, 1400);
      // Cuts off the part of the data URL before the comma. What remains is base64 text, which can
      // be passed from the page to Node.
      return canvas.toDataURL("image/jpeg").split(",")[1] ?? "";
    });
  });

/** As somebody else gets them: how red each is, and its size. */
const readPhotos = (page: Page) =>
  page.evaluate(async () => {
    const [listing] = await (await fetch("/api/listings")).json();
    return Promise.all(
      listing.photos.map(async (id: string) => {
        const photo = await createImageBitmap(await (await fetch(`/api/files/${id}`)).blob());
        // One pixel is enough, as each photo is filled with a single colour.
        const pen = new OffscreenCanvas(1, 1).getContext("2d") as OffscreenCanvasRenderingContext2D;
        pen.drawImage(photo, 0, 0);
        // Rounding absorbs the small shifts of JPEG: a red of 77 divided by 25 gives 3.08 and so
        // 3. The size is returned along with it to check the scaling.
        return [Math.round((pen.getImageData(0, 0, 1, 1).data[0] ?? 0) / 25), photo.width, photo.height];
      }),
    );
  });

const publish = (page: Page) => page.locator("#listingForm [type=submit]");
const openForm = (page: Page) => page.locator(".section-bar [data-create-listing]").click();

test("a listing with ten photos comes through a bad line and two deaths of the browser, once", async ({
  killable,
  browser,
  service,
}) => {
  // Triples the time limit, since the test starts the browser three times and sends with a delay.
  test.slow();
  const network = await openFaultyNetwork(service);
  let context: BrowserContext;
  // Begins a new life of the browser. It signs in again each time, and sets the delay last, so
  // that it falls on what the form sends and not on the opening of the page.
  async function openMarket(): Promise<Page> {
    context = await killable.start();
    await service.signIn(context, "Анна");
    const page = await openWindow(context);
    await openApp(page, network, "#market");
    await openForm(page);
    network.delayMs = 1500;
    return page;
  }
  // Kills the browser and then clears the network's faults, so that nothing left over meets the
  // next life.
  async function die(): Promise<void> {
    await killable.kill();
    network.heal();
  }

  let page = await openMarket();
  const files = (await makePhotos(page)).map((photo, index) => ({
    name: `${index}.jpg`,
    mimeType: "image/jpeg",
    buffer: Buffer.from(photo, "base64"),
  }));
  await page.getByLabel("Заголовок").fill("Стол <b>дубовый</b>");
  await page.getByLabel("Описание и условия").fill("Почти новый");
  await page.getByLabel("Цена / бюджет, ₽").fill("4200");
  // nothing goes out before its photos
  await page.getByLabel("Цена / бюджет, ₽").press("Enter");
  await page.locator("#listingForm [type=file]").setInputFiles(files);
  // The draft must be on the device before the browser is killed, or there would be nothing to
  // restore.
  await expect(page.locator("#listingForm > [role=status]").first()).toHaveText("Черновик сохранён на этом устройстве");
  await die();

  page = await openMarket();
  await page.getByRole("button", { name: "Восстановить сохранённый черновик" }).click();
  await expect(page.getByLabel("Заголовок")).toHaveValue("Стол <b>дубовый</b>");
  await expect(page.locator("[data-photos] img")).toHaveCount(10);
  // The number of uploads whose answer gets lost. Each is followed in the queue by one that goes
  // through, which is the repeat of the same photo.
  const lost = 3;
  for (let photo = 0; photo < lost; photo += 1) {
    network.next("POST /api/upload", "broken answer");
    network.next("POST /api/upload", "none");
  }
  // Queued for the listing itself, which is sent only after all its photos have gone through.
  network.next("POST /api/listings", "broken answer");
  // a press goes on where the one before it has failed
  for (let presses = 0; presses <= lost; presses += 1) {
    // Four presses in all. The first three each end at a broken upload. The fourth repeats the
    // third photo, sends the other seven and then the listing, whose answer is lost too. Waiting
    // for the button to be enabled and then disabled keeps one press from running into the next.
    await expect(publish(page)).toBeEnabled({ timeout: 30_000 });
    await publish(page).click();
    await expect(publish(page)).toBeDisabled();
  }
  // The first letter is left out so that the word matches with a capital and without.
  await expect(page.locator("#listingForm .form-error")).toContainText("одтверждени", { timeout: 30_000 });
  // Ten photos and three repeats make 13 uploads. Starting over at each press would make more.
  expect(network.calls.filter((call) => call === "POST /api/upload")).toHaveLength(files.length + lost);
  await die();

  page = await openMarket();
  await page.getByRole("button", { name: "Восстановить сохранённый черновик" }).click();
  // The listing was stored before the browser died, so this sends it a second time, and it must
  // still appear once.
  await publish(page).click();
  await expect(page.locator("#notice")).toHaveText("Объявление опубликовано", { timeout: 60_000 });
  await expect(page.locator(".listing", { hasText: "Стол <b>дубовый</b>" })).toHaveCount(1);
  await openForm(page);
  // Once published, the draft is gone: the new form is empty and offers nothing to restore.
  await expect(page.getByLabel("Заголовок")).toHaveValue("");
  await expect(page.getByRole("button", { name: "Восстановить сохранённый черновик" })).toBeHidden();
  await network.close();

  const other = await browser.newContext();
  await service.signIn(other, "Борис");
  const boris = await other.newPage();
  await openApp(boris, service, "#market");
  await expect(boris.locator(".listing", { hasText: "Стол <b>дубовый</b>" })).toHaveCount(1);
  // The photo with index 3 has to come back as [3, 1400, 700]: in its place, and with the 2800 by
  // 1400 pixels halved.
  expect(await readPhotos(boris)).toEqual(files.map((_, index) => [index, 1400, 700]));
  await other.close();
});

/**
 * Leaves out the sample listings and sorts by creation, so the result can be compared as a list.
 */
const titles = (service: TestService) =>
  service.change(({ all }) =>
    all<{ title: string }>("select title from listings where owner not like 'sample-%' order by created").map(
      ({ title }) => title,
    ),
  );

test("a late answer leaves alone what was written since; what was changed after a lost one is another listing", async ({
  page,
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  await service.signIn(context, "Анна");
  await openApp(page, network, "#market");
  const title = page.getByLabel("Заголовок");
  const toast = page.locator("#notice");
  async function write(text: string): Promise<void> {
    await openForm(page);
    await title.fill(text);
    await page.getByLabel("Описание и условия").fill("Почти новый");
    await page.getByLabel("Цена / бюджет, ₽").fill("100");
  }

  await write("Стол");
  // Gives the test time to close the dialog and write the next listing while the first is still on
  // its way.
  network.delayMs = 1500;
  await publish(page).click();
  await expect(page.getByText("Сохраняем объявление…")).toBeVisible();
  await page.locator("#modal [data-close]").click();
  await write("Стул");
  await expect(toast).toHaveText("Объявление опубликовано");
  // The answer for the first listing must not empty the form that by now holds the second.
  await expect(title).toHaveValue("Стул");
  network.heal();

  network.next("POST /api/listings", "broken answer");
  await publish(page).click();
  await expect(page.locator("#listingForm .form-error.error")).toBeVisible();
  // The service has stored the former text though its answer was lost. The changed text is
  // therefore no repeat: the next press reports the version already saved, and the one after it
  // publishes the new text as a listing of its own.
  await title.fill("Стул с подушкой");
  await publish(page).click();
  await expect(page.locator("#listingForm .form-error")).toContainText("Прежняя версия уже сохранена.");
  await publish(page).click();
  await expect(page.locator("#listingForm")).toBeHidden();
  // Three listings in order of creation, so the one with the lost answer was stored once.
  expect(titles(service)).toEqual(["Стол", "Стул", "Стул с подушкой"]);
  await network.close();
});

test("whoever comes back to the form begins at its top, where his draft is offered", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#market");
  await openForm(page);
  await page.getByLabel("Заголовок").fill("Стол");
  const photo = Buffer.from((await makePhotos(page))[0] ?? "", "base64");
  // The same photo under four names, as only their number and order matter here.
  const files = ["1.jpg", "2.jpg", "3.jpg", "4.jpg"].map((name) => ({ name, mimeType: "image/jpeg", buffer: photo }));
  await page.locator("#listingForm [type=file]").setInputFiles(files);
  // This button belongs to the last photo, further down the form, so the click scrolls there. The
  // form must not come back at that position.
  await page.getByRole("button", { name: "На обложку: фото 4" }).click();
  await page.locator("#modal [data-close]").click();
  await openForm(page);
  await expect(page.getByRole("button", { name: "Восстановить сохранённый черновик" })).toBeInViewport();
});
