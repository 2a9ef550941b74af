/*
 * Defines a table of deeds, each of which drives the app's page through a `Person` with one text
 * of its own. Plain messages go to `send`, changes to `alter`, forms to `insist` and cards to
 * `answer`. The last three repeat their work after a page has ended, so the functions handed to
 * them have to bear being called again. Random choices come from the person's `dice`, so `begin`
 * has to set it before a deed runs.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { type Person, type Place, voice } from "./random-person";

/** Everything that a person can send, and change afterwards. */

const photo = { name: "Ладога.png", mimeType: "image/png", buffer: readFileSync("src/pages/quilba-icon-512.png") };
const report = { name: "Смета.pdf", mimeType: "application/pdf", buffer: Buffer.from("%PDF-1.4 две доски") };

/**
 * A file that is large enough to be sent in parts. It is written once for each run, because a browser can't read a
 * file that has changed since it was chosen.
 */
function largeFile(): { name: string; path: string } {
  const name = "Сплав.zip";
  // The process id keeps processes that run side by side from sharing a folder, since each removes
  // its own at its exit.
  const folder = join(tmpdir(), `quilba-sent-${process.pid}`);
  const path = join(folder, name);
  if (!existsSync(path)) {
    mkdirSync(folder, { recursive: true });
    // That is 16,777,216 bytes, filled with the name over and over.
    writeFileSync(path, Buffer.alloc(16 * 1024 * 1024, name));
    // Registered only where the file is written, so once for each process. An exit handler can't
    // wait for a promise, hence the synchronous removal.
    process.once("exit", () => rmSync(folder, { recursive: true }));
  }
  return { name, path };
}

export interface Places {
  /** The conversations in which this person writes. */
  chats: Place[];
  /**
   * Polls, events, topics and shared positions go here, and `vote` and `visit` answer the cards
   * that they find here.
   */
  group: Place;
  channel: Place;
  /** Whether the person owns the channel. */
  isOwner: boolean;
  /** A flat for nights in the market, and the days from today on that only this person asks for. */
  flat: string;
  /**
   * `book` adds the last two digits of a text, 0 to 99, so the values of two people have to lie at
   * least 100 apart.
   */
  firstDay: number;
  /** A salon in whose stock all people work. */
  salon: string;
}

/**
 * The text has to be unique for the person, because forms recognise their own draft by it and
 * `alter` finds a message by it. A deed may also end without having done anything, as `mark` does
 * when no menu opens.
 */
export type Deed = (person: Person, places: Places, text: string) => Promise<void>;

/**
 * Built anew from the person at each call, because `breakOff` may put another page into
 * `person.page`.
 */
const dialog = ({ page }: Person) => page.locator("dialog[open]");

/**
 * `openPlace` closes an open dialog first, so this also works when a try is repeated from a
 * half-filled form.
 */
async function choose(person: Person, place: Place, menu: string, entry: string): Promise<void> {
  await person.openPlace(place);
  await person.page.locator(menu).click();
  await dialog(person).getByRole("button", { name: entry, exact: true }).click();
}

/**
 * Draws again at each call, so a deed that needs the same conversation twice has to keep the
 * result.
 */
const anywhere = ({ dice }: Person, { chats }: Places): Place => dice.pick(chats);

const message: Deed = (person, places, text) => person.send(anywhere(person, places), text);

/**
 * The plain message stands here under two names, so an even draw over the names takes it twice as
 * often as any other deed.
 */
export const deeds: Record<string, Deed> = {
  message,
  another: message,
  photo: (person, places, text) => person.send(anywhere(person, places), text, photo),
  document: (person, places, text) => person.send(anywhere(person, places), text, report),
  // The file is made when the deed runs, not when the table is built, so a run without this deed
  // never writes it.
  large: (person, places, text) => person.send(anywhere(person, places), text, largeFile()),
  voice: (person, places, text) => person.send(anywhere(person, places), text, voice),
  elsewhere: (person, places, text) => person.sendElsewhere(anywhere(person, places), text),

  async answer(person, places, text) {
    const place = anywhere(person, places);
    // Without a menu this becomes a plain message, whose conversation is drawn anew.
    if (!(await person.openMenu(place))) return message(person, places, text);
    await dialog(person).getByRole("button", { name: "Ответить", exact: true }).click();
    // The ending is only noted, not typed: "a7" is recorded as "a7 + ответ". `pressAgain` and
    // `alter` cut the record at " + " to get the typed text back.
    return person.send(place, text, undefined, " + ответ");
  },

  async mark(person, places) {
    if (!(await person.openMenu(anywhere(person, places)))) return;
    // The menu is already open here, so `count` needn't wait. `nth` counts from zero: with 8 marks
    // the index has to lie between 0 and 7.
    const marks = dialog(person).locator("[data-reaction], [data-msg=favorite], [data-msg=pin]");
    await marks.nth(person.dice.upTo(await marks.count())).click();
    await person.breakOff();
  },

  // `alter` works out the new text once, before its tries, so "a7" becomes "a7!" even if the form
  // has to be saved three times.
  edit: (person, places) =>
    person.alter(
      anywhere(person, places),
      (text) => `${text}!`,
      async (text) => {
        await dialog(person).locator("[data-msg=edit]").click();
        await dialog(person)
          .getByLabel("Текст")
          .fill(text ?? "");
        await dialog(person).getByRole("button", { name: "Сохранить" }).click();
      },
    ),

  // The null tells `alter` to wait for a deleted bubble instead of a new text, and to drop the
  // message from what was sent.
  delete: (person, places) =>
    person.alter(
      anywhere(person, places),
      () => null,
      async () => {
        await dialog(person).locator("[data-msg=delete]").click();
        await dialog(person).getByRole("button", { name: "Удалить" }).click();
      },
    ),

  // `insist` calls `open` before each press but `fill` only until the first one. An empty question
  // after a press means that the poll was sent.
  poll: (person, { group }, text) =>
    person.insist({
      place: "polls",
      text,
      async open() {
        await choose(person, group, "#attachFile", "Опрос");
        return dialog(person).getByLabel("Вопрос опроса");
      },
      async fill(field) {
        await field.fill(text);
        await dialog(person).getByLabel("Вариант ответа 1").fill("Да");
        await dialog(person).getByLabel("Вариант ответа 2").fill("Нет");
      },
    }),

  event: (person, { group }, text) =>
    person.insist({
      place: "events",
      text,
      async open() {
        await choose(person, group, "#attachFile", "Мероприятие");
        return dialog(person).getByLabel("Название");
      },
      async fill(field) {
        await field.fill(text);
        await dialog(person).getByLabel("Начало").fill("2090-05-01T07:20");
        await dialog(person).getByLabel("Окончание").fill("2090-05-01T07:40");
      },
    }),

  topic: (person, { group }, text) =>
    person.insist({
      place: "topic",
      text,
      async open() {
        await choose(person, group, "#chatSettings", "Темы и материалы");
        // The topic has to exist already, as no deed creates it.
        await dialog(person).locator(".topic", { hasText: "Снаряжение" }).getByRole("button").click();
        return dialog(person).getByLabel("Сообщение", { exact: true });
      },
      fill: (field) => field.fill(text),
    }),

  post: (person, { channel, isOwner }, text) =>
    person.insist({
      place: isOwner ? "posts" : "comments",
      text,
      async open() {
        // The same flag chooses the form here and the name above under which the text is noted, so
        // the two have to agree.
        if (isOwner) {
          await choose(person, channel, "#chatSettings", "Новая публикация с кнопками");
          return dialog(person).getByLabel("Текст публикации");
        }
        await person.openPlace(channel);
        await person.page.locator('[data-message-id^="post-"]').getByRole("button", { name: "Комментировать" }).click();
        return dialog(person).getByRole("textbox", { name: "Комментарий к публикации" });
      },
      fill: (field) => field.fill(text),
    }),

  sell: (person, _, text) =>
    person.insist({
      place: "listings",
      text,
      async open() {
        await person.openSection("market");
        await person.page.locator(".section-bar [data-create-listing]").click();
        // After a reload the form may open empty and offer its draft. If that weren't taken over,
        // `insist` would read the empty field after a press as sent.
        await person.restore("Восстановить сохранённый черновик");
        return dialog(person).getByLabel("Заголовок");
      },
      async fill(field) {
        await field.fill(text);
        await dialog(person).getByLabel("Описание и условия").fill("На ходу");
        await dialog(person).getByLabel("Цена / бюджет, ₽").fill("1500");
        if (person.dice.chance(0.5)) await dialog(person).locator("[type=file]").setInputFiles(photo);
      },
      submit: "#listingForm [type=submit]",
    }),

  async book(person, { flat, firstDay }, text) {
    // the last two digits of a text are different for each deed of a person
    const day = firstDay + Number(text.slice(-2));
    // One night, as dates in UTC: on 2090-05-01 a `day` of 10 gives 2090-05-11 and 2090-05-12.
    // They are worked out before `insist`, so a try after midnight still looks for the same
    // arrival.
    const [arrival = "", departure = ""] = [day, day + 1].map((days) =>
      new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10),
    );
    // The field holds a date and not the noted text, so `value` names it; otherwise `insist` would
    // take its own draft for something else.
    await person.insist({
      place: "stays",
      text: `${flat} ${arrival}`,
      value: arrival,
      async open() {
        await person.openSection("market");
        await person.page.locator(".listing", { hasText: flat }).getByRole("button", { name: flat }).first().click();
        await person.page.getByRole("button", { name: "Даты и бронирование" }).click();
        // before that the form may still get its draft
        await person.page.locator("#rentalForm [type=submit]:enabled").waitFor();
        return dialog(person).getByLabel("Заезд / начало");
      },
      async fill(field) {
        await field.fill(arrival);
        await dialog(person).getByLabel("Выезд / конец").fill(departure);
      },
      submit: "#rentalForm [type=submit]",
    });
  },

  note: (person, _, text) =>
    person.insist({
      place: "notes",
      text,
      async open(isPressed) {
        await person.openSection("notebook");
        const write = person.page.getByRole("button", { name: "Заметка", exact: true });
        await write.waitFor();
        // Null ends `insist`, since the note already stands in the list. This is asked only after
        // a press, because `sees` waits up to three seconds for a note that isn't there.
        if (isPressed && (await person.sees(person.page.locator("[data-note]", { hasText: text })))) return null;
        await write.click();
        await person.restore("Восстановить черновик");
        return dialog(person).locator("#noteForm textarea");
      },
      fill: (field) => field.fill(text),
      submit: "#noteForm [type=submit]",
    }),

  stock(person, { salon }, text) {
    // Drawn once, outside the functions that `insist` repeats, so each try fills in the quantity
    // that was noted: a draw of 4 gives 5, and the record ends in "+ 5".
    const quantity = 1 + person.dice.upTo(9);
    return person.insist({
      place: "stock",
      text: `${text} + ${quantity}`,
      value: text,
      async open() {
        await person.openPage(`/beauty-stock.html?business=${salon}`);
        // before that the form may still get its draft
        const form = person.page.locator("#move", {
          has: person.page.locator("[name=reason]:enabled, button:text('Повторить')"),
        });
        await form.waitFor();
        return form.locator("[name=reason]");
      },
      async fill(field) {
        await field.fill(text);
        await person.page.locator("#move [name=quantity]").fill(String(quantity));
      },
      submit: "#move [type=submit]",
    });
  },

  vote: (person, { group }) =>
    person.answer(group, ".chat-poll-card", async (card) => {
      const withdraw = card.getByRole("button", { name: "Отозвать ответ" });
      if (person.dice.chance(0.4) && (await withdraw.count())) {
        await withdraw.click();
        // An empty string is an answer like any other and is stored as the last one; only a
        // failure makes `answer` press again.
        return "";
      }
      // Each try draws again, so the returned option has to be the one just pressed.
      const option = person.dice.pick(["Да", "Нет"]);
      await card.getByLabel(option).check();
      await card.getByRole("button", { name: "Сохранить ответ" }).click();
      return option;
    }),

  visit: (person, { group }) =>
    person.answer(group, ".chat-event-card", async (card) => {
      const withdraw = card.getByRole("button", { name: "Отозвать ответ" });
      if (person.dice.chance(0.4) && (await withdraw.count())) {
        await withdraw.click();
        return "";
      }
      const answer = person.dice.pick(["going", "maybe", "declined"]);
      await card.locator(`[data-answer=${answer}]`).click();
      return answer;
    }),

  async place(person, { group }) {
    const share = async () => {
      await choose(person, group, "#attachFile", "Местоположение");
      await dialog(person).getByRole("button", { name: "Делиться местоположением на время" }).click();
      await dialog(person).getByRole("button", { name: "Начать передачу геопозиции" }).click();
    };
    // `attempt` shortens the waits to 8 seconds. A failure ends the deed here, before there is a
    // position to stop.
    try {
      await person.attempt(share);
    } catch {
      return person.log("can't share his place without a network");
    }
    // A page that has ended needs no further pause; either way the sharing is stopped afterwards,
    // also from a reloaded page.
    if (!(await person.breakOff())) await setTimeout(person.dice.upTo(3000));
    await person.stopSharing(group);
  },
};
