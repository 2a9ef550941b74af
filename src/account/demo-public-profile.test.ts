/*
 * Checks how a member's public profile is put together from several server lists and shown in a
 * dialog. One test calls the model directly; the others open the dialog over a fake read that
 * looks each path up in replies and notes it in asked. Before each test the replies are set to a
 * profile that loads, and a test overrides just the paths it is about.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import { openPublicContactProfile, publicContactModel } from "./demo-public-profile";

const marina = {
  id: "marina",
  name: "<b>Марина</b>",
  nickname: "@@ladoga",
  account_type: "personal",
  bio: "Снимаю воду\nна рассвете",
  country: "Россия",
  city: "",
};
/**
 * Of these only p1 counts as a photo: film is a video, gone is deleted and his belongs to boris.
 */
const posts = [
  { author: "marina", media: "p1", media_mime: "image/png", body: "" },
  { author: "marina", media: "film", media_mime: "video/mp4", body: "Плывём" },
  { author: "marina", media: "gone", media_mime: "image/png", body: "Нет её", deleted: 1 },
  { author: "boris", media: "his", media_mime: "image/png", body: "Чужое" },
];
/**
 * p1 repeats the post's photo, and ../api/me fails the id pattern, so the listings add just p2. A
 * price of 0 is shown as a price, null as none.
 */
const listings = [
  { owner: "marina", title: "Щука", price: 0, photos: ["p1", "p2", "../api/me"] },
  { owner: "marina", title: "Даром", price: null },
];

let replies: Record<string, unknown>;
let isCurrent: boolean;
let asked: string[];

const open = (peer = "marina") =>
  openPublicContactProfile({
    peer,
    isCurrent: () => isCurrent,
    async read(path) {
      asked.push(path);
      // An Error is thrown, a function is called for its result, and a path without an entry
      // answers undefined, which the profile reads as an empty list.
      const reply = replies[path];
      if (reply instanceof Error) throw reply;
      return typeof reply === "function" ? reply() : reply;
    },
  });
const dialog = () => document.querySelector<HTMLDialogElement>(".public-profile");

beforeEach(() => {
  document.body.replaceChildren();
  isCurrent = true;
  asked = [];
  replies = {
    me: { id: "anna" },
    "people?id=marina": [marina],
    "posts?kind=post": posts,
    "listings?owner=marina": listings,
    "beauty/services": [],
  };
});

test("a profile holds what this person has published, each photo once", () => {
  const { name, nickname, city, photos, posts: own } = publicContactModel(marina, { posts, listings, services: null });
  expect({ name, nickname, city, photos }).toEqual({
    name: "<b>Марина</b>",
    nickname: "@@ladoga",
    city: "Россия",
    photos: ["p1", "p2"],
  });
  expect(own).toHaveLength(2);
  expect(publicContactModel({ id: "x" })).toMatchObject({ name: "Участник QUILBA", type: "Тип аккаунта не указан" });
});

test("it is shown as text, with a word on what didn't come", async () => {
  // A 500 in one part costs only that part and adds the closing hint, unlike a 401 or 403.
  replies["posts?kind=story"] = new ApiError("Сбой", 500);
  await open();
  expect(dialog()?.querySelector("h2")?.textContent).toBe("<b>Марина</b>");
  const lines = [...(dialog()?.querySelectorAll("p") ?? [])].map((line) => line.textContent);
  for (const line of ["Место: Россия", "Щука · 0 ₽", "Даром", "Плывём", "Фото или видео"])
    expect(lines).toContain(line);
  expect(lines).toContain("Доступные фотографии в загруженных публикациях: 2");
  expect(lines.at(-1)).toContain("Часть разделов не загрузилась");
  expect(dialog()?.textContent).not.toContain("Чужое");
});

test("without a network, the person comes from the list that the device has", async () => {
  // The request by id fails, so the full list is read. Having boris first shows that the person is
  // picked by id and not by position.
  Object.assign(replies, { "people?id=marina": new ApiError("Нет сети", 503), people: [{ id: "boris" }, marina] });
  await open();
  expect(dialog()?.querySelector("h2")?.textContent).toBe("<b>Марина</b>");
});

/**
 * The account is read before and after the lists; shift answers anna first and vera second, which
 * is the mismatch to be caught.
 */
const accounts = ["anna", "vera"];
for (const [name, change, told] of [
  ["is hidden", { "people?id=marina": [] }, "Профиль недоступен или скрыт владельцем."],
  [
    "is closed meanwhile",
    { "listings?owner=marina": new ApiError("Нельзя", 403) },
    "Доступ к профилю изменился. Откройте его заново.",
  ],
  ["doesn't load", { "people?id=marina": new Error("503"), people: new Error("Нет связи") }, "Нет связи"],
  ["is read by two accounts", { me: () => ({ id: accounts.shift() }) }, "Аккаунт изменился. Откройте профиль заново."],
] as const) {
  test(`a profile that ${name} says so`, async () => {
    Object.assign(replies, change);
    await open();
    expect(dialog()?.querySelector("[role=alert]")?.textContent).toBe(told);
    expect(dialog()?.querySelectorAll("img")).toHaveLength(0);
  });
}

test("whoever goes on leaves it behind", async () => {
  let answer = () => {};
  replies.people = () =>
    new Promise((done) => {
      answer = () => done([marina]);
    });
  const opening = open();
  isCurrent = false;
  document.body.append("другая переписка");
  await vi.waitFor(() => expect(dialog()).toBeNull());
  answer();
  expect(await opening).toBeUndefined();
  asked = [];
  isCurrent = true;
  // A dot, 201 characters where 200 is the limit, and an empty id are each refused before anything
  // is read.
  for (const peer of ["a.b", "x".repeat(201), ""]) expect(await open(peer)).toBeUndefined();
  expect(asked).toEqual([]);
});
