/*
 * Draws small pages through `createKeptContent` into a real document and checks which forms
 * outlive a redraw as the same elements and which give way to fresh ones. Before each test the
 * shared `content` is emptied and gets a new `draw`, so that no kept form or remembered markup
 * passes on to the next test. Helpers build the markup, `field` looks up what stands on the page
 * now, and `drawn` collects the ids that `onForm` was told.
 */
import { beforeEach, expect, test } from "vitest";
import { html } from "../kit/html";
import { createKeptContent } from "./kept-content";

const content = document.createElement("main");
let drawn: string[];
let draw: ReturnType<typeof createKeptContent>;

beforeEach(() => {
  content.replaceChildren();
  // An element takes the focus only inside the document, and `draw` looks for it in
  // `document.activeElement`.
  document.body.replaceChildren(content);
  drawn = [];
  draw = createKeptContent(content, (form) => drawn.push(form.id));
});

const options = (names: readonly string[]) => names.map((name) => html`<option value="${name}">${name}</option>`);
/**
 * Another `count` makes another text, so that `draw` doesn't stop early at equal markup.
 */
const visit = (clients: readonly string[], count = 0) => html`<p>${count}</p>
  <details><summary>Добавить</summary><form id="visit">
    <select name="client">${options(clients)}</select><input name="price" value="100"></form></details>`;
const field = (name: string) => content.querySelector(`[name=${name}]`) as HTMLInputElement & HTMLSelectElement;

test("a form that somebody fills in stays, with its focus, and gets the new choices", () => {
  draw(visit(["Вера", "Марат"]), "shop");
  content.querySelector("details")?.toggleAttribute("open");
  const price = field("price");
  price.value = "250";
  price.focus();
  field("client").value = "Марат";
  // The options differ from those recorded at the first draw, so they are replaced: "Анна",
  // "Вера". "Марат" is not among them and is appended, still chosen.
  draw(visit(["Анна", "Вера"], 1), "shop");

  expect(field("price")).toBe(price);
  expect([price.value, document.activeElement]).toEqual(["250", price]);
  expect(content.querySelector("details")?.open).toBe(true);
  // he was chosen: that he left the list since is no reason to book somebody else
  expect([...field("client").options].map(({ value }) => value)).toEqual(["Анна", "Вера", "Марат"]);
  expect([field("client").value, content.querySelector("p")?.textContent]).toEqual(["Марат", "1"]);
  expect(drawn).toEqual(["visit"]);
});

test("what was typed for one branch is not seen in another, and comes back with its own", () => {
  draw(visit(["Вера"]), "first");
  field("price").value = "250";
  // The form typed in is remembered under the key of "first" before the page is replaced. The same
  // id under "second" is another key, so the price is the 100 of the markup.
  draw(visit(["Вера"]), "second");
  expect(field("price").value).toBe("100");
  draw(html`<p>Другой раздел</p>`, "first");
  draw(visit(["Вера"]), "first");
  expect(field("price").value).toBe("250");
});

test("an untouched form is drawn with what is known now", () => {
  draw(visit(["Вера"]));
  const old = field("price");
  draw(visit(["Вера"], 1));
  expect(field("price")).not.toBe(old);
  const same = field("price");
  // Place and markup are equal to the last ones, so `draw` returns before it builds anything, and
  // even an untouched form stays the same element.
  draw(visit(["Вера"], 1));
  expect(field("price")).toBe(same);
});

test("a field that was emptied after a failure stays empty, unless its form has a draft", () => {
  const card = (phone: string, isKept = false) =>
    html`<form id="card"${isKept && html` data-draft`}><input name="phone" value="${phone}"></form>`;
  for (const [isKept, phone] of [
    [false, ""],
    [true, "+7 917"],
  ] as const) {
    // A place for each round: with one for both, the form kept in the first round would turn up in
    // the second.
    draw(card("", isKept), String(isKept));
    content.querySelector("form")?.setAttribute("data-failed", "");
    draw(card("+7 917", isKept), String(isKept));
    expect(field("phone").value).toBe(phone);
  }
});

// Neither form has an id, and the summaries read the same. The folds are told apart by
// `data-kind`, "income" or "expense". Both forms are untouched and drawn anew, so the open state
// has to be carried over to new elements.
test("of two forms under equal names only the one that was opened stays open", () => {
  const money = (count: number) =>
    html`<p>${count}</p>${["income", "expense"].map(
      (kind) =>
        html`<details><summary>Добавить</summary><form data-kind="${kind}"><input name="title"></form></details>`,
    )}`;
  draw(money(0));
  content.querySelector("details")?.toggleAttribute("open");
  draw(money(1));
  expect([...content.querySelectorAll("details")].map(({ open }) => open)).toEqual([true, false]);
});
