/*
 * Checks where the focus goes when the element that has it is removed, hidden, disabled or drawn
 * anew, or when a dialog closes. `keepFocus` is started once for the whole file, and each test
 * begins with a fresh list of three rows. A test focuses a button, changes the page and then
 * polls, because the focus may move some time after the change.
 */
import { beforeEach, expect, test } from "vitest";
import { elementOf, fill, html } from "./html";
import { keepFocus } from "./keep-focus";
import { partsOf } from "./parts";

keepFocus();

const row = (id: string) => html`<li><button data-open="${id}">${id}</button><button data-drop="${id}">×</button></li>`;
const list = (...ids: string[]) => html`<h2>Список</h2><ul>${ids.map(row)}</ul>`;
const find = partsOf(document);
const rowOf = (id: string) => find(`[data-drop="${id}"]`).parentElement as HTMLElement;
/** The button that has the focus, or the name of its element. */
function focused(): string {
  // The drop button of row b reads "× b" and its open button "b". Any other element gives its tag
  // name, so "body" means that nothing has the focus.
  const { dataset, localName } = document.activeElement as HTMLElement;
  return dataset.drop ? `× ${dataset.drop}` : (dataset.open ?? localName);
}

beforeEach(() => {
  fill(document.body, html`<main>${list("a", "b", "c")}</main>`);
});

// The last column is what `focused` must return. When row b goes, the same button of the next row
// takes over, "× c"; after the last row it is the one before, "× b". If no row is left, a heading
// gets the focus.
test.each<[what: string, from: string, change: () => void, to: string]>([
  ["a row that goes", "b", () => rowOf("b").remove(), "× c"],
  ["the last row", "c", () => rowOf("c").remove(), "× b"],
  ["a row that is hidden", "b", () => rowOf("b").setAttribute("hidden", ""), "× c"],
  ["a row that moves up", "c", () => find("ul").prepend(rowOf("c")), "× c"],
  ["a list that is drawn anew", "b", () => fill(find("main"), list("c", "b")), "× b"],
  ["a row that is missing in the list drawn anew", "b", () => fill(find("main"), list("a", "c")), "× c"],
  ["the last row, missing in the list drawn anew", "c", () => fill(find("main"), list("a", "b")), "× b"],
  ["a list that becomes empty", "b", () => find("ul").replaceChildren(), "h2"],
  ["a screen that gives way to another", "b", () => fill(find("main"), html`<h1>Дальше</h1><p></p>`), "h1"],
])("%s hands the focus on", async (_, from, change, to) => {
  find(`[data-drop="${from}"]`).focus();
  change();
  await expect.poll(focused).toBe(to);
});

test("an answer that takes the place of its form leads to the title above them, not to that of the screen", async () => {
  fill(
    find("main"),
    html`<h2>Лампа</h2><h3>Мой отклик</h3><div><form><button>Отправить</button></form></div><h3>Отзывы</h3>`,
  );
  find("form button").focus();
  fill(find("main div"), html`<p>Ожидает решения</p>`);
  // There are two `h3` here, so the tag name wouldn't tell the right one from the one below the
  // form.
  await expect.poll(() => document.activeElement?.textContent).toBe("Мой отклик");
});

// In the second case "b" is the tag of the author's name, not the id of the post: the remaining
// post has no "hide" button, and "mute" must not get the focus in its place.
test.each([
  ["that does the same", ["like", "hide"], "hide"],
  ["or the name of a row that has none: another button would do something else", ["like", "mute"], "b"],
])("a post that goes hands the focus to the button %s", async (_, deeds, to) => {
  const post = (id: string, names: string[]) =>
    html`<article><b>Автор</b>${names.map((name) => html`<button data-do="${name}" data-post="${id}">${name}</button>`)}</article>`;
  fill(find("main"), html`${post("a", ["like", "hide"])}${post("b", deeds)}`);
  find('[data-do="hide"]').focus();
  find("article").remove();
  await expect.poll(() => (document.activeElement as HTMLElement).dataset.do ?? focused()).toBe(to);
  expect(document.activeElement?.closest("article")).toBe(find("article"));
});

test("a button that only its row tells from others is found again in the same row, with its new words", async () => {
  // Both buttons have the same `data-do`, and the icon and the words change with the drawing. The
  // id on the article is all that identifies the button.
  const note = (id: string, icon: string) =>
    html`<article data-note="${id}"><button data-do="favorite" data-icon="${icon}">${icon} ${id}</button></article>`;
  fill(find("main"), html`${note("a", "star")}${note("b", "star")}`);
  find('[data-note="b"] button').focus();
  fill(find("main"), html`${note("a", "star")}${note("b", "star-on")}`);
  await expect.poll(() => document.activeElement?.textContent).toBe("star-on b");
});

test("a screen that comes late is heard by its title", async () => {
  find('[data-open="b"]').focus();
  fill(find("main"), html`<h2 hidden>Ещё не</h2><p>Загружаем…</p>`);
  // A fixed wait, because the focus is on the body from the start: a poll would succeed at once
  // and miss a move that comes a little later.
  await new Promise((done) => setTimeout(done, 50));
  // a pane without a name would say nothing
  expect(focused()).toBe("body");
  fill(find("main"), html`<h1>Календарь</h1>`);
  await expect.poll(focused).toBe("h1");
});

test("a button that is off while it works has the focus again, also when it was drawn anew meanwhile", async () => {
  const button = find<HTMLButtonElement>('[data-open="b"]');
  button.focus();
  // The browser takes the focus from a disabled button, though nobody has left it.
  button.disabled = true;
  await expect.poll(focused).toBe("body");
  fill(find("main"), html`<p role="status">Загружаем…</p>`);
  expect(focused()).toBe("body");
  fill(find("main"), list("a", "b"));
  await expect.poll(focused).toBe("b");
});

test("a button that is off while it works has the focus again also in a box without a place of its own", async () => {
  // With `display: contents` the list has no box of its own, though its rows are still visible.
  find("ul").style.display = "contents";
  const button = find<HTMLButtonElement>('[data-open="b"]');
  button.focus();
  button.disabled = true;
  await expect.poll(focused).toBe("body");
  find("main").append("Загружаем…");
  await new Promise((done) => setTimeout(done, 50));
  expect(focused()).toBe("body");
  button.disabled = false;
  await expect.poll(focused).toBe("b");
});

test("a screen that comes late below the title of the page is heard by its own", async () => {
  fill(find("main"), html`<h1>Запись</h1><section>${list("a", "b")}</section>`);
  find('[data-open="b"]').focus();
  fill(find("section"), html`Загружаем…`);
  await expect.poll(focused).toBe("h1");
  // The focus has already been handed to the `h1`, and still has to move on when the section gets
  // its own title.
  fill(find("section"), html`<h2>Мои записи</h2>`);
  await expect.poll(focused).toBe("h2");
});

test("a dialog gives the focus back to the row from which it was opened, or to the next one", async () => {
  // The round that keeps the row must come first, since the list isn't drawn anew between the
  // rounds. In the second one the row goes while the dialog is open, and the button of row c takes
  // over.
  for (const [isGone, to] of [
    [false, "× b"],
    [true, "× c"],
  ] as const) {
    find('[data-drop="b"]').focus();
    const dialog = elementOf(html`<dialog><button>Удалить</button></dialog>`) as HTMLDialogElement;
    document.body.append(dialog);
    dialog.showModal();
    if (isGone) rowOf("b").remove();
    dialog.close();
    await expect.poll(focused).toBe(to);
    dialog.remove();
  }
});

test("a dialog that has opened by itself leads to the screen below it", async () => {
  const dialog = elementOf(html`<dialog><button>Принять</button></dialog>`) as HTMLDialogElement;
  document.body.append(dialog);
  dialog.showModal();
  dialog.close();
  // Nothing had the focus before the dialog opened, so there is no button to return to, and the
  // title of the screen gets it.
  await expect.poll(focused).toBe("h2");
  dialog.remove();
});

test("whoever ends his typing isn't called back", async () => {
  fill(find("main"), html`<input><button data-open="a"></button>`);
  find("input").focus();
  // The field is still there and enabled, so the focus was given up on purpose. The text added
  // next changes the page, which must not bring it back.
  find("input").blur();
  find("main").append("…");
  await new Promise((done) => setTimeout(done, 50));
  expect(focused()).toBe("body");
});
