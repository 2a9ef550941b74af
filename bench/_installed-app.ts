// Opens the app as people have it: installed, with its data on the disk, and with everything that works in the background.
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import http from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type BrowserContext, chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { countCard } from "../service/groups/chat-cards";
import { addFile } from "../service/media/files";
import type { Service } from "../service/service";
import { openApp, TestService } from "../tests/service";
import { addConversations, addMessage } from "./_conversations";
import { openCounter } from "./_costs";
import { addListing } from "./_listings";

const cleanUps: (() => unknown)[] = [];

/** Closes everything that was opened here. */
export async function closeAll(): Promise<void> {
  for (const cleanUp of cleanUps) await cleanUp();
}

/** Adds the most expensive conversation: a group with a limited access, and a poll and an event on the screen. */
function addGroup(service: Service, owner: string): string {
  const group = randomUUID();
  const now = Date.now();
  service.run(
    "insert into chats (id, scope, owner, title, format, created) values (?, 'group', ?, 'Лыжи', 'Чат', ?)",
    group,
    owner,
    now,
  );
  service.run(
    "insert into members (chat, account, read_at, expires) values (?, ?, ?, ?)",
    group,
    owner,
    now,
    now + 86_400_000,
  );
  for (let place = 0; place < 100; place += 1) addMessage(service, group, owner, now - 100 + place, `Запись ${place}`);
  const poll = addMessage(service, group, owner, now, "Опрос: Едем?");
  service.run(
    "insert into chat_polls (id, chat, question, options, multiple) values (?, ?, 'Едем?', '[\"Да\",\"Нет\"]', 0)",
    poll,
    group,
  );
  const event = addMessage(service, group, owner, now + 1, "Мероприятие: Сбор");
  service.run(
    `insert into chat_events (id, chat, title, starts_at, ends_at, location, description)
     values (?, ?, 'Сбор', ?, ?, 'Под часами', '')`,
    event,
    group,
    now + 86_400_000,
    now + 90_000_000,
  );
  for (const kind of ["polls", "events"] as const) countCard(service, group, kind);
  return group;
}

/** Adds statuses with photos from everybody that the user knows, and one with a film. */
function addStatuses(service: Service, owner: string): void {
  const people = service.all<{ peer: string }>(
    "select account as peer from members where account <> ? group by account limit 20",
    owner,
  );
  for (const [index, { peer }] of people.entries()) {
    const [file, mime] = index === 0 ? ["snow.webm", "video/webm"] : ["lake.jpg", "image/jpeg"];
    const bytes = readFileSync(`service/samples/${file}`);
    const media = addFile(service, peer, bytes, { name: file, mime });
    const now = Date.now();
    service.run(
      "insert into posts (id, author, kind, audience, media, created, expires) values (?, ?, 'story', 'all', ?, ?, ?)",
      randomUUID(),
      peer,
      media,
      now - index,
      now + 86_400_000,
    );
  }
}

/** Adds a year of entries, a guest who arrives today, and the wish for reminders. */
function fillCalendar(service: Service, owner: string): void {
  const now = Date.now();
  service.run("insert into calendar_preferences (account, enabled) values (?, 1)", owner);
  for (let day = 0; day < 365; day += 1)
    service.run(
      `insert into own_events (id, owner, title, starts_at, ends_at, country, city, district)
       values (?, ?, 'Занятие в студии', ?, ?, 'Россия', 'Казань', 'Вахитовский')`,
      randomUUID(),
      owner,
      now + (day - 180) * 86_400_000,
      now + (day - 180) * 86_400_000 + 3_600_000,
    );
  const rental = { kind: "Аренда", category: "Недвижимость", rental_period: "daily", title: "Студия", price: 3000 };
  const today = new Date(now).toISOString().slice(0, 10);
  service.run(
    `insert into rental_bookings (id, listing, guest, arrival, departure, status, created)
     select ?, ?, id, ?, date(?, '2 days'), 'confirmed', ? from accounts where id <> ? limit 1`,
    randomUUID(),
    addListing(service, owner, rental),
    today,
    today,
    now,
    owner,
  );
}

const offer = "Состояние хорошее, торг уместен. Заберёте сами или привезу в пределах города вечером после семи. ";

/** Publishes a listing each minute. */
function offerListings(site: TestService, owner: string): void {
  const add = (...times: number[]) =>
    site.change((service) => {
      const [seller] = service.all<{ id: string }>("select id from accounts where id <> ? limit 1", owner);
      for (const created of times)
        addListing(service, seller?.id ?? "", {
          title: `Лодка ${created}`,
          body: offer.repeat(5),
          city: "Казань",
          created,
        });
    });
  const now = Date.now();
  add(...Array.from({ length: 500 }, (_, place) => now - place * 60_000));
  const timer = setInterval(() => add(Date.now()), 60_000);
  cleanUps.unshift(() => clearInterval(timer));
}

/**
 * Stands for the servers of the browser's vendor. A browser asks them about every page with a text field. Without an
 * answer it repeats that about every half minute, and writes each try to the disk.
 */
async function openMaker(): Promise<string> {
  const maker = http.createServer((_, reply) => reply.end());
  await new Promise<void>((ready) => maker.listen(0, "127.0.0.1", ready));
  cleanUps.unshift(() => maker.close());
  return `http://127.0.0.1:${(maker.address() as AddressInfo).port}/`;
}

/** A browser with its data on the disk, as on people's phones. */
export async function openBrowser() {
  const profile = await mkdtemp(join(process.cwd(), "dist/idle-"));
  cleanUps.unshift(() => rm(profile, { recursive: true, force: true }));
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: chromiumPath(),
    // this option would put the shared memory of the processes on the disk
    ignoreDefaultArgs: ["--disable-dev-shm-usage"],
    args: [`--autofill-server-url=${await openMaker()}`],
    viewport: { width: 390, height: 844 },
    isMobile: true,
    hasTouch: true,
  });
  cleanUps.unshift(() => context.close());
  return { profile, context, page: context.pages()[0] ?? (await context.newPage()) };
}

/** Lets the app use the position at any time. Even a phone that lies still reports small changes every second. */
async function locateAlways(context: BrowserContext, owner: string): Promise<void> {
  await context.grantPermissions(["geolocation"]);
  await context.addInitScript((key) => localStorage.setItem(key, '{"mode":"always"}'), `quilba-location-${owner}`);
  const near = (degrees: number) => degrees + Math.random() / 30_000;
  const move = () => context.setGeolocation({ latitude: near(55.79), longitude: near(49.12), accuracy: near(15) });
  await move();
  const timer = setInterval(() => move().catch(() => undefined), 1000);
  cleanUps.unshift(() => clearInterval(timer));
}

/** Opens the app on its chat list, after the preparation for offline use. */
export async function openInstalled(count: number) {
  // the relays don't exist: they only make the app wait for calls
  const site = await TestService.open(undefined, { RELAYS: "127.0.0.1:3478", RELAY_SECRET: "secret" });
  cleanUps.unshift(() => site.close());
  const counter = await openCounter(site.port);
  cleanUps.unshift(counter.close);
  const { profile, context, page } = await openBrowser();
  const owner = await site.signIn(context, "Анна");
  await locateAlways(context, owner);
  const group = site.change((service) => {
    addConversations(service, owner, count - 1, 100);
    addStatuses(service, owner);
    fillCalendar(service, owner);
    return addGroup(service, owner);
  });
  offerListings(site, owner);
  await openApp(page, counter);
  await page.waitForSelector("#calendarNotice:not([hidden])");
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached", timeout: 0 });
  const openGroup = async () => {
    await page.click(`[data-chat="${group}"]`);
    await page.waitForSelector(".chat-poll-card");
    await page.waitForSelector(".chat-event-card");
  };
  const openStatuses = async () => {
    await page.evaluate(() => {
      location.hash = "stories";
    });
    await page.waitForSelector(".post");
  };
  return { site, owner, group, profile, counter, openGroup, openStatuses };
}
