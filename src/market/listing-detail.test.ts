import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { OwnProfile } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { ApiError, readFailed } from "../kit/request-json";
import type { Listing } from "../model/listing";
import { createModal } from "../shell/modal";
import type { ListingActivity } from "./listing-activity";
import { listingDetail } from "./listing-detail";
import { listingLink } from "./market-detail";
import { showListings } from "./shown-listings";

/**
 * By default the listing belongs to boris while the reader is anna, so she is a guest unless a
 * test sets `owner`. It is active, has no end date and allows both messages and calls, so a test
 * names only what it restricts.
 */
const listing = (id: string, more: Partial<Listing> = {}): Listing => ({
  id,
  owner: "boris",
  title: `Кресло ${id}`,
  body: "Кожа\nи бук",
  price: 18_500.5,
  author: "Борис Ильин",
  category: "Товары",
  kind: "Продаю",
  status: "active",
  published_until: null,
  created: 1000,
  liked: false,
  country: "Россия",
  city: "Казань",
  district: "",
  photos: [],
  seller_type: "personal",
  item_condition: "used",
  rental_period: "unspecified",
  property_role: "unspecified",
  audiences: [],
  product_group: "general",
  promotion_text: "",
  allow_messages: true,
  allow_calls: true,
  ...more,
});
const quiet: ListingActivity = {
  liked: false,
  likes: 2,
  closed: false,
  replies: [],
  comments: [],
  reviews: [],
  ratingAverage: 0,
  ratingCount: 0,
};
/**
 * The id is derived from the author, so replies of different people in one list stay distinct.
 */
const reply = (author: string, status: string) => ({
  id: `of-${author}`,
  author,
  name: author,
  price: 17_000,
  body: "Заберу сегодня",
  status,
});

let dialog: HTMLDialogElement;
let rows: readonly Listing[];
let activity: ListingActivity;
let leave: () => void;
const sent = vi.fn(async (_path: string, _body: unknown): Promise<unknown> => ({ ok: true }));
/** The fields in which the server's listing differs from that on the screen. */
let newer: Partial<Listing> | null;
/**
 * An empty `newer` makes the server agree with the screen, a filled one makes it differ in those
 * fields, and null means that the listing is gone. Any path other than a listings query gets the
 * activity.
 */
const answer = async (path: string): Promise<unknown> =>
  path.startsWith("listings?") ? (newer ? rows.map((row) => ({ ...row, ...newer })) : []) : activity;
/**
 * `mockClear` before each test forgets the calls but keeps the implementation. A test that
 * replaces it for good has to put `answer` back.
 */
const read = vi.fn(answer);
const notice = vi.fn();
const refreshed = vi.fn(async () => undefined);
/**
 * One state serves all tests, which is why `beforeEach` sets the route back.
 */
const state = testState("anna", { route: "market", me: { id: "anna", profile: { name: "Анна" } as OwnProfile } });

beforeEach(() => {
  document.body.innerHTML = `<dialog><div id="modalBody"></div></dialog>`;
  dialog = document.querySelector("dialog") as HTMLDialogElement;
  state.route = "market";
  rows = [listing("a")];
  activity = quiet;
  newer = {};
  for (const mock of [sent, read, notice, refreshed]) mock.mockClear();
  // Registers a screen of listings for anna, which the detail finds by her id. The function it
  // returns must be called after the test, or the next one would start with this screen still
  // there.
  leave = showListings({
    owner: "anna",
    listings: () => rows,
    // Shows the change before it is written and puts the old rows back when the write fails. The
    // error is thrown on, because the detail has to report it and read again.
    async change(apply, write) {
      const before = rows;
      rows = apply(rows);
      await write().catch((error: unknown) => {
        rows = before;
        throw error;
      });
    },
    refresh: refreshed,
  });
});
afterEach(() => {
  leave();
  dialog.close();
});

const app = testApp({
  state,
  notice,
  // A missing body is what marks a reading request. The owner, which the detail passes as a third
  // argument, is dropped here, so the tests compare path and body only.
  api: (path, body) => (body === undefined ? read(path) : sent(path, body)),
  // The modal is made at each call, since `beforeEach` replaces the dialog and one made here at
  // load time would have none.
  modal: (title, content) => createModal(dialog, dialog.firstElementChild as HTMLElement)(title, content),
});
const open = (id = "a") => listingDetail(app, id);
const has = (selector: string) => dialog.querySelector(selector) !== null;
const textOf = (selector: string) => dialog.querySelector(selector)?.textContent;
const field = (selector: string) => dialog.querySelector(selector) as HTMLInputElement;
const press = (selector: string) => (dialog.querySelector(selector) as HTMLElement).click();

// Each row gives the changes to the listing, the changes to the activity, and the selectors that
// must or must not be found. Selectors left out are not checked. `closed` is set by hand along
// with an ended term or a pending request, because it is the server's word and isn't worked out
// from the listing here.
test.each<[string, Partial<Listing>, Partial<ListingActivity>, Record<string, boolean>]>([
  ["a guest", {}, {}, { "#replyForm": true, "#commentForm": true, "#reviewForm": true, "[data-peer].primary": true }],
  ["a guest, calls refused", { allow_calls: false }, {}, { "[data-listing-call]": false, "[data-peer].primary": true }],
  ["a guest, messages refused", { allow_messages: false }, {}, { "#replyForm": false, "[data-peer].primary": false }],
  [
    "a guest who has withdrawn his reply",
    {},
    { replies: [reply("anna", "withdrawn")] },
    { "#replyForm": false, "[data-reply-action]": false, ".reply": true },
  ],
  [
    "a guest of a closed listing",
    {},
    { closed: true },
    {
      "#replyForm": false,
      "#commentForm": false,
      "#reviewForm": false,
      "[data-listing-call]": false,
      ".primary": false,
    },
  ],
  [
    "a guest of a flat to let",
    { kind: "Аренда", category: "Недвижимость" },
    {},
    { "#replyForm": false, "[data-rental]": true },
  ],
  [
    "the owner",
    { owner: "anna" },
    { replies: [reply("boris", "pending")] },
    {
      "#replyForm": false,
      "#reviewForm": false,
      "#commentForm": true,
      "[data-listing-discount]": true,
      "[data-reply-action=select]": true,
      "[data-reply-action=withdraw]": false,
      "[data-listing-close]": true,
    },
  ],
  [
    "the owner whose term has ended",
    { owner: "anna", published_until: 1000 },
    { closed: true },
    { "[data-listing-discount]": false, "[data-listing-edit]": true, "[data-listing-close]": true },
  ],
  [
    "the owner of an advertising request",
    { owner: "anna", status: "pending_ad" },
    { closed: true },
    { ".banner": true, "[data-listing-discount]": false },
  ],
])("%s finds what he can do", async (_, more, said, expected) => {
  rows = [listing("a", more)];
  activity = { ...quiet, ...said };
  await open();
  // Compares all selectors at once, so that a failure shows every wrong one and not just the
  // first.
  expect(Object.fromEntries(Object.keys(expected).map((selector) => [selector, has(selector)]))).toEqual(expected);
});

test("what can't be undone is the last thing, and a flat's price says for how long", async () => {
  rows = [listing("a", { owner: "anna", rental_period: "monthly" }), listing("b", { rental_period: "daily" })];
  await open();
  expect(textOf(".price")).toMatch(/ \/ месяц$/);
  expect(textOf(".related b")).toMatch(/ \/ ночь$/);
  // Document order counts here: the button that closes the listing must come after every other
  // button in the dialog.
  expect([...dialog.querySelectorAll("button")].at(-1)?.matches(".danger[data-listing-close]")).toBe(true);
});

test("elsewhere the detail is plain, and a listing that no screen shows is asked for", async () => {
  state.route = "chats";
  rows = [];
  // Every listings query gets "far", whatever id it asks for. So "gone" isn't in its own answer
  // and must be refused, while the dialog keeps the listing opened before.
  read.mockImplementation(async (path) => (path.startsWith("listings?") ? [listing("far")] : activity));
  await open("far");
  expect(textOf("h2")).toBe("Кресло far");
  expect(textOf(".listing-actions [data-peer]")).toBe("Перейти в переписку");
  for (const part of ["[data-listing-share]", ".seller", ".related"]) expect(has(part)).toBe(false);
  await expect(open("gone")).rejects.toThrow("Объявление снято с публикации или недоступно");
  expect([dialog.open, textOf("h2")]).toEqual([true, "Кресло far"]);
  read.mockImplementation(answer);
});

test("a price changed since the screen was drawn is the one that is shown, and a listing taken off leaves the screen", async () => {
  newer = { price: 20_000 };
  await open();
  // The formatted price may group its digits with another kind of space, so each is made a plain
  // one. The form field below holds the bare number.
  expect(textOf(".price")?.replace(/\s/g, " ")).toBe("20 000 ₽");
  expect(field("#replyForm [name=price]").value).toBe("20000");
  newer = null;
  await expect(open()).rejects.toThrow("Объявление снято с публикации или недоступно");
  // Once for the price, 18 500.5 on the screen against 20 000 from the server, and once for the
  // listing that is no longer found.
  expect(refreshed).toHaveBeenCalledTimes(2);
});

test("of two listings opened one after the other the second one stands there, whichever answers first", async () => {
  rows = [listing("a"), listing("b")];
  let arrive = (_: unknown) => {};
  // Holds back only the first request, the one for listing "a". Those after it are answered as
  // usual, so "b" is complete before "a" arrives.
  read.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        arrive = resolve;
      }),
  );
  const first = open("a");
  await open("b");
  arrive(rows);
  await first;
  expect(textOf("h2")).toBe("Кресло b");
});

test("a form that is done with doesn't stay when the listing can't be read again", async () => {
  rows = [listing("a", { owner: "anna" })];
  // The edit form loads through `window.fetch` and not through the app's `api`, so it needs its
  // own answer.
  const fetcher = vi.spyOn(window, "fetch").mockImplementation(async () => Response.json(rows));
  await open();
  press("[data-listing-edit]");
  await vi.waitFor(() => expect(has("#marketEdit")).toBe(true));
  fetcher.mockRestore();
  // From here on the listing can't be read. The dialog is closed before the new attempt, so its
  // failure leaves a notice and no edit form.
  newer = null;
  press("#marketEdit [data-cancel]");
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith("Объявление снято с публикации или недоступно"));
  expect(dialog.open).toBe(false);
});

test("others of its kind are at most six, open to all, and never the listing itself", async () => {
  // "closed", "ended" and "other" each fail one condition, and "a" is the listing itself. Seven
  // candidates remain, and the last of them is cut off.
  rows = [
    listing("a"),
    listing("closed", { status: "closed" }),
    listing("ended", { published_until: 1 }),
    listing("other", { category: "Работа" }),
    ...[1, 2, 3, 4, 5, 6, 7].map((number) => listing(`n${number}`)),
  ];
  await open();
  const shown = [...dialog.querySelectorAll<HTMLElement>(".related button")].map((button) => button.dataset.listing);
  expect(shown).toEqual(["n1", "n2", "n3", "n4", "n5", "n6"]);
});

test("a comment leaves what stands in the other forms, and takes a new id", async () => {
  await open();
  field("#replyForm textarea").value = "Заберу";
  field("#replyForm [name=price]").value = "17000";
  const replyId = field("#replyForm [name=requestId]").value;
  const commentId = field("#commentForm [name=requestId]").value;
  field("#commentForm textarea").value = "<b>Какая</b> ширина?";
  // Set before the press, because the activity is read again once the comment is sent. Without it
  // that reading would take the new comment away.
  activity = { ...quiet, comments: [{ name: "Анна", body: "<b>Какая</b> ширина?", created: 2000 }] };
  press("#commentForm [type=submit]");
  // The tags are compared as text: had they been taken as markup, `textContent` would have lost
  // them.
  await vi.waitFor(() => expect(textOf(".listing-comments .entry p")).toBe("<b>Какая</b> ширина?"));
  expect(sent).toHaveBeenCalledWith("listing-comment", {
    listing: "a",
    requestId: commentId,
    body: "<b>Какая</b> ширина?",
  });
  expect(field("#commentForm textarea").value).toBe("");
  // The used id belongs to the comment that was sent, so the next one needs its own. The reply
  // hasn't been sent and keeps both its text and its id.
  expect(field("#commentForm [name=requestId]").value).not.toBe(commentId);
  expect(field("#replyForm textarea").value).toBe("Заберу");
  expect(field("#replyForm [name=requestId]").value).toBe(replyId);
});

test("a reply that has arrived stands there although nothing can be read any more", async () => {
  await open();
  // Set after opening, so it hits the reading that follows the reply. What stands there then is
  // the entry that the detail adds itself on sending, and a guest with a reply gets no second
  // form.
  read.mockRejectedValueOnce(new Error("Не удалось связаться с сервером."));
  field("#replyForm textarea").value = "Заберу";
  press("#replyForm [type=submit]");
  await vi.waitFor(() => expect(textOf(".reply p")).toBe("Заберу"));
  expect(has("#replyForm")).toBe(false);
});

test("a like is seen at once, on the card too, and is taken back when it is refused", async () => {
  await open();
  // Looks at the page while the request is still under way: 2 likes have become 3 before the
  // server has answered. A failed check in here would reject with another message, and the wait
  // for the notice below would fail.
  sent.mockImplementationOnce(async () => {
    expect(textOf("[data-listing-like]")).toContain("3");
    expect(rows[0]?.liked).toBe(true);
    throw new ApiError("Объявление недоступно.", 404, "");
  });
  press("[data-listing-like]");
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith("Объявление недоступно."));
  expect(textOf("[data-listing-like]")).toContain("2");
  expect(rows[0]?.liked).toBe(false);
});

test("a like without a network speaks of no text", async () => {
  await open();
  // The error speaks of a text kept as a draft, but a like has none. The notice must therefore be
  // the general `readFailed`.
  sent.mockRejectedValueOnce(new ApiError("Нет сети. Текст остаётся в черновике.", 503));
  press("[data-listing-like]");
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith(readFailed));
});

test("a listing that comes late doesn't open over another screen", async () => {
  // Not awaited, so the route changes while the listing is still loading. The detail remembers the
  // route it was asked on and gives up quietly: the promise resolves and nothing opens.
  const opening = open();
  state.route = "chats";
  await opening;
  expect(dialog.open).toBe(false);
});

test("a like whose answer is lost shows what became of it, on the card too", async () => {
  await open();
  // The server has taken the like, but its answer is lost. The count falls back from 3 to 2, and
  // the reading that follows every like brings 3 again. The card can't know either, so its screen
  // is refreshed once.
  sent.mockImplementationOnce(async () => {
    activity = { ...quiet, liked: true, likes: 3 };
    throw new ApiError("Нет подтверждения от сервера.", 0, "");
  });
  press("[data-listing-like]");
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith("Нет подтверждения от сервера."));
  await vi.waitFor(() => expect(textOf("[data-listing-like]")).toContain("3"));
  expect(refreshed).toHaveBeenCalledOnce();
});

test("an opinion opens the form in which it can be changed", async () => {
  const review = (author: string, rating: number) => ({ author, name: author, rating, body: "Честно", updated: 2000 });
  // The average is the server's own and isn't computed from the reviews shown, which would give 4.
  // 4.25 appears as 4,3, with one decimal.
  activity = { ...quiet, reviews: [review("anna", 3), review("olga", 5)], ratingAverage: 4.25, ratingCount: 2 };
  await open();
  expect(textOf(".rating")).toBe("4,3 из 5 · 2 оценки");
  expect(textOf(".stars")).toBe("★★★☆☆");
  expect(field("#reviewForm :checked").value).toBe("3");
  expect(textOf("#reviewForm [type=submit]")).toBe("Обновить отзыв");
  // another device has changed its words meanwhile
  const newest = { ...activity, reviews: [{ ...review("anna", 3), body: "Честно и быстро" }] };
  // The newest review is fetched before sending. Only the stars are touched here, so the new
  // rating goes out with the words from the other device, not with the older ones in the form.
  const fetcher = vi.spyOn(window, "fetch").mockImplementation(async () => Response.json(newest));
  field("#reviewForm [value='5']").click();
  press("#reviewForm [type=submit]");
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith("Отзыв сохранён"));
  fetcher.mockRestore();
  expect(sent).toHaveBeenCalledWith("listing-review", { listing: "a", rating: 5, body: "Честно и быстро" });
});

// "jobs" isn't among the screens that show a seller, yet the gallery has to work there too.
test.each(["market", "jobs"])("the gallery follows the hand and the buttons on the screen %s", async (route) => {
  state.route = route;
  rows = [listing("a", { photos: ["1", "2", "3", "4", "5"] })];
  await open();
  const strip = dialog.querySelector(".photo-strip") as HTMLElement;
  // Gives the strip and its photos known widths, without which there would be nothing to scroll.
  // At 300 px each, an offset of 610 is nearest to the third photo, at 600.
  strip.style.cssText = "display:flex;overflow-x:auto;width:300px;position:relative";
  for (const photo of strip.children) (photo as HTMLElement).style.cssText = "flex:none;width:300px;height:9px";
  const isDisabled = () => [...dialog.querySelectorAll(".photo-steps button")].map((one) => one.matches(":disabled"));
  expect(isDisabled()).toEqual([true, false]);
  strip.scrollLeft = 610;
  await vi.waitFor(() => expect(textOf(".photo-steps span")).toBe("3 / 5"));
  // Both presses come at once. The second must count from the photo that the first is heading for,
  // or the strip would stop at 4 of 5. The scrolling may take time, hence the longer wait.
  press("[aria-label='Следующее фото']");
  press("[aria-label='Следующее фото']");
  await vi.waitFor(() => expect(textOf(".photo-steps span")).toBe("5 / 5"), 3000);
  expect(isDisabled()).toEqual([false, true]);
});

test("the address of a listing leads to the marketplace", () => {
  // The space is encoded as a plus, and the query stands before the fragment; after it, the id
  // would be part of the fragment.
  expect(listingLink("a b", "https://quilba.example")).toBe("https://quilba.example/?listing=a+b#market");
});
