/*
 * Drives the demo keyboard in a real browser, where focus, trusted events and layout work as for a
 * user. The tests share one panel, which moves into the conversation that is clicked; each test
 * builds its own page, and clearing the body afterwards takes the panel away with it.
 */
import { afterAll, afterEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { openSection } from "./demo-keyboard-preview";

// Called once, since its listeners sit on the document: a second call would add another set with
// another panel.
openSection();

const panel = () => document.querySelector(".demo-keyboard-preview");
const press = (key: string) => userEvent.click(panel()?.querySelector(`[data-key="${key}"]`) as HTMLElement);

function openConversation(text = "", maxLength = 4000): HTMLTextAreaElement {
  document.body.innerHTML = `<button>Поиск</button><div class="chat-space"><textarea id="messageInput" maxlength="${maxLength}"></textarea></div>`;
  const field = document.querySelector("textarea") as HTMLTextAreaElement;
  field.value = text;
  return field;
}

afterEach(() => {
  document.body.replaceChildren();
});
afterAll(() => {
  window.quilbaDismissKeyboard = undefined;
});

test("it opens at a press on the field and by the Tab key, not when the app puts the focus there", async () => {
  const field = openConversation();
  field.focus();
  // A scripted event isn't trusted, and focus() comes without a Tab key, so neither may open the
  // keyboard.
  field.dispatchEvent(new Event("focusin", { bubbles: true }));
  expect(panel()).toBeNull();
  await userEvent.click(field);
  expect(panel()).not.toBeNull();
  document.querySelector("button")?.focus();
  // Closing waits for a timer after the focus has left, hence the poll.
  await expect.poll(panel).toBeNull();
  await userEvent.keyboard("{Tab}");
  expect(document.activeElement).toBe(field);
  expect(panel()).not.toBeNull();
});

test("keys write at the caret, which stays in the field", async () => {
  const field = openConversation("да 👋🏽🎉");
  const typed: string[] = [];
  field.oninput = () => typed.push(field.value);
  await userEvent.click(field);
  field.setSelectionRange(field.value.length, field.value.length);
  // The last emoji takes two UTF-16 units and must go as a whole.
  await press("⌫");
  field.setSelectionRange(0, 2);
  // The capital Н replaces the selected «да», the second ⇧ returns to small letters, and the rest
  // lands before the old space. With the deletion that makes five input events, as ⇧ changes no
  // text.
  for (const key of ["⇧", "н", "⇧", "у", "Пробел", "↵"]) await press(key);
  expect(field.value).toBe("Ну \n 👋🏽");
  expect(typed).toHaveLength(5);
  expect(document.activeElement).toBe(field);
});

test("the last message that was in view is above the keyboard, and nothing moves where there is room", async () => {
  for (const count of [20, 2]) {
    const field = openConversation();
    const pane = field.parentElement as HTMLElement;
    pane.style.cssText = "display:flex;flex-direction:column;height:600px";
    const list = document.createElement("div");
    list.id = "messages";
    list.style.cssText = "flex:1;min-height:0;overflow:auto";
    for (let number = 0; number < count; number++) list.append(document.createElement("article"));
    for (const message of list.children) (message as HTMLElement).style.cssText = "height:50px;border:1px solid";
    pane.prepend(list);
    // Twenty messages overflow the list; two fit, so there this stays at 0.
    list.scrollTop = 110;
    const edge = list.getBoundingClientRect().bottom;
    // A message cut by the lower edge counts as seen.
    const seen = [...list.children].findLast((message) => message.getBoundingClientRect().top < edge) as Element;
    await userEvent.click(field);
    await expect.poll(() => seen.getBoundingClientRect().bottom - list.getBoundingClientRect().bottom).toBeLessThan(1);
    if (count === 2) expect(list.scrollTop).toBe(0);
  }
});

test("a full field takes no more, and Back closes the keyboard first", async () => {
  const field = openConversation("абв", 3);
  expect(window.quilbaDismissKeyboard?.()).toBe(false);
  await userEvent.click(field);
  // Would make four signs where three fit; setRangeText ignores maxlength, so the keyboard has to
  // check it.
  await press("г");
  expect(field.value).toBe("абв");
  expect(window.quilbaDismissKeyboard?.()).toBe(true);
  expect(panel()).toBeNull();
  expect(document.activeElement).not.toBe(field);
});
