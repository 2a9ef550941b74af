/*
 * Covers the check of addresses, the insertion into text, the tools bound to a real form, and the
 * links of a caption. The test of the tools is one continuous story: each step starts from the
 * text and caret left by the step before, so its steps can't be reordered.
 */
import { expect, test, vi } from "vitest";
import { appendStoryCaption } from "./story-caption";
import { bindStoryComposerTools, insertStoryText, safeStoryLink } from "./story-composer-tools";

// Null stands for a refusal. The accepted address shows what URL does to it: scheme and host in
// lower case, the path percent-encoded. In the fourth address bank.ru is a user name and
// example.com the real host.
test.each([
  ["HTTPS://Example.com/Путь", "https://example.com/%D0%9F%D1%83%D1%82%D1%8C"],
  ["example.com", null],
  ["ftp://example.com", null],
  ["https://bank.ru@example.com", null],
  ["javascript:alert(1)", null],
])("the address %s goes into the text as %s", (typed, expected) => {
  if (expected) expect(safeStoryLink(typed)).toBe(expected);
  else expect(() => safeStoryLink(typed)).toThrow("Введите ссылку с https:// или http://");
});

test("what is inserted keeps the rest of the text, and its limit", () => {
  // Index 6 is the space, so the range 6 to 7 replaces it, and the caret lands at 6 + 1 = 7.
  expect(insertStoryText({ body: "Доброе утро", text: "☕", start: 6, end: 7 })).toEqual({
    value: "Доброе☕утро",
    caret: 7,
  });
  expect(insertStoryText({ body: "Утро", text: "!" })).toEqual({ value: "Утро!", caret: 5 });
  // The emoji is two UTF-16 units long, so 3999 + 2 = 4001 passes the limit by one.
  expect(() => insertStoryText({ body: "я".repeat(3999), text: "👍" })).toThrow("до 4000 символов");
});

test("the tools write where the caret stands, and whoever keeps the text hears of it", () => {
  // The dialog is required, since the tools are not bound outside one.
  document.body.innerHTML = `<dialog open><form><label>Текст<textarea name="body" maxlength="30">Доброе утро</textarea></label></form></dialog>`;
  const form = document.querySelector("form") as HTMLFormElement;
  const field = document.querySelector("textarea") as HTMLTextAreaElement;
  const heard = vi.fn();
  form.addEventListener("input", heard);
  bindStoryComposerTools(form);
  // The second call must add nothing, or there would be four details elements.
  bindStoryComposerTools(form);
  expect(form.querySelectorAll("details")).toHaveLength(2);

  field.setSelectionRange(6, 6);
  form.querySelector<HTMLElement>("[aria-label='Добавить 👍']")?.click();
  expect([field.value, field.selectionStart, heard.mock.calls.length]).toEqual(["Доброе👍 утро", 8, 1]);

  const address = form.querySelector("[type=url]") as HTMLInputElement;
  const insert = [...form.querySelectorAll("button")].at(-1) as HTMLElement;
  // The text is 13 units long here. The second address adds 30 with its line break, making 43
  // against a maxlength of 30; the third adds 14 and fits with 27.
  for (const [typed, trouble] of [
    ["example.com", "Введите ссылку с https:// или http://"],
    ["https://example.com/long/path", "Текст Stories — до 4000 символов"],
    [" https://a.ru ", ""],
  ] as const) {
    address.value = typed;
    insert.click();
    expect(form.querySelector(".form-error")?.textContent).toBe(trouble);
  }
  expect(field.value).toBe("Доброе👍\nhttps://a.ru/ утро");
  // half an address must not keep the status from being published
  address.value = "exam";
  // An input of type url holding "exam" is invalid by itself, so this passes only while the field
  // stays outside the form.
  expect(form.checkValidity()).toBe(true);
});

test("a caption has links, and no other markup", () => {
  const line = document.createElement("p");
  appendStoryCaption(line, "<b>Вход</b>: https://example.com/a?b=1. И https://bank.ru@example.com!");
  expect(line.textContent).toBe("<b>Вход</b>: https://example.com/a?b=1. И https://bank.ru@example.com!");
  expect([...line.children].map((link) => [link.tagName, link.getAttribute("href")])).toEqual([
    ["A", "https://example.com/a?b=1"],
  ]);
});
