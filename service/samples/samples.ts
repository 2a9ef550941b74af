/*
 * Fills an empty database with sample people, groups, posts and listings, and later gives a new
 * account its own conversations with these people. addSamples has to run first, since welcome does
 * nothing until the sample accounts exist. Both write messages through addLines and find people by
 * the ids that idOf builds from the keys of the people table. Times are given as minutes before
 * the call, so the group messages age from the moment the samples were added, while each new
 * account gets fresh talks and calls.
 */
import { randomUUID } from "node:crypto";
import { setAvatar } from "../account/avatars";
import { personalChat } from "../chats/chats";
import { addComment } from "../groups/channel-posts";
import type { Service } from "../service";
import { addSampleFile, type SampleFile, sampleBytes } from "./sample-files";
import { addSampleListings } from "./sample-listings";
import { addSamplePosts } from "./sample-posts";

/** Sample people and conversations for an empty database, so that nobody begins with empty screens. */

const people = {
  marina: ["Марина Ковалёва", "Санкт-Петербург", "Клиент", "Выходные провожу на воде или на лыжах"],
  ilya: ["Илья Громов", "Казань", "Компания", "Договоры, сметы и спокойный тон"],
  timur: ["Тимур Сафин", "Казань", "Курьер", "Вожу по городу на велосипеде, палатку тоже довезу"],
  sonya: ["Соня Юсупова", "Казань", "Мастер", "Переплёт и реставрация книг"],
  olga: ["Ольга Дмитриевна", "Казань", "Мастер", "Кабинет 214, приём по записи"],
  anna: ["Анна Белова", "Казань", "Поставщик", "Пекарня «Колос»: хлеб на закваске с семи утра"],
} as const;

/**
 * A key also makes the nickname: marina becomes the account sample-marina with the nickname
 * marina_sample.
 */
type Name = keyof typeof people;

/** Numbers by which an address book finds them. */
const phones: Partial<Record<Name, string>> = { marina: "+79160001422", timur: "+79530002284", sonya: "+79270006127" };

/** The address book of a new account: name, phone, e-mail address, comment. */
const entries = [
  ["Марина Ковалёва", "+79160001422", "", "Ладога, лодка"],
  ["Тимур Сафин", "+79530002284", "", "Палатка, котёл"],
  ["Соня, переплёт", "+79270006127", "", ""],
  ["Антон, сантехник", "+79050007716", "", "Приходит после шести, берёт наличными"],
  ["Екатерина Всеволодовна", "", "ekaterina@school.example", "Классная руководительница 3 «Б»"],
];

/**
 * Lines stand from oldest to newest. The order matters, because replies count back through it, and
 * welcome takes the second to last line of a group as the point up to which it is read.
 */
interface Line {
  /**
   * "me" is the account that addLines receives under that name, in a talk the new account. Group
   * lines name their senders instead.
   */
  from: Name | "me";
  /** How many minutes ago it was sent. */
  ago: number;
  text?: string;
  file?: SampleFile;
  /** For a reply: how many lines above it the original is. */
  answers?: number;
  /**
   * Comes from the other person, not from the sender, because addLines stores it in the mark of
   * the one who received the message.
   */
  reaction?: string;
  isPinned?: boolean;
}

const groups: {
  /**
   * addComments looks for sample-bakery by this id, so the two have to change together.
   */
  id: string;
  owner: Name;
  format: string;
  title: string;
  topic: string;
  about: string;
  lines: Line[];
}[] = [
  {
    id: "sample-karelia",
    owner: "timur",
    format: "Чат",
    title: "Поход в Карелию",
    topic: "Путешествия",
    about: "Три дня у Ладоги: палатки, котёл и хорошая компания.",
    lines: [
      { from: "timur", ago: 1490, text: "Сбор в субботу в 7:20 у Финляндского вокзала, под часами", isPinned: true },
      { from: "sonya", ago: 130, file: "lake.jpg", text: "Стоянка у второго мыса, вид такой", reaction: "🔥" },
      { from: "ilya", ago: 116, text: "От станции девять километров" },
      { from: "marina", ago: 103, text: "Значит, к обеду на месте. Котёл и чай беру", answers: 1 },
      { from: "marina", ago: 98, file: "food.xlsx", text: "Раскладка: кто что несёт" },
      { from: "timur", ago: 91, text: "Палатку на четверых беру я" },
    ],
  },
  {
    id: "sample-bakery",
    owner: "anna",
    format: "Канал",
    title: "Пекарня «Колос»",
    topic: "Еда",
    about: "Что печём сегодня и что осталось к вечеру.",
    lines: [
      { from: "anna", ago: 2900, text: "Завтра выходной: печь отдыхает, мы тоже" },
      { from: "anna", ago: 1480, file: "lights.jpg", text: "В окнах уже гирлянды. Заходите греться" },
      { from: "anna", ago: 340, text: "С утра ржаной на закваске и улитки с маком" },
    ],
  },
];

/** Comments and questions under the newest post of the channel. */
const comments: [lane: "comments" | "questions", author: Name, text: string][] = [
  ["comments", "sonya", "Улитки ещё остались?"],
  ["comments", "anna", "Шесть штук. Отложить вам две?"],
  ["comments", "sonya", "Да, зайду до семи"],
  ["questions", "timur", "Ржаной завтра тоже будет?"],
];

/** Groups for trying things out, on a service that only its own machine can reach. */
const demoGroups = [
  {
    id: "demo-group-hobbies",
    owner: "sonya",
    access: "open",
    title: "Кружок по интересам",
    topic: "Досуг",
    about: "Книги, настольные игры и прогулки. Можно пробовать всё.",
    members: ["sonya", "timur"],
    applicants: [],
  },
  {
    id: "demo-group-allotments",
    owner: "anna",
    access: "closed",
    title: "Огороды у озера",
    topic: "Сад",
    about: "Соседи по участкам: полив, рассада, общий сарай.",
    members: ["anna"],
    applicants: ["marina", "ilya"],
  },
] as const;

/**
 * welcome writes these anew for each account. The number of lines decides what is read: the six
 * with Marina count as read, the single ones from Ilya, Olga and Sonya don't.
 */
const talks: { with: Name; lines: Line[] }[] = [
  {
    with: "marina",
    lines: [
      { from: "marina", ago: 75, file: "lake.jpg", text: "Ладога, шесть утра" },
      { from: "me", ago: 71, text: "Едем туда?" },
      { from: "marina", ago: 62, text: "Едем. Электричка в 7:40, с тебя термос и карта", answers: 1 },
      { from: "me", ago: 47, text: "Договорились" },
      { from: "marina", ago: 41, file: "tickets.pdf", text: "Билеты взяла, места у окна", reaction: "❤️" },
      { from: "me", ago: 40, text: "До субботы 🙌" },
    ],
  },
  {
    with: "ilya",
    lines: [
      {
        from: "ilya",
        ago: 205,
        file: "contract.docx",
        text: "Договор посмотрел, есть два вопроса. Когда удобно созвониться?",
      },
    ],
  },
  { with: "olga", lines: [{ from: "olga", ago: 1600, text: "Запись подтверждаю: пятница, 10:30, кабинет 214" }] },
  { with: "sonya", lines: [{ from: "sonya", ago: 4300, text: "Спасибо за книгу, верну в пятницу" }] },
];

/**
 * One side of each call is "me", which welcome replaces with the new account.
 */
const calls: {
  from: Name | "me";
  to: Name | "me";
  mode: "audio" | "video";
  status: "missed" | "ended";
  ago: number;
}[] = [
  { from: "ilya", to: "me", mode: "audio", status: "missed", ago: 190 },
  { from: "me", to: "marina", mode: "video", status: "ended", ago: 1510 },
  { from: "olga", to: "me", mode: "audio", status: "ended", ago: 1620 },
];

/**
 * The sample statuses build the same ids on their own, so the prefix has to stay equal in both
 * places.
 */
const idOf = (name: Name) => `sample-${name}`;

/** Adds the messages of a conversation, all of them read by both people. */
function addLines(service: Service, chat: string, lines: Line[], me: string, peer: string): void {
  const { run, now } = service;
  // Message ids are random, so a reply can find its original only through this list, which keeps
  // the order of the lines.
  const ids: string[] = [];
  for (const { from, ago, text = "", file, answers, reaction, isPinned } of lines) {
    const id = randomUUID();
    const sender = from === "me" ? me : idOf(from);
    const media = file ? addSampleFile(service, sender, file) : null;
    // The id of this line joins the list only after the insert, so an answers of 1 means the line
    // directly above: Marina's message about the kettle replies to Ilya's nine kilometres. Without
    // answers, reply_to is null.
    run(
      "insert into messages (id, chat, sender, body, media, reply_to, pinned, created) values (?, ?, ?, ?, ?, ?, ?, ?)",
      id,
      chat,
      sender,
      text,
      media,
      answers ? ids.at(-answers) : null,
      isPinned ? 1 : 0,
      now() - ago * 60_000,
    );
    // Each message gets one mark, for a person who didn't send it. In the groups, me is Ilya and
    // peer is Sonya, so Sonya's photo of the camp gets its reaction from Ilya, and Ilya's own line
    // is marked by Sonya.
    run(
      "insert into marks (message, account, receipt, reaction) values (?, ?, 2, ?)",
      id,
      sender === me ? peer : me,
      reaction ?? null,
    );
    ids.push(id);
  }
}

/** Fills an empty database with samples. */
export function addSamples(service: Service): void {
  const { one, run, atomic, now } = service;
  // Any account counts, not just a sample one, so a database that people already use isn't filled.
  if (one("select 1 from accounts limit 1")) return;
  // If a later step fails, the accounts vanish again, too. Otherwise the check above would find
  // them at the next call, and the samples would stay incomplete.
  atomic(() => {
    for (const [key, [name, city, role, bio]] of Object.entries(people)) {
      // The lists are JSON strings within the JSON of the profile. As territories is empty,
      // activeTerritories falls back to the country and city, and the empty district names
      // nothing, so the person counts for the whole city.
      const profile = {
        name,
        city,
        role,
        bio,
        country: "Россия",
        district: "",
        courier: role === "Курьер" ? "Вело" : "",
        roles: JSON.stringify([role]),
        territories: "[]",
        invite_allow: "[]",
        invite_policy: "contacts",
        lat: null,
        lng: null,
        radius: 5,
        allow_messages: true,
        allow_calls: true,
      };
      // The name isn't inserted separately, because accounts.name is a generated column that reads
      // it from this JSON.
      run(
        "insert into accounts (id, created, nickname, profile) values (?, ?, ?, ?)",
        idOf(key as Name),
        now(),
        `${key}_sample`,
        JSON.stringify(profile),
      );
    }
    // These numbers equal the ones in entries, so three of the five contacts in a new address book
    // belong to sample people.
    for (const [name, phone] of Object.entries(phones))
      run("insert into logins (contact, account, confirmed) values (?, ?, ?)", phone, idOf(name as Name), now());
    setAvatar(service, idOf("marina"), sampleBytes("lake.jpg"));
    setAvatar(service, idOf("timur"), sampleBytes("lights.jpg"));
    for (const { id, owner, format, title, topic, about, lines } of groups) {
      run(
        `insert into chats (id, scope, owner, title, topic, format, description, country, city, created)
         values (?, 'group', ?, ?, ?, ?, ?, 'Россия', 'Казань', ?)`,
        id,
        idOf(owner),
        title,
        topic,
        format,
        about,
        now(),
      );
      // The owner is among these people and needs no insert of their own. read_at is the present,
      // later than the lines below, which are all dated back.
      for (const name of Object.keys(people)) {
        run("insert into members (chat, account, read_at) values (?, ?, ?)", id, idOf(name as Name), now());
      }
      addLines(service, id, lines, idOf("ilya"), idOf("sonya"));
    }
    // Has to follow the loop, which writes the channel post that the comments belong to.
    addComments(service);
    addDemoGroups(service);
    addSamplePosts(service);
    addSampleListings(service);
  });
}

function addComments(service: Service): void {
  // With random ids, only the time tells which post is the newest: the line from 340 minutes ago
  // comes before those from 1480 and 2900.
  const newest = "select id from messages where chat = 'sample-bakery' order by created desc limit 1";
  const { id: post = "" } = service.one<{ id: string }>(newest) ?? {};
  service.run("insert into channel_posts (post, comments, question, direct) values (?, 1, 1, 1)", post);
  for (const [lane, author, text] of comments) addComment(service, post, lane, idOf(author), text);
}

function addDemoGroups({ run, now, settings }: Service): void {
  // With a site address in the settings, these groups don't exist, and the change of owner in
  // welcome then finds no row.
  if (settings.site) return;
  for (const { id, owner, access, title, topic, about, members, applicants } of demoGroups) {
    run(
      `insert into chats (id, scope, owner, title, topic, format, access, description, country, city, created)
       values (?, 'group', ?, ?, ?, 'Чат', ?, ?, 'Россия', 'Казань', ?)`,
      id,
      idOf(owner),
      title,
      topic,
      access,
      about,
      now(),
    );
    // For the allotments this gives Anna as accepted, and Marina and Ilya as pending. The hobby
    // group has no applicants, so its second round inserts nothing.
    for (const [names, status] of [[members, "accepted"] as const, [applicants, "pending"] as const])
      for (const name of names)
        run("insert into members (chat, account, status) values (?, ?, ?)", id, idOf(name), status);
  }
}

/** Gives a new account its first conversations, calls and contacts, if the service has samples. */
export function welcome(service: Service, account: string): void {
  const { one, run, now } = service;
  // One person is enough to check, since addSamples writes all of them in one transaction. Nothing
  // here looks for an earlier welcome, so it should run once for each account.
  if (!one("select 1 from accounts where id = ?", idOf("marina"))) return;
  for (const { with: name, lines } of talks) {
    const chat = personalChat(service, account, idOf(name));
    // Only the sample person's row is inserted here. The row of the new account is merely updated
    // below, so it has to exist by then.
    run("insert into members (chat, account, read_at) values (?, ?, ?)", chat, idOf(name), now());
    run("insert into relations (account, kind, peer) values (?, 'contacts', ?)", account, idOf(name));
    addLines(service, chat, lines, account, idOf(name));
    // the long conversation is already read, while the others are unread
    if (lines.length > 1) run("update members set read_at = ? where chat = ? and account = ?", now(), chat, account);
  }
  // Each entry is spread into name, phone, email and comment, so its parts have to keep the order
  // of these columns.
  for (const entry of entries)
    run(
      "insert into address_book (id, owner, name, phone, email, comment, info) values (?, ?, ?, ?, ?, ?, '')",
      randomUUID(),
      account,
      ...entry,
    );
  for (const { from, to, mode, status, ago } of calls) {
    const [caller, callee] = [from, to].map((name) => (name === "me" ? account : idOf(name)));
    const begun = now() - ago * 60_000;
    // Missed and ended calls alike finish a minute after they begin: the one from 190 minutes ago
    // finishes 189 minutes ago.
    run(
      `insert into calls (id, caller, callee, status, mode, section, offer, caller_session, created, seen, finished)
       values (?, ?, ?, ?, ?, 'chats', '', '', ?, ?, ?)`,
      randomUUID(),
      caller,
      callee,
      status,
      mode,
      begun,
      begun,
      begun + 60_000,
    );
  }
  // the first user leads the closed demo group, where applications are waiting
  const allotments = "demo-group-allotments";
  // run returns the number of changed rows. For the first account Anna still owns the group, so
  // one row changes and the account joins. For later ones the condition on the owner fails, run
  // gives 0, and no member is added.
  if (run("update chats set owner = ? where id = ? and owner = ?", account, allotments, idOf("anna")))
    run("insert into members (chat, account) values (?, ?)", allotments, account);
  for (const { id, lines } of groups) {
    // Leaves the last line after read_at. For an account opened right after the samples were
    // added, the Karelia group is read up to 98 minutes ago, and its last line is from 91 minutes
    // ago. A group with a single line would count as read up to now.
    const readAt = now() - (lines.at(-2)?.ago ?? 0) * 60_000;
    run("insert into members (chat, account, read_at) values (?, ?, ?)", id, account, readAt);
  }
}
