import { elementOf, html } from "../kit/html";
import { longestMessage } from "../model/longest-texts";

/**
 * A Russian keyboard under the message field, for computers without one. It appears when the user clicks the field or
 * reaches it with the Tab key, not when the app itself sets the focus.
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

/** Inserts text at the caret, unless the message would become too long. */
function typeInto(field: HTMLTextAreaElement, text: string): void {
  const { selectionStart, selectionEnd, value, maxLength } = field;
  const length = value.length - (selectionEnd - selectionStart) + text.length;
  if (length > (maxLength < 0 ? longestMessage : maxLength)) return;
  field.setRangeText(text, selectionStart, selectionEnd, "end");
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Deletes the selected text, or else the sign before the caret. */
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

/** Brings the last message that was in view back above the keyboard. Gives the step to take once the keyboard is there. */
function keepLastSeen(list: Element | null | undefined): () => void {
  const edge = list?.getBoundingClientRect().bottom ?? 0;
  const seen = [...(list?.children ?? [])].findLast((message) => message.getBoundingClientRect().top < edge);
  return () => {
    if (!list?.isConnected || !seen?.isConnected) return;
    const hidden = seen.getBoundingClientRect().bottom - list.getBoundingClientRect().bottom;
    if (hidden > 0) list.scrollTop += hidden;
  };
}

export function openSection(): object {
  const panel = elementOf(markup);
  const letters = [...panel.querySelectorAll<HTMLElement>("[data-key]")].filter(({ dataset }) =>
    /^[а-я]$/.test(dataset.key ?? ""),
  );
  let field: HTMLTextAreaElement | null = null;
  let isUpper = false;
  let isTab = false;

  /** Adds the keyboard to the conversation, so that it disappears together with it. */
  function showKeyboard(pressed: HTMLTextAreaElement): void {
    field = pressed;
    const pane = pressed.closest(".chat-space");
    if (panel.parentElement === pane) return;
    const showLastSeen = keepLastSeen(pane?.querySelector("#messages"));
    pane?.append(panel);
    // the conversation follows its new height first
    requestAnimationFrame(() => requestAnimationFrame(() => panel.isConnected && showLastSeen()));
  }

  function hideKeyboard(): void {
    panel.remove();
  }

  function toggleCapitals(): void {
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
      hideKeyboard();
    } else if (sign === "⇧") toggleCapitals();
    else if (sign === "⌫") deleteFrom(field);
    else typeInto(field, signs[sign] ?? button.textContent ?? "");
  };

  // keeps the focus in the field, also for the Back button, which first closes the keyboard
  document.addEventListener("mousedown", (event) => {
    const { target } = event;
    if (panel.isConnected && target instanceof Element && target.closest(".demo-keyboard-preview, #quilbaFloatingNav"))
      event.preventDefault();
  });
  document.addEventListener("click", ({ target }) => {
    const pressed = messageField(target);
    if (pressed) showKeyboard(pressed);
  });
  document.addEventListener("keydown", (event) => {
    if (event.key !== "Tab") return;
    isTab = true;
    // the focus moves before this timer runs
    setTimeout(() => {
      isTab = false;
    });
  });
  document.addEventListener("focusin", ({ target, isTrusted }) => {
    const entered = messageField(target);
    if (entered && isTrusted && isTab) showKeyboard(entered);
  });
  document.addEventListener("focusout", () => {
    // waits, because the focus may return at once
    setTimeout(() => {
      if (document.activeElement !== field) hideKeyboard();
    });
  });

  window.quilbaDismissKeyboard = () => {
    if (!panel.isConnected) return false;
    field?.blur();
    hideKeyboard();
    return true;
  };
  return {};
}
