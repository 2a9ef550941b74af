/*
 * Drives the real edit form in a browser page against a small fake server. The listing handed to
 * open() plays the server's record: a read returns it as it is at that moment, so a test changes
 * it with Object.assign to play another window or a save that arrives late. Writes land in sent
 * and get whatever answer() gives, while rows plays the list behind the dialog. The tests on
 * saving press the button, wait for an error or a new entry in sent, and then compare the new
 * values with the expected ones sent beside them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { fill, html } from "../kit/html";
import { ApiError, readFailed } from "../kit/request-json";
import type { Listing } from "../model/listing";
import { createModal } from "../shell/modal";
import { editMarketListing } from "./market-edit";
import { showListings } from "./shown-listings";

const flat = {
  id: "flat",
  owner: "anna",
  title: "Студия у парка",
  body: "<b>Тихий</b> двор",
  price: 1000.5,
  category: "Недвижимость",
  property_role: "agent",
  audiences: ["hotels"],
  product_group: "rental",
  promotion_text: "",
} as unknown as Listing;
/**
 * The chair carries the flat's property_role along, so an edit sent without a role owes that to
 * the category and not to missing data.
 */
const chair = { ...flat, id: "chair", category: "Товары" } as Listing;

let rows: readonly Listing[];
let isOnline: boolean;
let sent: Record<string, unknown>[];
/**
 * Looked up at the moment of the write, so a test can replace it between two saves, or let it
 * change the server's record before it fails.
 */
let answer: () => Promise<unknown>;
const saved = vi.fn(async () => undefined);
const notice = vi.fn();

const find = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector(`#modal ${selector}`) as Kind;
const error = () => find(".form-error").textContent;
const save = () => find('[type="submit"]').click();

async function open(listing: Listing): Promise<void> {
  const app = {
    getOwner: () => "anna",
    notice,
    modal: createModal(document.querySelector("#modal") as HTMLDialogElement, find("#modalBody")),
    // A call without a body is a read. One with a body is recorded before it is answered, so sent
    // grows even when the answer fails or is held back.
    async api(_path: string, body?: unknown) {
      if (!body) return [listing];
      sent.push(body as Record<string, unknown>);
      return answer();
    },
  };
  const fetcher = async () => {
    // This is how fetch reports a lost network: a TypeError that carries no HTTP status.
    if (!isOnline) throw new TypeError("Failed to fetch");
    return Response.json([listing]);
  };
  await editMarketListing(app, { listing, owner: "anna", saved, fetcher });
}

let hide = () => {};
beforeEach(() => {
  fill(document.body, html`<dialog id="modal"><div id="modalBody"></div></dialog>`);
  [rows, isOnline, sent] = [[flat, chair], true, []];
  answer = async () => ({ title: "Студия", price: 1200 });
  // The two mocks live as long as the module. Their calls are forgotten here, but saved keeps its
  // implementation.
  vi.clearAllMocks();
  hide = showListings({
    owner: "anna",
    listings: () => rows,
    async change(apply, write) {
      rows = apply(rows);
      await write();
    },
    refresh: async () => undefined,
  });
});
afterEach(() => hide());

test("an edit names what it began with, and the card behind shows what the server made of it", async () => {
  await open(flat);
  expect(find("textarea").value).toBe("<b>Тихий</b> двор");
  find('[name="price"]').value = "1200";
  find('[value="spa"]').click();
  find('[name="property_role"]').value = "owner";
  save();
  await vi.waitFor(() => expect(saved).toHaveBeenCalledWith(true));
  // The new price goes out as the text of the field, "1200", the expected one as the number
  // 1000.5. The audiences follow the order of the boxes: spa was ticked last and still stands
  // before hotels.
  expect(sent).toEqual([
    {
      id: "flat",
      title: "Студия у парка",
      body: "<b>Тихий</b> двор",
      price: "1200",
      property_role: "owner",
      audiences: ["spa", "hotels"],
      product_group: "rental",
      promotion_text: "",
      expected: {
        title: "Студия у парка",
        body: "<b>Тихий</b> двор",
        price: 1000.5,
        property_role: "agent",
        audiences: ["hotels"],
        product_group: "rental",
        promotion_text: "",
      },
    },
  ]);
  // Title and price come from the reply, not from the fields: nobody touched the title, and the
  // card still becomes "Студия". The chair has another id and stays as it was.
  expect(rows).toEqual([{ ...flat, title: "Студия", price: 1200 }, chair]);
  // Merging has to make a new row; writing into the old one would change the object the form was
  // opened with.
  expect(flat.price).toBe(1000.5);
});

test("nobody is turned away for his origin from a flat; a chair has no such text and no role", async () => {
  for (const [listing, calls] of [
    [flat, 0],
    [chair, 1],
  ] as const) {
    await open(listing);
    find("textarea").value = "Только для славян";
    save();
    // The flat ends with an error and the chair with a call of saved, so the wait accepts either.
    await vi.waitFor(() => expect(error() || saved.mock.calls.length).toBeTruthy());
    // sent is not emptied between the two rounds: 0 entries after the flat, which is stopped
    // before any write, and 1 after the chair.
    expect(sent).toHaveLength(calls);
  }
  expect(sent[0]).not.toHaveProperty("property_role");
});

test("what was typed stays when the server refuses it, and a closed form opens nothing", async () => {
  await open(flat);
  find('[name="title"]').value = "Студия с балконом";
  answer = () => Promise.reject(new ApiError("Объявление уже изменено в другом окне.", 409));
  save();
  await vi.waitFor(() => expect(error()).toBe("Объявление уже изменено в другом окне."));
  expect(find('[name="title"]').value).toBe("Студия с балконом");
  // A refused save must leave the card behind the dialog alone.
  expect(rows).toEqual([flat, chair]);
  // the service worker's own text speaks of messages, which doesn't fit a listing
  answer = () => Promise.reject(new ApiError("Нет сети. Текст остаётся в черновике.", 503));
  save();
  await vi.waitFor(() => expect(error()).toBe(readFailed));

  let arrive = (_reply: unknown) => {};
  answer = () =>
    new Promise((resolve) => {
      arrive = resolve;
    });
  save();
  // The third entry shows that the request is under way. Closing the dialog before that would not
  // test an answer that comes too late.
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  (document.querySelector("#modal") as HTMLDialogElement).close();
  arrive({ title: "Студия с балконом" });
  // The change has been made on the server, so the notice and the card still follow after closing.
  // Only saved is left out, as the panel is no longer the current one.
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith("Изменения сохранены"));
  expect(rows[0]?.title).toBe("Студия с балконом");
  expect(saved).not.toHaveBeenCalled();
});

test("whoever gives up while it is being saved is asked whether he waits, and then has his words after a failure", async () => {
  await open(flat);
  find('[name="title"]').value = "Студия с балконом";
  let fail = (_: Error) => {};
  answer = () =>
    new Promise((_, reject) => {
      fail = reject;
    });
  save();
  // The cancel button must be pressed while the answer is pending, or there would be nothing to
  // wait for and another question to ask.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  await page.getByRole("button", { name: "Отмена" }).click();
  const question = page.getByRole("dialog", { name: "Закрыть, не дожидаясь ответа?" });
  await question.getByRole("button", { name: "Подождать" }).click();
  fail(new ApiError("Объявление уже изменено в другом окне.", 409));
  await vi.waitFor(() => expect(error()).toBe("Объявление уже изменено в другом окне."));
  // Choosing to wait keeps the form, so saved was not even called with false, and the typed title
  // survives the failure.
  expect([find('[name="title"]').value, saved.mock.calls]).toEqual(["Студия с балконом", []]);
});

test("after a lost answer the own words stand there as the server writes them, and no other window is to blame", async () => {
  // A copy, because the fake server writes into it; flat itself is shared with the other tests.
  const stored = { ...flat };
  await open(stored);
  find('[name="title"]').value = "Студия с балконом ";
  find('[name="price"]').value = "1200.50";
  // The write reaches the record and only its answer is lost. The server stores the title without
  // the trailing space and the price 1200.50 as 1200.5.
  answer = () => {
    Object.assign(stored, { title: "Студия с балконом", price: 1200.5 });
    return Promise.reject(new TypeError("Failed to fetch"));
  };
  save();
  await vi.waitFor(() => expect(error()).not.toBe(""));
  // an answer says that another window was faster: it is asked for as often as somebody presses
  answer = () => Promise.reject(new ApiError("Объявление уже изменено в другом окне.", 409));
  save();
  await vi.waitFor(() => expect(error()).toBe("Объявление уже изменено в другом окне."));
  // The second save found the record changed since the unanswered one and took it for its own
  // work, so it expects the stored 1200.5 and no longer the 1000.5 from the opening.
  expect(sent[1]?.expected).toMatchObject({ title: "Студия с балконом", price: 1200.5 });
  // Now another window really is faster. The form has no unanswered save left, so it goes on
  // expecting its own title instead of adopting "Комната", and the server can see the conflict.
  Object.assign(stored, { title: "Комната" });
  save();
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  expect(sent[2]).toMatchObject({ title: "Студия с балконом ", expected: { title: "Студия с балконом" } });
});

test("whoever gives up the field that another window has changed can save the others", async () => {
  const stored = { ...flat };
  await open(stored);
  // Another window renames the listing after the form was opened, so the title known here is out
  // of date at the first save.
  Object.assign(stored, { title: "Комната" });
  find('[name="title"]').value = "Студия с балконом";
  answer = () => Promise.reject(new ApiError("Объявление уже изменено в другом окне.", 409));
  save();
  await vi.waitFor(() => expect(error()).toBe("Объявление уже изменено в другом окне."));
  // With the opening title back in the field, it no longer counts as an edit. The second save
  // therefore carries the newest title, "Комната", both as value and as expectation, and the price
  // is the one thing it changes.
  find('[name="title"]').value = flat.title;
  find('[name="price"]').value = "1200";
  save();
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent[1]).toMatchObject({ title: "Комната", price: "1200", expected: { title: "Комната", price: 1000.5 } });
});

test("a first save that arrives late, between the reading and the second one, blocks no third", async () => {
  const stored = { ...flat };
  await open(stored);
  find('[name="title"]').value = "Студия с балконом ";
  answer = () => Promise.reject(new TypeError("Failed to fetch"));
  save();
  await vi.waitFor(() => expect(error()).not.toBe(""));
  // The first save lands only now, after the second one has read the old title. The second is
  // refused for expecting that old title.
  answer = () => {
    Object.assign(stored, { title: "Студия с балконом" });
    return Promise.reject(new ApiError("Объявление уже изменено в другом окне.", 409));
  };
  save();
  await vi.waitFor(() => expect(error()).toBe("Объявление уже изменено в другом окне."));
  save();
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  // The refusal of the second save must not erase that the first is still unanswered. Thanks to
  // that, the third reading is recognised as the form's own title and becomes what is expected.
  expect(sent[2]).toMatchObject({ title: "Студия с балконом ", expected: { title: "Студия с балконом" } });
});

test("an old copy can be read, and changed when the server answers again", async () => {
  isOnline = false;
  await open(flat);
  expect(find('[name="title"]').value).toBe("Студия у парка");
  // Without a fresh reading the fields are filled but locked, so nobody edits on top of an old
  // copy.
  expect(find('[name="title"]').matches(":disabled")).toBe(true);
  expect(find("summary").textContent).toBe("Выбрать аудиторию · 1");
  isOnline = true;
  find("[data-retry]").click();
  await vi.waitFor(() => expect(find('[name="title"]').matches(":disabled")).toBe(false));
});
