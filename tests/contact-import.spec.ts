/*
 * Builds address book exports as text, feeds them to the contacts page through its file chooser or
 * a replaced contact picker, and compares the status line with the rows in the database. The card
 * builders are deterministic: the number of a card decides its format, its name and its phones, so
 * the expected counts and rows follow from the numbers alone. Rows that were there before an
 * import are counted first and subtracted, because the account may already own some.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Imports the entries that a phone has exported into the address book. */

const status = (page: Page) => page.locator("#status");

/** Writes a field as Android does: quoted-printable, in lines of at most 76 characters. */
function quoted(name: string, text: string): string {
  // Encodes bytes, not letters. A Cyrillic letter takes two of them, so a group of 20 holds
  // "Константин" exactly, while the next group starts with the space and ends in the middle of a
  // letter. A reader has to join the lines before it decodes UTF-8.
  const codes = [...Buffer.from(text)].map((code) => `=${code.toString(16).toUpperCase().padStart(2, "0")}`);
  const lines = [];
  while (codes.length) lines.push(codes.splice(0, 20).join(""));
  return `${name};CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:${lines.join("=\r\n")}`;
}

const nameOf = (n: number) => `Константин Чернышевский-Баранов ${n}`;
/**
 * Card 1 gives 1000001 and thus "100-00-01"; the seven digits hold up to card 8,999,999.
 */
const numberOf = (n: number) => `${1_000_000 + n}`.replace(/(...)(..)(..)/, "$1-$2-$3");

/** Every tenth card is broken, and every other one has the format of an old phone. */
function card(n: number): string {
  // Of 2,000 cards, 100 end up here, complete but without a usable number, and 100 in the next
  // line, cut off before END:VCARD.
  if (n % 20 === 10) return "BEGIN:VCARD\r\nVERSION:2.1\r\nTEL;CELL:доб. 12\r\nN:;Кабинет;;;\r\nEND:VCARD\r\n";
  if (n % 20 === 0) return "BEGIN:VCARD\r\n\u0000\u0001\r\n";
  const old = ["VERSION:2.1", quoted("N", `Чернышевский-Баранов ${n};Константин;;;`), quoted("FN", nameOf(n))];
  const names = n % 2 ? old : ["VERSION:3.0", `N:${n};Константин;;;`, `FN:${nameOf(n)}`];
  const phones = [`TEL;CELL:8 (916) ${numberOf(n)}`, `TEL;HOME:+7 495 ${numberOf(n)}`];
  return ["BEGIN:VCARD", ...names, ...phones, "END:VCARD", ""].join("\r\n");
}

const cards = (count: number) => Array.from({ length: count }, (_, index) => card(index + 1)).join("");

async function importFile(page: Page, text: string): Promise<void> {
  // The wait starts before the click, or the event could pass unnoticed.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Импорт с телефона" }).click();
  const file = { name: "contacts.vcf", mimeType: "text/vcard", buffer: Buffer.from(text) };
  await (await chooser).setFiles(file);
  await page.getByRole("button", { name: "Сохранить", exact: true }).click();
}

/**
 * The order of rowid is that of insertion here, so new entries stand behind the old ones in the
 * order of the file.
 */
const readBook = (service: TestService, owner: string) =>
  service.change(({ all }) =>
    all<{ name: string; phone: string }>("select name, phone from address_book where owner = ? order by rowid", owner),
  );

test("2,000 cards of old and new phones come in once, and the broken ones are counted", async ({
  page,
  context,
  service,
}) => {
  test.setTimeout(120_000);
  const olga = await service.signIn(context, "Ольга");
  const before = readBook(service, olga).length;
  await page.goto(`${service.address}/contacts.html`);
  const file = cards(2000);
  await importFile(page, file);
  // The total is 1900 because the 100 cards without an end aren't counted as contacts; the final
  // 200 errors include them together with the 100 that lack a number.
  await expect(status(page)).toHaveText(/^Импортируем контакты: \d+ из 1900/);
  await expect(status(page)).toHaveText("Импортировано: 1800. Ошибок: 200. Приглашения не отправлялись.", {
    timeout: 60_000,
  });
  const book = readBook(service, olga).slice(before);
  expect(book).toHaveLength(1800);
  // One entry per card: the mobile number is taken, its leading 8 turned into +7, and the second
  // number makes no entry of its own.
  for (const n of [1, 2]) expect(book[n - 1]).toEqual({ name: nameOf(n), phone: `+7916100000${n}` });
  await expect(page.getByText(nameOf(1), { exact: true })).toBeVisible();

  await importFile(page, file);
  // Entries that exist already count neither as imported nor as errors.
  await expect(status(page)).toHaveText("Импортировано: 0. Ошибок: 200. Приглашения не отправлялись.");
  expect(readBook(service, olga)).toHaveLength(before + 1800);
});

test("on a slow line nobody comes in twice, and the result stands although the list can't be read again", async ({
  page,
  context,
  service,
}) => {
  const olga = await service.signIn(context, "Ольга");
  const network = await openFaultyNetwork(service);
  await openApp(page, network as unknown as TestService);
  await untilInstalled(page);
  await page.goto(`${network.address}/contacts.html`);
  await expect(page.getByRole("button", { name: "Импорт с телефона" })).toBeVisible();
  // The page must have read the list before the row below is inserted, or its copy wouldn't be out
  // of date.
  await page.waitForLoadState("networkidle");
  const before = readBook(service, olga).length;
  // this entry was added on another device after the page had read the list
  service.change(({ run }) =>
    run("insert into address_book values ('c1', ?, 'Костя', '+79161000001', '', '', '')", olga),
  );
  network.delayMs = 1500;
  await importFile(page, cards(3));
  await expect(status(page)).toHaveText("Импортируем контакты: 2 из 3", { timeout: 20_000 });
  network.closed = "GET /api/address-book";
  // Card 1 has the number under which Костя was just added, so two of three are new: the number
  // decides, not the name.
  await expect(status(page)).toHaveText("Импортировано: 2. Ошибок: 0. Приглашения не отправлялись.", {
    timeout: 20_000,
  });
  // Leaves time for a failed reading of the list to replace the result in the status line.
  await page.waitForTimeout(4000);
  await expect(status(page)).toHaveText("Импортировано: 2. Ошибок: 0. Приглашения не отправлялись.");
  network.closed = null;
  await importFile(page, cards(3));
  await expect(status(page)).toHaveText("Импортировано: 0. Ошибок: 0. Приглашения не отправлялись.", {
    timeout: 20_000,
  });
  expect(readBook(service, olga)).toHaveLength(before + 3);
  await network.close();
});

test("from the phone's own window, in the country of the own number", async ({ page, context, service }) => {
  const ales = await service.signIn(context, "Алесь");
  // The unconfirmed login gives the account a Belarusian number, by which the national "8 (029)
  // 123-45-67" below becomes +375291234567.
  service.change(({ run }) =>
    run("insert into logins (contact, account, confirmed) values ('+375291112233', ?, 0)", ales),
  );
  await page.addInitScript(() => {
    // The first call selects nobody, which counts as a cancelled import; the second returns Янка,
    // whose "112" yields neither an entry nor an error.
    const answers = [[], [{ name: ["Янка"], tel: ["8 (029) 123-45-67", "112"], email: [] }]];
    Object.assign(navigator, { contacts: { select: async () => answers.shift() } });
  });
  await page.goto(`${service.address}/contacts.html`);
  const button = page.getByRole("button", { name: "Импорт с телефона" });
  await button.click();
  await expect(status(page)).toHaveText("Импорт отменён.");
  await button.click();
  await page.getByRole("button", { name: "Сохранить", exact: true }).click();
  await expect(status(page)).toHaveText("Импортировано: 1. Ошибок: 0. Приглашения не отправлялись.");
  await expect(page.getByText("+375291234567")).toBeVisible();
});
