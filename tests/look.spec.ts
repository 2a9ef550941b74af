/*
 * Measures pages as the browser has laid them out, to find words that are cut off, broken, crowded
 * or lying over one another. The tests fill accounts with very long words or with ordinary names,
 * set a screen and often a larger text, and visit the pages in turn, waiting for something a page
 * shows before it is measured. The measuring functions mostly return lists of what went wrong, so
 * a failed comparison with an empty list names the places. Sizes go from a desk down to a window
 * of 320 by 256 pixels.
 */
import type { Locator, Page } from "@playwright/test";
import { welcome } from "../service/samples/samples";
import { enlarge, overlaps } from "./reading";
import { expect, openApp, test } from "./service";

/**
 * A single word without a space gives the browser no ordinary place to wrap, which makes it the
 * hardest content for a narrow column.
 */
const longWord = "Превысокомногорассмотрительствующий";
const longTitle = "Сверхдоброжелательносадоводческое";

/** What stands beyond the side of the screen, or lost its lower lines. */
const cutOff = (page: Page) =>
  page.evaluate(() => {
    // This function runs inside the page and can use nothing from the test around it. Only plain
    // strings come back: the tag, the class and the first 30 characters, enough to find the part.
    const parts = document.querySelectorAll<HTMLElement>("#main *, dialog[open], dialog[open] *, .top *, .bottom *");
    // The width leaves out parts of a pixel or less, the usual size of text meant for screen
    // readers alone. Inline elements have a clientWidth of 0, so they are judged through the block
    // around them.
    const isSeen = (part: HTMLElement) => part.checkVisibility({ visibilityProperty: true }) && part.clientWidth > 1;
    const mayScroll = (part: HTMLElement) => /auto|scroll/.test(getComputedStyle(part).overflowX);
    // A part within a box that scrolls sideways and has more to show can be reached, so it isn't
    // reported. The main area and dialogs don't count as such boxes: if they scroll sideways,
    // their content is too wide.
    const isBeside = (part: HTMLElement) => {
      for (let around = part.parentElement; around; around = around.parentElement)
        if (!around.matches("#main, dialog") && around.scrollWidth > around.clientWidth && mayScroll(around))
          return false;
      const { left, width } = part.getBoundingClientRect();
      const isOpen = getComputedStyle(part).overflowX === "visible";
      // Where overflow is visible, content painted past the box counts too. On a screen of 360, a
      // box at 20 that is 300 wide and holds 350 ends at 370 and is reported; with hidden overflow
      // it ends at 320 and passes. One pixel is allowed for rounding.
      return left + (isOpen ? Math.max(width, part.scrollWidth) : width) > innerWidth + 1;
    };
    // Text higher than its box is lost only when the overflow is hidden; otherwise it is still
    // painted below. A difference of up to 4 pixels isn't counted.
    const isLow = (part: HTMLElement) =>
      part.matches("button, strong, h1, h2, h3, small") &&
      part.scrollHeight > part.clientHeight + 4 &&
      getComputedStyle(part).overflowY === "hidden";
    return [...parts]
      .filter((part) => isSeen(part) && (isBeside(part) || isLow(part)))
      .map((part) => `${part.tagName} ${part.className} ${part.textContent?.slice(0, 30)}`);
  });

test.describe("on a narrow phone", () => {
  test.use({ viewport: { width: 360, height: 780 }, hasTouch: true, isMobile: true });

  for (const size of [100, 130, 200])
    test(`words of any length fit at a text size of ${size} %`, async ({ page, context, service }) => {
      const anna = await service.signIn(context, "Анна");
      service.change((own) => {
        // The samples must be there before the updates, which find their rows by id or by text. An
        // SQL update that matches no row raises no error, so the long words would simply be
        // missing from the pages.
        own.atomic(() => welcome(own, anna));
        for (const id of ["sample-marina", "sample-ilya"]) {
          const { profile } = own.one<{ profile: string }>("select profile from accounts where id = ?", id) ?? {};
          // The stored profile is spread first, so that its other fields stay as they were and
          // only these three are replaced.
          const named = { ...JSON.parse(profile ?? ""), name: longWord, city: longWord, bio: longWord };
          own.run("update accounts set profile = ? where id = ?", JSON.stringify(named), id);
        }
        own.run("update address_book set name = ? where email = ''", longWord);
        own.run("update messages set body = ? where body = 'Едем туда?'", longWord.repeat(2));
        own.run(
          "update chats set title = @word, topic = @word, description = @word, city = @word, format = 'Форум' where id = 'sample-karelia'",
          { word: longTitle },
        );
        own.run("insert into calendar_preferences (account, enabled) values (?, 1)", anna);
        own.run(
          `insert into own_events (id, owner, title, starts_at, ends_at, country, city, district)
           values ('e1', ?, @word, 4e12, 4e12 + 1, '', @word, @word)`,
          anna,
          { word: longWord },
        );
        own.run("insert into notebooks (id, owner, title, created) values ('book', ?, ?, 0)", anna, longWord);
        // The inner select gives two rows, so one statement writes an active note and one in the
        // trash. The state serves as the id as well, and the loop over the notebook's views looks
        // for the same two words.
        own.run(
          `insert into notes (id, owner, notebook, body, due_at, state, source, created, updated)
           select state, @anna, 'book', @word, 4e12, state, @word, 0, 0 from (select 'active' as state union select 'trash')`,
          { anna, word: longWord },
        );
        // The guest books a listing of another owner, from today until tomorrow by the database's
        // clock. If nobody else had a listing, no booking would be written and nothing would fail
        // here.
        own.run(
          `insert into rental_bookings (id, listing, guest, arrival, departure, status, created)
           select 'b1', id, ?, date(), date('now', '1 day'), 'confirmed', 0 from listings where owner <> ? limit 1`,
          anna,
          anna,
        );
        own.run("update listings set title = @word, city = @word, district = @word, price = 1e12", { word: longWord });
      });
      await enlarge(page, size);

      await openApp(page, service);
      // Besides waiting for the list, this proves that the long names have reached the screen;
      // short ones would fit and the measuring would mean little.
      await expect(page.locator(".chat-row").first()).toContainText(longWord);
      expect(await cutOff(page)).toEqual([]);
      for (const [route, title] of [
        ["people", "Найти человека"],
        ["privacy", "Конфиденциальность"],
        ["more", "Ваш QUILBA"],
        ["market", "Rozo-vozide"],
        ["jobs", "Работа рядом"],
        ["calendar", "Личный календарь"],
        ["notebook", "Блокнот"],
      ] as const) {
        // After the first opening only the hash changes, so no new document is loaded and goto can
        // return before the section is drawn. The heading tells when the old section has gone.
        await page.goto(`${service.address}/app#${route}`);
        await expect(page.locator("#main h1")).toHaveText(title);
        expect(await cutOff(page), route).toEqual([]);
      }
      // The loop above ends on the notebook, and these steps use the menu of that page. A route
      // added after it would leave them on the wrong screen.
      for (const view of ["active", "trash"]) {
        await page.getByLabel("Меню блокнота").selectOption(view);
        await expect(page.locator(`[data-note=${view}]`)).toBeVisible();
        expect(await cutOff(page), `notebook: ${view}`).toEqual([]);
      }
      await page.goto(`${service.address}/app#groups`);
      const community = page.locator(".community", { hasText: longTitle });
      await expect(community).toBeVisible();
      expect(await cutOff(page), "communities").toEqual([]);
      await community.getByRole("button", { name: "Открыть" }).click();
      await expect(page.locator(".forum h1")).toHaveText(longTitle);
      expect(await cutOff(page), "forum").toEqual([]);
      await page.goto(`${service.address}/account`);
      await expect(page.locator(".active-session")).toBeVisible();
      expect(await cutOff(page), "account").toEqual([]);
      await page.goto(`${service.address}/app#chats`);
      await page.getByRole("button", { name: longWord }).first().click();
      await page.locator("#attachFile").click();
      await page.getByRole("button", { name: "Контакт", exact: true }).click();
      await expect(page.locator(".attach-contacts")).toContainText(longWord);
      expect(await cutOff(page), "contacts to attach").toEqual([]);
      await page.locator(".attach [data-close]").click();
      await page.getByRole("button", { name: "Действия" }).first().click();
      await page.locator("dialog[open] button").first().waitFor();
      expect(await cutOff(page)).toEqual([]);
      await page.locator('[data-msg="select"]').click();
      await page.getByRole("toolbar").getByRole("button", { name: "Переслать" }).click();
      // Two accounts were given the same long name, so the list must offer two such buttons before
      // it is measured.
      await expect(page.locator("dialog[open]").getByRole("button", { name: longWord })).toHaveCount(2);
      expect(await cutOff(page), "forwarding").toEqual([]);
    });
});

test.describe("on the smallest phone", () => {
  test.use({ viewport: { width: 320, height: 640 }, hasTouch: true, isMobile: true });

  /** Words that broke or touch the next one in their bar, and what scrolls though its bars should stay. */
  const crowded = (page: Page) =>
    page.evaluate(() => {
      const { scrollWidth, scrollHeight } = document.documentElement;
      const found = scrollWidth > innerWidth || scrollHeight > innerHeight ? ["the page scrolls"] : [];
      for (const line of document.querySelectorAll(".bottom, .section-bar, .inbox-head")) {
        // Starts anew for each bar. The next words must begin at least 2 pixels after the last
        // ones: after an end at 80, at 82 or later. With -2 the first words may begin at 0, the
        // very side of the screen.
        let edge = -2;
        for (const part of line.querySelectorAll("small, h1")) {
          // A range around the contents measures the words themselves. The box of the element
          // could be wider than they are, and would hide both a gap and a break.
          const range = new Range();
          range.selectNodeContents(part);
          const { left, right } = range.getBoundingClientRect();
          const text = part.textContent ?? "";
          // A part that isn't displayed has an empty rectangle at 0. It is passed over before the
          // edge is set, or the next words would be compared with 0 and a collision missed.
          if (right === 0) continue;
          // More rectangles than words means that a word was broken: two words may take two lines,
          // but not three. The other two conditions find words too near to those before them, or
          // past the side of the screen.
          if (range.getClientRects().length > text.split(/\s/).length || left < edge + 2 || right > innerWidth)
            found.push(text);
          edge = right;
        }
      }
      return found;
    });

  for (const size of [100, 130])
    test(`bars hold their words and stay where they are at a text size of ${size} %`, async ({
      page,
      context,
      service,
    }) => {
      await service.signIn(context, "Ольга Дмитриевна");
      const goods = { title: longWord, type: "product", price: 100, duration: 5, category: longWord };
      service.change(({ run }) =>
        run(
          "insert into crm_records (id, org, kind, version, payload) values ('cream', 'sample-salon', 'catalog', 1, ?)",
          JSON.stringify(goods),
        ),
      );
      await enlarge(page, size);
      // Each address comes with something that stands there only when the page is filled. An empty
      // page would pass both measures, having nothing to measure.
      for (const [address, shown] of [
        ["/app#chats", ".chat-row"],
        ["/app#market", ".listing"],
        ["/agreements.html", "#quilbaFloatingNav"],
        ["/beauty-crm.html#products", ".records th[scope]"],
      ] as const) {
        await page.goto(`${service.address}${address}`);
        await expect(page.locator(shown).first()).toBeVisible();
        expect(await crowded(page), address).toEqual([]);
        expect(await cutOff(page), address).toEqual([]);
      }
    });
});

test("a mouse, which can't push a line of words aside, reaches the last one", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  // This check doesn't scroll by itself, so nine tenths of the last filter must be in sight as the
  // page opens.
  await expect(page.locator(".chat-filters > :last-child")).toBeInViewport({ ratio: 0.9 });
});

test("at a desk, every page behind the header menu stands in one frame", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  // The addresses are read from the menu, so a new entry is covered without a change here. The
  // count after it keeps an empty menu from passing as a success.
  const links = page.locator(".header-menu a:not([href^='/login'])");
  const addresses = await links.evaluateAll((all) => all.map((link) => link.getAttribute("href") ?? ""));
  expect(addresses.length).toBeGreaterThan(4);
  const box = (selector: string) => page.locator(selector).boundingBox();
  // The app itself sets the measure: its rail and the height of its header are taken once, before
  // the loop leaves this page, and the other pages must match them exactly.
  const rail = await box(".bottom");
  const height = (await box(".top"))?.height;
  for (const address of [...addresses, "/account", "/feedback", "/contacts.html", "/beauty-business.html"]) {
    await page.goto(`${service.address}${address}`);
    await expect(page.locator(".top > h1"), address).toHaveCount(1);
    await expect(page.locator(".top > [data-icon=back]"), address).toBeVisible();
    expect(await box(".bottom"), address).toEqual(rail);
    // The header fills what the rail leaves of a window 1280 wide. With a rail of 80 pixels it
    // would begin at 80 and be 1200 wide.
    expect(await box(".top"), address).toEqual({ x: rail?.width, y: 0, width: 1280 - (rail?.width ?? 0), height });
  }
});

for (const [width, height, size] of [
  [390, 844, 200],
  [1280, 800, 150],
] as const)
  test(`names are whole and no words lie over others at ${width} × ${height} with text at ${size} %`, async ({
    page,
    context,
    service,
  }) => {
    await page.setViewportSize({ width, height });
    const anna = await service.signIn(context, "Анна Петрова");
    service.change((own) =>
      own.atomic(() => {
        welcome(own, anna);
        own.run("insert into notebooks (id, owner, title, created) values ('book', ?, 'Ремонт', 0)", anna);
        own.run(
          `insert into notes (id, owner, notebook, body, due_at, created, updated)
           values ('note', ?, 'book', 'Позвонить насчёт крана', 4e12, 0, 0)`,
          anna,
        );
        own.run("update beauty_orgs set owner = ? where id = 'sample-salon'", anna);
        // No columns are named, so the values must follow the order of the table's columns.
        own.run("insert into stock_items values ('towel', 'sample-salon', 'Полотенца', 'упаковка', 'consumable', 0)");
        // The visit begins at the moment of the test and lasts an hour, 3 600 000 milliseconds.
        // The journal is later expected to show it without a day being chosen.
        const start = Date.now();
        const visit = { client: "vera", service: "", staff: anna, start, end: start + 3_600_000, price: 220_000 };
        for (const [id, kind, payload] of [
          ["vera", "client", { name: "Вера Константиновна" }],
          ["visit", "appointment", { ...visit, status: "confirmed" }],
        ] as const)
          own.run(
            "insert into crm_records (id, org, kind, version, payload) values (?, 'sample-salon', ?, 1, ?)",
            id,
            kind,
            JSON.stringify(payload),
          );
      }),
    );
    await enlarge(page, size);
    for (const [address, shown] of [
      ["/app#chats", ".chat-row"],
      ["/app#feed", ".post"],
      ["/app#people", ".person"],
      ["/app#groups", ".community"],
      ["/app#calls", "[data-call-people] button"],
      ["/contacts.html", ".contact"],
      ["/app#market", ".listing"],
      ["/app#jobs", ".listing-row"],
      ["/app#notebook", "[data-note]"],
      ["/app#calendar", ".event"],
      ["/beauty.html", ".offer"],
      ["/beauty-business.html", ".lines button"],
      ["/beauty-stock.html?business=sample-salon", ".positions article"],
      ["/beauty-crm.html?business=sample-salon#journal", ".visits [data-row]"],
      ["/beauty-crm.html?business=sample-salon#clients", ".records th[scope]"],
      ["/home.html", ".hero"],
    ] as const) {
      await page.goto(`${service.address}${address}`);
      await expect(page.locator(shown).first()).toBeVisible();
      expect(await overlaps(page), address).toEqual([]);
    }
    for (const [address, selector] of [
      ["/app#chats", ".chat-row strong"],
      ["/app#vb", ".post-head b"],
      ["/contacts.html", ".contact b"],
    ] as const) {
      await page.goto(`${service.address}${address}`);
      const names = page.locator(selector);
      await expect(names.first()).toBeVisible();
      const broken = await names.evaluateAll(
        (all) =>
          all.filter((name) => {
            const range = new Range();
            range.selectNodeContents(name);
            // Rectangles with the same top belong to one line, so the set counts lines. "Анна
            // Петрова" may take two; a third means a word was broken. Content wider than its
            // element means the name is cut.
            const lines = new Set([...range.getClientRects()].map(({ top }) => top)).size;
            return name.scrollWidth > name.clientWidth || lines > (name.textContent ?? "").split(" ").length;
          }).length,
      );
      expect(broken, `names that are cut or broken: ${address}`).toBe(0);
    }
    await page.goto(`${service.address}/app#chats`);
    await page.locator(".chat-row").first().click();
    await page.getByRole("button", { name: "Действия с сообщением" }).first().click();
    await page.locator('[data-msg="select"]').click();
    await expect(page.getByRole("toolbar").getByRole("button", { name: "Переслать" })).toBeVisible();
    expect(await overlaps(page), "selected messages").toEqual([]);
  });

test("with a zoom of 400 % every chat and every field can be read", async ({ page, context, service }) => {
  // A window of 1280 by 1024 at a zoom of 400 % has 320 by 256 CSS pixels left, a quarter each
  // way.
  await page.setViewportSize({ width: 320, height: 256 });
  const anna = await service.signIn(context, "Анна");
  service.change((own) =>
    own.atomic(() => {
      welcome(own, anna);
      own.run("update beauty_orgs set owner = ? where id = 'sample-salon'", anna);
    }),
  );
  /** Whether the middle of the screen shows all of it. */
  const isInSight = (part: Locator) =>
    part.evaluate((row) => {
      // Once the part is in the middle, the browser is asked what lies on top just inside its
      // upper and lower edge. A bar lying over it would be found instead and give false. So would
      // a part higher than the window, as a point outside gives null.
      row.scrollIntoView({ block: "center" });
      const { x, y, height } = row.getBoundingClientRect();
      return [y + 4, y + height - 4].every((line) => row.contains(document.elementFromPoint(x + 30, line)));
    });
  await openApp(page, service);
  expect(await isInSight(page.locator(".chat-row").nth(3))).toBe(true);
  await page.goto(`${service.address}/app#feed`);
  await page.getByRole("button", { name: "Опубликовать" }).click();
  // the dialog rises first
  await expect.poll(() => isInSight(page.locator("dialog textarea"))).toBe(true);
  await page.goto(`${service.address}/beauty-crm.html?business=sample-salon#clients`);
  const close = page.locator(".in-reach summary");
  await close.click();
  // The summary is checked again after its press, since what the press unfolds or folds must not
  // cover the place to press next. The layout may still be moving, hence the repeated tries.
  await expect.poll(() => isInSight(close)).toBe(true);
});
