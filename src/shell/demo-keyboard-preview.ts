import { elementOf, html } from "../kit/html";
import { longestMessage } from "../model/longest-texts";

/**
 * Russian letters under the message field, for a computer whose keyboard may have none. They come when somebody presses
 * the field or reaches it by the Tab key, not when the app itself puts the focus there.
 */

const rows = ["1234567890", "йцукенгшщзх", "фывапролджэ", "ячсмитьбю"];
const signs: Record<string, string> = { Пробел: " ", "↵": "\n" };
const names: Record<string, string> = { "⌫": "Удалить", "⇧": "Заглавные буквы", "↵": "Новая строка" };

const key = (sign: string) =>
  html`<button type="button" data-key="${sign}"${names[sign] && html` aria-label="${names[sign]}"`}>${sign}</button>`;

const markup = html`<section class="demo-keyboard-preview" aria-label="Демо-клавиатура">
  <div><span>Демо-клавиатура · Русский</span><button type="button" data-hide data-icon="down"><span class="glyph">⌄ </span>Скрыть</button></div>
  ${rows.map((row, index) => html`<div>${[...row].map(key)}${index === rows.length - 1 && key("⌫")}</div>`)}
  <div>${["⇧", ",", "Пробел", ".", "↵"].map(key)}</div></section>`;

/** Writes as a key press would. A text that is as long as it may be stays as it is. */
function typeInto(field: HTMLTextAreaElement, text: string): void {
  const { selectionStart, selectionEnd, value, maxLength } = field;
  const length = value.length - (selectionEnd - selectionStart) + text.length;
  if (length > (maxLength < 0 ? longestMessage : maxLength)) return;
  field.setRangeText(text, selectionStart, selectionEnd, "end");
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Takes away what is selected, or else the sign before the caret. */
function deleteFrom(field: HTMLTextAreaElement): void {
  const { selectionStart, selectionEnd, value } = field;
  const before = [...value.slice(0, selectionStart)].at(-1) ?? "";
  const start = selectionStart === selectionEnd ? selectionStart - before.length : selectionStart;
  if (start === selectionEnd) return;
  field.setRangeText("", start, selectionEnd, "end");
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

const messageField = (target: EventTarget | null): HTMLTextAreaElement | null =>
  target instanceof HTMLTextAreaElement && target.id === "messageInput" ? target : null;

export function openSection(): object {
  const panel = elementOf(markup);
  const letters = [...panel.querySelectorAll<HTMLElement>("[data-key]")].filter(({ dataset }) =>
    /^[а-я]$/.test(dataset.key ?? ""),
  );
  let field: HTMLTextAreaElement | null = null;
  let isUpper = false;
  let isTab = false;

  /** It stands in the conversation, and leaves the page with it. */
  function show(pressed: HTMLTextAreaElement): void {
    field = pressed;
    const pane = pressed.closest(".chat-space");
    if (panel.parentElement !== pane) pane?.append(panel);
  }

  function hide(): void {
    panel.remove();
  }

  function shift(): void {
    isUpper = !isUpper;
    panel.querySelector('[data-key="⇧"]')?.setAttribute("aria-pressed", String(isUpper));
    for (const letter of letters) {
      const sign = letter.dataset.key ?? "";
      letter.textContent = isUpper ? sign.toLocaleUpperCase("ru") : sign;
    }
  }

  panel.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button || !field) return;
    const sign = button.dataset.key;
    if (sign === undefined) {
      field.blur();
      hide();
    } else if (sign === "⇧") shift();
    else if (sign === "⌫") deleteFrom(field);
    else typeInto(field, signs[sign] ?? button.textContent ?? "");
  };

  // the caret stays in the field; Back closes the keyboard first
  document.addEventListener("mousedown", (event) => {
    const { target } = event;
    if (panel.isConnected && target instanceof Element && target.closest(".demo-keyboard-preview, #quilbaFloatingNav"))
      event.preventDefault();
  });
  document.addEventListener("click", ({ target }) => {
    const pressed = messageField(target);
    if (pressed) show(pressed);
  });
  document.addEventListener("keydown", (event) => {
    if (event.key !== "Tab") return;
    isTab = true;
    // the browser moves the focus before anything else happens
    setTimeout(() => {
      isTab = false;
    });
  });
  document.addEventListener("focusin", ({ target, isTrusted }) => {
    const entered = messageField(target);
    if (entered && isTrusted && isTab) show(entered);
  });
  document.addEventListener("focusout", () => {
    // the focus may come straight back
    setTimeout(() => {
      if (document.activeElement !== field) hide();
    });
  });

  window.quilbaDismissKeyboard = () => {
    if (!panel.isConnected) return false;
    field?.blur();
    hide();
    return true;
  };
  return {};
}
