/*
 * Runs `openChatCards` on a real DOM with a small invented kind of card, so that the rules of
 * reading and redrawing are tested apart from real polls and events. The setup draws one message,
 * reports revision 1 and lets its card appear. A test then changes the shared `stored`,
 * `revisions` or `now` and calls `follow`, which passes on the revisions and waits for the read.
 * What counts is the card in the row afterwards, and often the number of requests.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { chatMessage } from "../chats/chat-testing";
import { createOpenThread, type OpenThread } from "../chats/open-thread";
import { elementOf, fill, html } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createCardAction } from "./card-action";
import { type ChatCard, cardKind } from "./chat-card";
import { openChatCards } from "./chat-cards";

interface Wish extends ChatCard {
  text: string;
  ends: number;
  isTaken?: boolean;
}

/**
 * The id and the target have to match the drawn row and the opened thread, or the card is not
 * shown. An infinite end means that time alone never changes the card.
 */
const wish = (more: Partial<Wish> = {}): Wish => ({
  id: "m1",
  scope: "group",
  target: "g",
  owner: "anna",
  text: "Чай",
  ends: Number.POSITIVE_INFINITY,
  ...more,
});

const wishes = cardKind<Wish>({
  path: "wishes",
  announces: ({ body }) => body.startsWith("Желание"),
  read: async (ask, { target }) => (await ask(`wishes?target=${target}`)) as Wish[],
  // A recorded failure is kept while this value stays the same, so a new text doesn't clear it but
  // a new `isTaken` does.
  own: ({ isTaken }) => isTaken,
  // With an end of 1050 this gives 1050 at the time 1000, and null at 1050, after which no further
  // redraw is scheduled.
  changesAt: ({ ends }, now) => (ends > now ? ends : null),
  draw({ text, ends, isTaken }, { isOnline, now, change, draw }) {
    const card = elementOf(
      html`<section data-guest tabindex="-1"><b>${ends > now ? text : "Поздно"}${!isOnline && " без связи"}</b><input type="checkbox"${isTaken && html` checked`}><button></button><button data-sure></button><p role="status"></p></section>`,
    );
    const act = createCardAction<Wish>(card, { isCurrent: () => true, draw, isLocked: () => false });
    for (const button of card.querySelectorAll("button")) {
      // The bare attribute has an empty string as its value, so its presence is tested and not its
      // truth.
      const question = "sure" in button.dataset ? { title: "Точно?", text, yes: "Да" } : undefined;
      button.addEventListener("click", () => void act(() => change({}), question));
    }
    return card;
  },
});

let pane: HTMLElement;
let thread: OpenThread;
let revisions: { polls: number } | null;
let stored: Wish[];
let now: number;
/**
 * Returns `stored` as it is at the moment of the call, so a test may assign it after the setup.
 */
const readServer = vi.fn(async (): Promise<unknown> => stored);
const api = vi.fn(async (): Promise<unknown> => stored);
/**
 * A timer fires after the pending promise callbacks, so reads from the mocks have finished by
 * then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
let follow: () => Promise<void>;
const card = () => pane.querySelector("[data-message-id=m1] > [data-guest]");

const messages = [chatMessage({ body: "Желание: чай" }), chatMessage({ id: "m2" })];
/**
 * The hidden sender's name is needed: a new card is inserted right after it.
 */
const drawRows = (text = "Желание: чай") =>
  patchList(
    thread.part("messages"),
    [{ id: "m1", text }],
    "data-message-id",
    ({ id }) => id,
    (row) => html`<article data-message-id="${row.id}"><span class="unseen">Анна: </span><p>${row.text}</p></article>`,
  );

beforeEach(async () => {
  pane = elementOf(html`<div></div>`);
  fill(pane, html`<div id="messages"></div>`);
  document.body.append(pane);
  readServer.mockClear();
  api.mockClear();
  [stored, now] = [[wish()], 1000];
  const state = testState("boris", { chat: "g", messages, chats: [] });
  const app = testApp({ state, api });
  thread = createOpenThread(app, "boris", { id: "g", scope: "group", name: "Группа", unread: 0, updated: 0 }, pane);
  drawRows();
  // The wishes are registered as `polls` because the revisions are looked up by that name. A new
  // instance for every test also starts without remembered cards.
  const cards = openChatCards(app, { kinds: { polls: wishes }, readServer, now: () => now });
  follow = async () => {
    cards.follow(thread, revisions);
    await settled();
  };
  revisions = { polls: 1 };
  await follow();
});
afterEach(() => {
  // Ending the thread's life clears the timer that a card with an end may have left.
  thread.life.end();
  pane.remove();
});

test("a card stands in its message, whatever becomes of the message", async () => {
  const drawn = card();
  expect(drawn?.textContent).toBe("Чай");
  drawRows("Желание: чай · прочитано");
  expect(card()).toBe(drawn);
  expect(pane.querySelector("article > p")?.textContent).toBe("Желание: чай · прочитано");
});

test("cards are read again when the history says that they have changed, and not before", async () => {
  stored = [wish({ text: "Кофе" })];
  await follow();
  // The one call is from the setup: revision 1 is known and m1 was already asked for.
  expect(readServer).toHaveBeenCalledOnce();
  revisions = { polls: 2 };
  await follow();
  expect(card()?.textContent).toBe("Кофе");
  // Without revisions the conversation has no kinds of cards, so the card is removed and nothing
  // is requested.
  revisions = null;
  await follow();
  expect(card()).toBeNull();
  expect(readServer).toHaveBeenCalledTimes(2);
});

test("a choice that is not saved yet stays, and the news come after it", async () => {
  const box = card()?.querySelector("input") as HTMLInputElement;
  box.checked = true;
  stored = [wish({ text: "Кофе" })];
  revisions = { polls: 2 };
  await follow();
  // The new card was read but held back, because its box is unchecked while the edited one is
  // checked. Undoing the choice lets the next `follow` draw it from the known data.
  expect(card()?.contains(box)).toBe(true);
  box.checked = false;
  await follow();
  expect(card()?.textContent).toBe("Кофе");
});

test("a choice that the server has already holds up nothing", async () => {
  const box = card()?.querySelector("input") as HTMLInputElement;
  // Both boxes are checked now, so replacing the card loses no choice.
  box.checked = true;
  stored = [wish({ text: "Кофе", isTaken: true })];
  revisions = { polls: 2 };
  await follow();
  expect(card()?.textContent).toBe("Кофе");
});

test("an answer given here is not taken back by a read that began before it", async () => {
  let finish = (_: unknown) => {};
  // Keeps the read for revision 2 open until `finish` is called, so that the press is answered in
  // between.
  readServer.mockReturnValueOnce(
    new Promise((resolve) => {
      finish = resolve;
    }),
  );
  revisions = { polls: 2 };
  await follow();
  api.mockResolvedValueOnce(wish({ text: "Сок" }));
  card()?.querySelector("button")?.click();
  await settled();
  const drawn = card();
  expect(drawn?.textContent).toBe("Сок");
  // The late result for m1 is dropped, since its id was marked as changed during the read. The
  // same element must remain, not just the same text.
  finish([wish({ text: "Кофе" })]);
  await settled();
  await follow();
  expect(card()).toBe(drawn);
});

test("a press that failed says so until the card shows that it has arrived, or the next one begins", async () => {
  const told = () => card()?.querySelector("[role=status]")?.textContent;
  const press = async () => {
    api.mockRejectedValueOnce(new Error("Нет связи"));
    card()?.querySelector("button")?.click();
    await settled();
  };
  const news = async (more: Partial<Wish>) => {
    stored = [wish(more)];
    // A higher number makes `follow` read `stored` again; with the old one the new data would go
    // unnoticed.
    revisions = { polls: (revisions?.polls ?? 0) + 1 };
    await follow();
  };
  await press();
  await news({ text: "Кофе" });
  expect(told()).toBe("Нет связи");
  await news({ text: "Кофе", isTaken: true });
  expect(told()).toBe("");
  await press();
  // This answer has the same `isTaken` as the card whose press failed, so the failure has to
  // vanish because a new press began.
  api.mockResolvedValueOnce(wish({ isTaken: true }));
  card()?.querySelector("button")?.click();
  await settled();
  expect(told()).toBe("");
});

test("news wait until somebody has said whether he means it, and he hears what became of it", async () => {
  card()?.querySelector<HTMLElement>("[data-sure]")?.click();
  stored = [wish({ text: "Кофе" })];
  revisions = { polls: 2 };
  await follow();
  api.mockRejectedValueOnce(new Error("Нет связи"));
  document.querySelector<HTMLElement>(".question [value=yes]")?.click();
  // Polled, because answering the question may take more than one turn of the event loop.
  await expect.poll(() => card()?.querySelector("[role=status]")?.textContent).toBe("Нет связи");
  await follow();
  // The news held back earlier are drawn now, and the failure is written into the new card because
  // `isTaken` hasn't changed.
  expect(card()?.textContent).toBe("КофеНет связи");
});

test("a read that fails leaves the cards, and is tried again with the next page", async () => {
  readServer.mockRejectedValueOnce(new Error("Нет связи"));
  stored = [wish({ text: "Кофе" })];
  revisions = { polls: 2 };
  // The failed read leaves the known revision at 1, so the next `follow` with 2 counts as news
  // once more.
  await follow();
  expect(card()?.textContent).toBe("Чай");
  await follow();
  expect(card()?.textContent).toBe("Кофе");
});

test("without a connection the cards stay, and only unknown ones are looked for on the device", async () => {
  document.documentElement.classList.add("quilba-offline");
  // Registered before the assertions, so that a failing one doesn't leave the later tests offline.
  onTestFinished(() => document.documentElement.classList.remove("quilba-offline"));
  stored = [wish({ text: "Старое" })];
  revisions = { polls: 0 };
  await follow();
  expect(card()?.textContent).toBe("Чай без связи");
  // Card m1 was asked for in the setup, so even the device's copy isn't consulted. The card is
  // redrawn merely because the connection changed.
  expect(api).not.toHaveBeenCalled();
});

test("what time changes is drawn without a request", async () => {
  stored = [wish({ ends: 1050 })];
  revisions = { polls: 2 };
  await follow();
  expect(card()?.textContent).toBe("Чай");
  // The timer was set for 1050 - 1000 = 50 real milliseconds, but the redraw compares this clock,
  // which has to be moved by hand.
  now = 1050;
  await vi.waitFor(() => expect(card()?.textContent).toBe("Поздно"));
  expect(readServer).toHaveBeenCalledTimes(2);
});

test("a message can't show a card of another conversation", async () => {
  // The id still matches the row, so the differing target alone keeps the card out.
  stored = [wish({ target: "other" })];
  revisions = { polls: 2 };
  await follow();
  expect(card()).toBeNull();
});
