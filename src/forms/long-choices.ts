import { html, type Markup } from "../kit/html";
import type { Choice } from "./choice-field";

/**
 * A select with thousands of clients costs more than all the rest of a page. It begins with the first of them, and gets the
 * others when somebody goes to it.
 */

const longest = 200;

/** The choices of long selects whose markup was made since the page was last drawn. */
const waiting = new Map<string, readonly Choice[]>();
/** The choices that a long select gets when somebody goes to it. */
const missing = new WeakMap<HTMLSelectElement, readonly Choice[]>();

const option = ([value, text]: Choice): Markup => html`<option value="${value}">${text}</option>`;

/**
 * A whole `<select>`. `id` is unique on the page. A choice is required unless the first one has an empty value. `label` is
 * for a select without a caption.
 */
export function selectOf(name: string, id: string, choices: readonly Choice[], label?: string): Markup {
  const isLong = choices.length > longest;
  if (isLong) waiting.set(id, choices);
  const shown = isLong ? choices.slice(0, 1) : choices;
  const isNeeded = choices[0]?.[0] !== "";
  return html`<select name="${name}" autocomplete="off"${label && html` aria-label="${label}"`}${isNeeded && html` required`}${isLong && html` data-choices="${id}"`}>${shown.map(option)}</select>`;
}

export function fillChoices(select: HTMLSelectElement): void {
  const choices = missing.get(select);
  if (!choices) return;
  missing.delete(select);
  const [chosen] = select.selectedOptions;
  const options = choices.map(([value, text]) => new Option(text, value));
  select.replaceChildren(...options);
  if (!chosen) return;
  if (choices.every(([value]) => value !== chosen.value)) select.append(chosen);
  select.value = chosen.value;
}

/** Adds one of the missing choices, so that a script can choose it. */
export function needChoice(select: HTMLSelectElement, value: unknown): void {
  const choice = missing.get(select)?.find(([id]) => id === value);
  if (choice && [...select.options].every((one) => one.value !== value)) select.add(new Option(choice[1], choice[0]));
}

/** Call it when the new body stands in the page. */
export function followLongChoices(content: HTMLElement): void {
  for (const select of content.querySelectorAll<HTMLSelectElement>("[data-choices]")) {
    const choices = waiting.get(select.dataset.choices ?? "");
    if (choices) missing.set(select, choices);
  }
  waiting.clear();
}

export function watchLongChoices(content: HTMLElement): void {
  for (const event of ["pointerdown", "focusin"])
    content.addEventListener(event, ({ target }) => target instanceof HTMLSelectElement && fillChoices(target));
}
