/*
 * Opens the card in a page with a dialog of its own and a device store that is new for each test.
 * `open` reads `answer` at each request and `isThere` at each check, so a test changes the
 * server's reply or walks away from the conversation by assigning these variables. The store lasts
 * through a test, so a later opening shows what an earlier one kept.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import { createModal } from "../shell/modal";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { openContactCard } from "./contact-card";

const owner = "anna";
/**
 * The profile's name differs from the one in `chat`, which shows whose name wins, and the 6000
 * characters of `bio` exceed the 5000 that the card shows.
 */
const boris = { id: "boris", name: "Борис Петрович", nickname: "boris", phone: "+79160001422", bio: "б".repeat(6000) };
const chat = { peer: "boris", name: "Боря с работы", city: "Казань" };

let database: string;
let store: OfflineStore;
let answer: () => Promise<unknown>;
let isThere: boolean;

const text = () => document.querySelector("#modalBody")?.textContent?.replace(/\s+/g, " ") ?? "";
const callButtons = () => [...document.querySelectorAll<HTMLButtonElement>("[data-audio-call], [data-video-call]")];
/**
 * Returns a function, so the rejected promise is made only when the request is sent.
 */
const refuse = (status: number) => async () => Promise.reject(new ApiError("Нельзя", status));
const noLine = async () => Promise.reject(new Error("Не удалось связаться с сервером."));

const open = () =>
  openContactCard({
    chat,
    owner,
    store,
    api: () => answer(),
    isCurrent: () => isThere,
    modal: createModal(
      document.querySelector("#modal") as HTMLDialogElement,
      document.querySelector("#modalBody") as HTMLElement,
    ),
  });

beforeEach(async () => {
  document.body.innerHTML = '<dialog id="modal"><div id="modalBody"></div></dialog>';
  // A random name for each test, so no card of another test is found here.
  database = `card-${crypto.randomUUID()}`;
  store = createOfflineStore({ name: database, ownerStorageKey: database });
  await store.activateOfflineOwner(owner);
  isThere = true;
  answer = async () => boris;
});
afterEach(() => {
  // Nobody waits for the deletion, because a connection that is still open would hold it up. The
  // next test has another name anyway.
  void deleteDB(database);
});

test("a card seen before is there without a network, under the name of the chat", async () => {
  await open();
  expect(text()).toContain("Боря с работы @boris +79160001422");
  expect(document.querySelector(".about")?.textContent).toHaveLength(5000);
  let fail = () => {};
  // `fail` does nothing until the request starts. From then on it rejects it, so the answer stays
  // pending for as long as the test needs.
  answer = () => new Promise((_, reject) => (fail = () => reject(new Error("нет связи"))));
  // Not awaited here: the opening settles only after the answer, which `fail` gives further down.
  const opened = open();
  await vi.waitFor(() => expect(text()).toMatch(/Сохранённая копия от [\d.]+, [\d:]+\. Проверяем соединение…/));
  expect(text()).toContain("+79160001422");
  fail();
  await opened;
  expect(text()).toContain(". Нет подтверждённого соединения. Данные могут быть устаревшими.");
});

// Only the 403 takes the copy away. A 500 says nothing about the person, and a profile with
// another id isn't an answer about this one.
test.each([
  ["a refusal", refuse(403), "Данные контакта больше недоступны", true],
  ["a broken server", refuse(500), "Сохранённая копия", false],
  ["the card of somebody else", async () => ({ ...boris, id: "vera" }), "Сохранённая копия", false],
])("%s decides over the copy of the device", async (_, reply, said, isGone) => {
  await open();
  answer = reply;
  await open();
  expect(text()).toContain(said);
  expect(callButtons().map(({ disabled }) => disabled)).toEqual([isGone, isGone]);
  // The third opening has no network and shows what the second left on the device: the number if
  // the copy survived, else the remark that there is none.
  answer = noLine;
  await open();
  expect(text().includes("+79160001422")).toBe(!isGone);
  expect(text().includes("Сохранённой карточки пока нет.")).toBe(isGone);
});

test("who takes no calls can't be called", async () => {
  // A missing `allow_calls` counts as true, so only an explicit 0 disables the buttons.
  answer = async () => ({ ...boris, allow_calls: 0 });
  await open();
  expect(callButtons().every(({ disabled }) => disabled)).toBe(true);
});

test("of two openings only the newer one shows and stores", async () => {
  const replies: ((reply: unknown) => void)[] = [];
  answer = () => new Promise((resolve) => replies.push(resolve));
  const openings = [open()];
  // The first request must be pending before the second opening starts, or `replies[0]` might not
  // belong to the older one.
  await vi.waitFor(() => expect(replies).toHaveLength(1));
  openings.push(open());
  await vi.waitFor(() => expect(replies).toHaveLength(2));
  // The newer opening is answered first, so the older reply comes last and would win if it were
  // still drawn or stored.
  replies[1]?.({ ...boris, phone: "новый" });
  replies[0]?.({ ...boris, phone: "старый" });
  await Promise.all(openings);
  expect(text()).toContain("новый");
  answer = noLine;
  await open();
  expect(text()).toContain("новый");
});

test("what is left of a card calls nobody, and learns nothing more", async () => {
  await open();
  const called = vi.fn();
  // The card's own listener stops a press once the user has left, so of the two presses only the
  // first gets up to the body.
  document.body.addEventListener("click", called);
  callButtons()[0]?.click();
  isThere = false;
  callButtons()[0]?.click();
  document.body.removeEventListener("click", called);
  expect(called).toHaveBeenCalledOnce();

  // the answer arrives after the user has left the conversation
  isThere = true;
  // `isThere` turns false before the refusal is thrown, so the 404 meets a card that is no longer
  // current and must leave the stored copy alone.
  answer = async () => {
    isThere = false;
    return refuse(404)();
  };
  await open();
  isThere = true;
  answer = noLine;
  await open();
  expect(text()).toContain("+79160001422");
});
