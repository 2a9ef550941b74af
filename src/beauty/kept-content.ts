import { isEditedField } from "../kit/edited-forms";
import { elementsOf, type Markup } from "../kit/html";

/**
 * The body of a page that is drawn anew whenever the server tells something new. A form in which something was typed stays
 * itself, with its text and its focus: only its choices are renewed. It is known by its `id`, or by `data-kind`.
 */

const nameOf = (form: HTMLFormElement) => form.id || JSON.stringify([form.dataset.kind, form.dataset.variant ?? ""]);

/** As the select was drawn: what a script has put into it since is no news. */
const drawnChoices = new WeakMap<HTMLSelectElement, string>();

const selectsOf = (form: HTMLFormElement) => [...form.querySelectorAll<HTMLSelectElement>("select[name]")];

function renewChoices(kept: HTMLFormElement, fresh: HTMLFormElement): void {
  for (const next of selectsOf(fresh)) {
    const select = kept.elements.namedItem(next.name);
    if (!(select instanceof HTMLSelectElement) || drawnChoices.get(select) === next.innerHTML) continue;
    drawnChoices.set(select, next.innerHTML);
    const [chosen] = select.selectedOptions;
    select.replaceChildren(...next.children);
    if (!chosen) continue;
    // what was chosen stays, also when it is no choice any more for others
    if ([...select.options].every(({ value }) => value !== chosen.value)) select.append(chosen);
    select.value = chosen.value;
  }
}

const openFolds = (form: HTMLFormElement) => {
  const fold = form.closest("details");
  if (fold) fold.open = true;
};

/** `onForm` hears of every form that was drawn, once. */
export function createKeptContent(content: HTMLElement, onForm: (form: HTMLFormElement, place: string) => void) {
  let shown: string | undefined;
  let shownPlace = "";
  /** Also those of sections that one has left. */
  const typed = new Map<string, HTMLFormElement>();
  const keyOf = (form: HTMLFormElement, place: string) => JSON.stringify([place, nameOf(form)]);

  function keepTyped(focused: Element | null): void {
    for (const form of content.querySelectorAll("form")) {
      const isNeeded = form.inert || form.contains(focused) || [...form.elements].some(isEditedField);
      if (isNeeded) typed.set(keyOf(form, shownPlace), form);
      else typed.delete(keyOf(form, shownPlace));
    }
  }

  /** `place` names whose forms stand there: the same organisation, branch and record get what was typed for them. */
  return function draw(markup: Markup, place = ""): void {
    const next = JSON.stringify([place, markup.text]);
    if (next === shown) return;
    const focused = document.activeElement;
    keepTyped(focused);
    const opened = [...content.querySelectorAll("details[open] > summary")].map(({ textContent }) => textContent);
    const fresh = elementsOf(markup);
    const added: HTMLFormElement[] = [];
    for (const form of fresh.flatMap((part) => [
      ...(part.matches("form") ? [part] : []),
      ...part.querySelectorAll("form"),
    ])) {
      if (!(form instanceof HTMLFormElement)) continue;
      const kept = typed.get(keyOf(form, place));
      if (!kept) {
        for (const select of selectsOf(form)) drawnChoices.set(select, select.innerHTML);
        added.push(form);
        continue;
      }
      renewChoices(kept, form);
      const position = fresh.indexOf(form);
      if (position < 0) form.replaceWith(kept);
      else fresh[position] = kept;
      openFolds(kept);
    }
    if (shownPlace === place)
      for (const fold of fresh.flatMap((part) => [...part.querySelectorAll("summary")]))
        if (opened.includes(fold.textContent)) (fold.parentElement as HTMLDetailsElement).open = true;
    content.replaceChildren(...fresh);
    if (focused instanceof HTMLElement && content.contains(focused)) focused.focus({ preventScroll: true });
    [shown, shownPlace] = [next, place];
    for (const form of added) onForm(form, place);
  };
}
