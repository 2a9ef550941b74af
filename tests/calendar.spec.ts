/*
 * Runs the calendar in real browsers for two accounts, Анна and Борис, against a running service.
 * Most tests first put listings, bookings or events in place through `service.change` or `post`,
 * then open `#calendar` and look for `.event` entries by their text. Dates are counted from the
 * moment of the run, so "today" holds on whatever day the tests start. Where a test opens the app
 * with `network` instead of `service`, its answers can be delayed, broken or cut off, and the test
 * checks that a second press repairs this without doubling anything.
 */
import type { Page } from "@playwright/test";
import { addListing } from "../bench/_listings";
import { prepare } from "./preparation";
import { expect, openApp } from "./service";
import { post, overBadLine as test } from "./two-people";

/** As the fields of a form have it: the time of this device. */
const local = (ms: number) => new Date(ms - new Date(ms).getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
/**
 * Goes through `local`, so the date is that of the device. At 01:00 on a device three hours ahead
 * of UTC the offset is -180 minutes, three hours are added, and the first ten characters name the
 * new day; toISOString alone would still give the previous one.
 */
const day = (days: number) => local(Date.now() + days * 86_400_000).slice(0, 10);
const hour = 3_600_000;

/**
 * The text may be any part of an entry, so a short one such as "Заезд" can match several. The text
 * checks below need exactly one match, which is why tests with more entries pass a longer text.
 */
const entry = (page: Page, text: string) => page.locator(".event", { hasText: text });

test("a stay that begins today is in the calendars of both and in the header, until it is called off", async ({
  anna,
  boris,
  service,
}) => {
  // The listing belongs to Борис, which makes him the host and Анна, who books it below, the
  // guest.
  const flat = service.change((all) => {
    const owner = all.one<{ id: string }>("select id from accounts where name = 'Борис'")?.id ?? "";
    const rental = { kind: "Аренда", category: "Недвижимость", rental_period: "daily" };
    return addListing(all, owner, { ...rental, title: "Студия у парка", price: 3500 });
  });
  // Arrival is today and departure in two days, hence one arrival and no departure in the header
  // later. The request isn't confirmed yet, so his calendar must still be empty.
  await post(anna, "rental-bookings", { listing: flat, start: day(0), end: day(2), requestId: "r1" });

  await openApp(boris, service, "#calendar");
  await expect(boris.getByText("Календарь пуст")).toBeVisible();
  await boris.getByLabel("Напоминать о сегодняшних заездах и выездах").check();
  await boris.getByRole("button", { name: "Сохранить уведомления" }).click();
  await expect(boris.locator("#notice")).toHaveText("Настройки уведомлений сохранены");

  // Changing the hash moves within the loaded page. The header therefore has to learn of the
  // confirmed booking without a reload.
  await boris.evaluate(() => {
    location.hash = "bookings";
  });
  await boris.getByRole("button", { name: "Подтвердить заявку" }).click();
  const badge = boris.locator("#calendarNotice");
  await expect(badge).toHaveText("Сегодня: заездов 1, выездов 0");
  await badge.click();
  // Both accounts get the same stay, but each entry names the reader's own role: host here, guest
  // for Анна below.
  await expect(entry(boris, "Заезд: Студия у парка")).toContainText("Вы хозяин · Сегодня");
  await expect(entry(boris, "Выезд: Студия у парка")).not.toContainText("Сегодня");
  await openApp(anna, service, "#calendar");
  await expect(entry(anna, "Заезд: Студия у парка")).toContainText("Вы гость · Сегодня");
  // nobody has asked to be reminded here
  await expect(anna.locator("#calendarNotice")).toBeHidden();

  await entry(boris, "Заезд").getByRole("button", { name: "Открыть бронирования" }).click();
  await boris.getByRole("button", { name: "Отменить бронирование" }).click();
  // The first press only opens a question whose button has the same name, so this one is looked up
  // inside `.question`.
  await boris.locator(".question").getByRole("button", { name: "Отменить бронирование" }).click();
  await expect(badge).toBeHidden();
  // Goes back from the bookings to the calendar, which must have dropped the entries it showed
  // before.
  await boris.goBack();
  await expect(boris.getByText("Календарь пуст")).toBeVisible();
});

test("whoever leaves the calendar open overnight sees who arrives on the new day", async ({ anna, service }) => {
  service.change((all) => {
    // The order matters: "Анна" sorts before "Борис", so the first id is the guest and the second
    // the host.
    const people = all.all<{ id: string }>("select id from accounts where name in ('Анна', 'Борис') order by name");
    const [guest = "", host = ""] = people.map(({ id }) => id);
    const flat = addListing(all, host, { kind: "Аренда", rental_period: "daily", title: "Студия" });
    // Inserted as already confirmed, so that no request and no second page are needed to get a
    // stay into the calendar.
    all.run(
      `insert into rental_bookings (id, listing, guest, arrival, departure, status, created)
       values ('b1', ?, ?, ?, ?, 'confirmed', 0)`,
      flat,
      guest,
      day(0),
      day(1),
    );
  });
  // Must come before the page is opened, so that the app takes its time and its timers from the
  // replaced clock right from the start.
  await anna.clock.install();
  await openApp(anna, service, "#calendar");
  await expect(entry(anna, "Заезд")).toContainText("Сегодня");
  // Only the browser's clock jumps. The stay runs from day(0) to day(1), so after 24 hours the
  // departure is today's and the arrival is yesterday's. The page isn't reloaded: it has to notice
  // the new day by itself.
  await anna.clock.fastForward(24 * hour);
  await expect(entry(anna, "Выезд")).toContainText("Сегодня");
  await expect(entry(anna, "Заезд")).not.toContainText("Сегодня");
});

test("an event is written down once, though its answer was lost on a slow line; another one can't take its time", async ({
  anna,
  network,
}) => {
  // Fills in the form and saves an event of exactly one hour. It doesn't wait for the result,
  // because one caller expects an error and the other a refusal.
  const write = async (title: string, start: number) => {
    await anna.getByRole("button", { name: "Событие" }).click();
    await anna.getByLabel("Название").fill(title);
    await anna.getByLabel("Начало").fill(local(start));
    await anna.getByLabel("Конец").fill(local(start + hour));
    await anna.getByRole("button", { name: "Сохранить", exact: true }).click();
  };
  await openApp(anna, network, "#calendar");
  await expect(anna.getByText("Календарь пуст")).toBeVisible();
  network.delayMs = 1500;
  // The request reaches the service and is carried out; only the answer is spoiled. The form must
  // show an error although the event exists.
  network.next("POST /api/events", "broken answer");
  const tomorrow = Date.now() + 24 * hour;
  await write("Зубной", tomorrow);
  const error = anna.locator("#eventForm .form-error");
  await expect(error).not.toBeEmpty();
  // the server has it
  await expect(entry(anna, "Зубной")).toHaveCount(1);
  // the phone was put away meanwhile
  await anna.getByRole("button", { name: "Закрыть" }).click();
  await anna.getByRole("button", { name: "Событие" }).click();
  // The form kept its content after being closed. Saving it again repeats the same event, so the
  // count below must stay at one instead of growing to two.
  await expect(anna.getByLabel("Название")).toHaveValue("Зубной");
  await anna.getByRole("button", { name: "Сохранить", exact: true }).click();
  await expect(entry(anna, "Зубной")).toHaveCount(1);

  network.heal();
  // "Зубной" takes the time from 24 to 25 hours from now, and "Каток" would take 24.5 to 25.5, so
  // they overlap by half an hour and the second is refused.
  await write("Каток", tomorrow + hour / 2);
  await expect(error).toHaveText("В это время у вас уже есть «Зубной». Выберите другое время.");
  await expect(anna.getByLabel("Название")).toHaveValue("Каток");
  // Now it runs from 25 to 26 hours from now. It begins at the very minute the other one ends,
  // which doesn't count as an overlap.
  await anna.getByLabel("Начало").fill(local(tomorrow + hour));
  await anna.getByLabel("Конец").fill(local(tomorrow + 2 * hour));
  await anna.getByRole("button", { name: "Сохранить", exact: true }).click();
  await expect(anna.locator(".event h3")).toHaveText(["Зубной", "Каток"]);
});

test("a wish to be reminded that didn't get through is sent by the next press", async ({ anna, network, service }) => {
  service.change(({ run }) => {
    for (let days = 0; days < 60; days += 1)
      run(
        `insert into own_events (id, owner, title, starts_at, ends_at, country, city, district)
         select ?, id, 'Занятие', @start, @start + 1, '', '', '' from accounts where name = 'Анна'`,
        `e${days}`,
        { start: Date.now() + days * 24 * hour },
      );
  });
  await openApp(anna, network, "#calendar");
  const box = anna.getByLabel("Напоминать о сегодняшних заездах и выездах");
  // below all those days
  await expect(box).not.toBeInViewport();
  // This button has to bring the box into view; the press alone does it, as the test doesn't
  // scroll before checking.
  await anna.getByRole("button", { name: "Уведомления", exact: true }).click();
  await expect(box).toBeInViewport();
  const save = anna.getByRole("button", { name: "Сохранить уведомления" });
  await box.check();
  // Only the first attempt fails. The box has to stay checked after the error, since the second
  // press sends what it shows.
  network.next("POST /api/calendar-preferences", "outage");
  await save.click();
  await expect(anna.locator("#calendarPrefs .form-error")).not.toBeEmpty();
  await expect(box).toBeChecked();
  await save.click();
  await expect(anna.locator("#notice")).toHaveText("Настройки уведомлений сохранены");
  // Reads the table itself, because the notice alone wouldn't prove that the wish was stored.
  // Exactly one row may exist after two presses.
  expect(service.change(({ all }) => all("select enabled from calendar_preferences"))).toEqual([{ enabled: 1 }]);
});

test("an event of a conversation is opened from the calendar, which follows the answer there", async ({
  anna,
  boris,
  service,
}) => {
  // Takes the most recently created chat of this scope; the events below are posted into it by
  // both accounts.
  const target = service.change(
    ({ one }) => one<{ id: string }>("select id from chats where scope = 'chat' order by created desc limit 1")?.id,
  );
  const times = { startsAt: Date.now() + hour, endsAt: Date.now() + 2 * hour };
  // Shared by both events of this test. The second one spreads it first and then gives its own
  // `id` and `title`, which win because they come later.
  const event = { id: "walk", title: "Прогулка", location: "", description: "", scope: "chat", target, ...times };
  await post(anna, "chat-events", { action: "create", ...event });
  // An invitation alone isn't enough: the answer "going" is what brings the event into his
  // calendar, as the card itself says below.
  await post(boris, "chat-events", { action: "respond", id: "walk", status: "going" });

  await openApp(boris, service, "#calendar");
  await entry(boris, "Прогулка").getByRole("button", { name: "Открыть мероприятие" }).click();
  const card = boris.locator("#modal .chat-event-card");
  await expect(card).toContainText("Ответ «Пойду» добавляет мероприятие в личный календарь.");
  // He only takes part, so calling the event off isn't offered to him. Анна, who created it, gets
  // that button further down.
  await expect(card.getByRole("button", { name: "Отменить мероприятие" })).toHaveCount(0);
  await card.getByRole("button", { name: "Не пойду" }).click();
  await expect(card.getByRole("button", { name: "Не пойду" })).toHaveAttribute("aria-pressed", "true");
  // The answer was changed in the dialog above the calendar. Once the dialog is closed, the entry
  // must be gone without the calendar being opened anew.
  await boris.locator("#modal .dialog-actions button").click();
  await expect(boris.getByText("Календарь пуст")).toBeVisible();

  // another one is deleted while it stands in his calendar
  await post(anna, "chat-events", { ...event, action: "create", id: "film", title: "Кино" });
  await post(boris, "chat-events", { action: "respond", id: "film", status: "going" });
  // The second event was made and answered outside this page. The event sent here is the one a
  // browser gives when a page is shown again, and the calendar is expected to refresh on it.
  await boris.evaluate(() => void document.dispatchEvent(new Event("visibilitychange")));
  // The entry has to be on the screen before the event is deleted, otherwise there would be no
  // outdated entry to press.
  const film = entry(boris, "Кино").getByRole("button");
  await expect(film).toBeVisible();
  await post(anna, "message-action", { scope: "chat", target, message: "film", action: "delete" });
  // The calendar still shows an event that no longer exists. Pressing it must remove it instead of
  // leaving a dead entry.
  await film.click();
  await expect(boris.getByText("Календарь пуст")).toBeVisible();

  // its organiser reads it without a network, and calls it off with one
  await prepare(anna);
  // Cuts off the whole browser context. The calendar is then reached by the hash, so that no page
  // has to be loaded.
  await anna.context().setOffline(true);
  await anna.evaluate(() => {
    location.hash = "calendar";
  });
  await entry(anna, "Прогулка").getByRole("button", { name: "Открыть мероприятие" }).click();
  const own = anna.locator("#modal .chat-event-card");
  await expect(own).toContainText("Сохранено на устройстве. Ответить можно после подключения.");
  await anna.context().setOffline(false);
  // The card stayed open while the connection came back. It was only readable offline, and the
  // click waits until the button can be pressed.
  await own.getByRole("button", { name: "Отменить мероприятие" }).click();
  await anna.locator(".question").getByRole("button", { name: "Отменить мероприятие" }).click();
  await expect(own).toContainText("Мероприятие отменено");
  await anna.goBack();
  await expect(anna.getByText("Календарь пуст")).toBeVisible();
});

test("a dated note that was written without a network comes into the open calendar once it has arrived", async ({
  anna,
  service,
}) => {
  await post(anna, "notebooks", { title: "Дела" });
  await openApp(anna, service, "#notebook");
  const write = anna.locator("[data-note-action=new-note]");
  await expect(write).toBeVisible();
  await prepare(anna);
  await anna.context().setOffline(true);
  await write.click();
  await anna.getByLabel("Текст").fill("Собрать рюкзак");
  await anna.getByLabel("Добавить в календарь").check();
  await anna.getByLabel("Дата и время").fill(local(Date.now() + hour));
  await anna.getByRole("button", { name: "Сохранить", exact: true }).click();
  // The note exists only on the device for now and is marked as unsent.
  await expect(anna.locator(".unsent")).toContainText("Собрать рюкзак");
  await anna.getByRole("button", { name: "Календарь", exact: true }).click();
  await expect(anna.locator(".calendar")).toBeVisible();
  // Nothing is pressed after this. The note has to be sent and the open calendar has to pick it up
  // on its own, which is why the next check waits up to 40 seconds.
  await anna.context().setOffline(false);
  await expect(entry(anna, "Собрать рюкзак")).toContainText("Заметка", { timeout: 40_000 });
});
