/*
 * Adds emoji buttons and a link field below the text of a status, and writes what they give at the
 * caret. Both take the same path: run calls insert, which has insertStoryText work out the new
 * value before the field is touched. A refusal is thrown as an error, and run turns it into the
 * one message line under the tools; the next success clears that line.
 */
import { elementsOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { longestPost } from "../model/longest-texts";

/** Emoji and web addresses for the text of a status. */

const emoji = ["😀", "❤️", "👍", "🔥", "🎉", "✨", "😊", "👏", "🙏", "💐", "💬", "📍"];

/** The address as it goes into the text. Refuses a user name or password, which could imitate another site. */
export function safeStoryLink(value: string): string {
  const url = URL.canParse(value) ? new URL(value) : null;
  // The protocol includes its colon. Text that doesn't parse, such as "example.com", gets the same
  // message as a refused scheme.
  if (!url || !["https:", "http:"].includes(url.protocol) || url.username || url.password)
    throw new Error("Введите ссылку с https:// или http://");
  return url.href;
}

export interface StoryInsertion {
  body: string;
  text: string;
  /** The selected part, which is replaced. */
  start?: number;
  /**
   * Exclusive, as in slice. Left out, it equals start, so nothing is replaced; with start left out
   * too, the text goes to the end of the body.
   */
  end?: number;
  max?: number;
}

export function insertStoryText({ body, text, start = body.length, end = start, max = longestPost }: StoryInsertion): {
  value: string;
  caret: number;
} {
  const value = body.slice(0, start) + text + body.slice(end);
  // The whole result is measured, so replacing a long selection can fit where plain insertion
  // would not.
  if (value.length > max) throw new Error(`Текст Stories — до ${longestPost} символов`);
  return { value, caret: start + text.length };
}

// the address field belongs to no form: half an address must not keep the status from being published
const tools = html`<details class="text-tool"><summary data-icon="smile">Эмодзи</summary><div class="chat-emoji-panel">${emoji.map((sign) => html`<button type="button" aria-label="Добавить ${sign}">${sign}</button>`)}</div></details>
  <details class="text-tool"><summary data-icon="link">Добавить ссылку</summary><label>Адрес ссылки<input type="url" form="" placeholder="https://" autocomplete="off"></label><button class="secondary" type="button">Вставить ссылку</button></details>
  <p class="form-error" role="status"></p>`;

export function bindStoryComposerTools(form: HTMLFormElement): void {
  const field = form.elements.namedItem("body");
  // The mark in the dataset makes a second call harmless, so the tools and their listeners are
  // never doubled on one form.
  if (!(field instanceof HTMLTextAreaElement) || !form.closest("dialog") || form.dataset.storyTools) return;
  form.dataset.storyTools = "1";
  // The order of these names must follow the order of the top-level elements in the markup above.
  const [signs, link, line] = elementsOf(tools) as [HTMLDetailsElement, HTMLDetailsElement, HTMLElement];
  (field.closest("label") ?? field).after(signs, link, line);
  const address = link.querySelector("input") as HTMLInputElement;

  function run(action: () => void): void {
    let trouble = "";
    try {
      action();
    } catch (error) {
      trouble = messageOf(error);
    }
    line.textContent = trouble;
    line.classList.toggle("error", trouble !== "");
  }

  const insert = (text: string): void => {
    const { value: body, selectionStart: start, selectionEnd: end, maxLength } = field;
    // maxLength is -1 when the field has no limit; undefined then lets the default, longestPost,
    // apply.
    const { value, caret } = insertStoryText({ body, text, start, end, max: maxLength > 0 ? maxLength : undefined });
    field.value = value;
    field.focus();
    // Setting the value moves the caret to the end, so it is put back right after the inserted
    // text.
    field.setSelectionRange(caret, caret);
    // the draft is saved on "input"
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };

  const insertLink = () =>
    run(() => {
      const href = safeStoryLink(address.value.trim());
      // A link starts on a new line unless the field is empty. If either call throws, the lines
      // below don't run, and the typed address stays open for correction.
      insert(field.value ? `\n${href}` : href);
      address.value = "";
      link.open = false;
    });

  // One listener serves all the signs; clicks on the summary or between the buttons are ignored.
  signs.addEventListener("click", ({ target }) => {
    if (target instanceof HTMLButtonElement) run(() => insert(target.textContent));
  });
  (link.querySelector("button") as HTMLButtonElement).onclick = insertLink;
  address.onkeydown = (event) => {
    // While an input method is composing, Enter confirms its text and must not insert the link.
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    insertLink();
  };
}
