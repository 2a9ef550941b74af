import { isEditedForm } from "../kit/edited-forms";
import { fill, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { followLongChoices, watchLongChoices } from "./long-choices";
import { createLongTables } from "./long-tables";

/**
 * The body of a page that is drawn anew whenever the server tells something new. A form in which something was typed stays
 * itself, with its text and its focus: only its choices are renewed. It is known by its `id`, or by the kind, the variant and
 * the record that its attributes name.
 */

const nameOf = ({ id, dataset: { kind = "", variant = "", record = "" } }: HTMLFormElement): string =>
  id || JSON.stringify([kind, variant, record]);

/**
 * Whether the form holds something that a fresh one wouldn't. What has failed may be in the record all the same: a field that
 * was emptied since must not come back with it. A draft knows that by itself.
 */
const isWanted = (form: HTMLFormElement): boolean =>
  isEditedForm(form) || form.inert || form.matches("[data-failed]:not([data-draft])");

/** The options that a select was drawn with. Those that a script has added since are no news of the server. */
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
    // the chosen option stays, also when the fresh list is without it
    if ([...select.options].every(({ value }) => value !== chosen.value)) select.append(chosen);
    select.value = chosen.value;
  }
}

/** A form folds where there is no room beside the list. */
const wide = matchMedia("(min-width: 73.75em)");
const foldsOf = (place: ParentNode) => place.querySelectorAll<HTMLDetailsElement>(".adding > details");

/** `onForm` hears of every form that was drawn, once. */
export function createKeptContent(content: HTMLElement, onForm: (form: HTMLFormElement, place: string) => void) {
  let shown: string | undefined;
  let shownPlace = "";
  /** The edited forms, also those of sections that the user has left. */
  const typed = new Map<string, HTMLFormElement>();
  const keyOf = (form: HTMLFormElement, place: string) => JSON.stringify([place, nameOf(form)]);

  /** The edited forms, and the one that has the focus. */
  function findKept(focused: Element | null): Map<string, HTMLFormElement> {
    const forms = [...content.querySelectorAll("form")].map((form) => [keyOf(form, shownPlace), form] as const);
    for (const [key, form] of forms) typed.set(key, form);
    // a form may have been sent, or emptied, after its section was left
    for (const [key, form] of typed) if (!isWanted(form)) typed.delete(key);
    return new Map([...typed, ...forms.filter(([, form]) => form.contains(focused))]);
  }

  const tables = createLongTables(content);
  watchLongChoices(content);

  function followLongLists(): void {
    followLongChoices(content);
    tables.follow();
  }

  wide.addEventListener("change", () => {
    for (const fold of foldsOf(content)) fold.open = wide.matches;
  });

  /** Puts what was typed in the place of the fresh forms, and gives those that are new. */
  function takeOver(fresh: DocumentFragment, place: string, kept: Map<string, HTMLFormElement>): HTMLFormElement[] {
    const added: HTMLFormElement[] = [];
    for (const form of fresh.querySelectorAll("form")) {
      const old = kept.get(keyOf(form, place));
      if (!old) {
        for (const select of selectsOf(form)) drawnChoices.set(select, select.innerHTML);
        added.push(form);
        continue;
      }
      renewChoices(old, form);
      const wasOpen = old.closest("details")?.open || isEditedForm(old);
      form.replaceWith(old);
      const fold = old.closest("details");
      if (fold) fold.open = wasOpen;
    }
    return added;
  }

  const summariesIn = (parent: ParentNode) => [...parent.querySelectorAll("summary")];
  const isOpen = ({ parentElement }: Element) => parentElement?.hasAttribute("open");
  /** Several forms on a page are called "Добавить". */
  const nameOfFold = ({ parentElement, textContent }: Element): string => {
    const form = parentElement?.querySelector("form");
    return JSON.stringify([textContent, form ? nameOf(form) : ""]);
  };

  /** `place` names the organisation and branch of the forms: a text that was typed for one is not shown for another. */
  return function draw(markup: Markup, place = ""): void {
    const next = JSON.stringify([place, markup.text]);
    // the rows of long lists aren't in the markup, and may have changed
    if (next === shown) {
      followLongLists();
      return;
    }
    const focused = document.activeElement;
    const template = document.createElement("template");
    fill(template, markup);
    const opened = new Set(summariesIn(content).filter(isOpen).map(nameOfFold));
    const added = takeOver(template.content, place, findKept(focused));
    if (shownPlace === place)
      for (const summary of summariesIn(template.content))
        if (opened.has(nameOfFold(summary))) summary.parentElement?.setAttribute("open", "");
    content.replaceChildren(template.content);
    if (wide.matches) for (const fold of foldsOf(content)) fold.open = true;
    followLongLists();
    if (focused instanceof HTMLElement && content.contains(focused)) focused.focus({ preventScroll: true });
    [shown, shownPlace] = [next, place];
    for (const form of added) onForm(form, place);
    // a form that was closed right before it was drawn anew is no longer there to tell
    queueMicrotask(followOpenForm);
  };
}

/** Closes the fold of a form that was sent, where that covers the list. */
export function foldForm(form: HTMLFormElement): void {
  const fold = form.closest<HTMLDetailsElement>(".adding > details");
  if (fold && !wide.matches) fold.open = false;
}

const coveringForm = ".in-reach > details";
const findOpenForm = () => (wide.matches ? null : document.querySelector<HTMLDetailsElement>(`${coveringForm}[open]`));

/** Closes a form that covers the list, before Back leaves the screen. False: there is none. */
export function foldOpenForm(): boolean {
  const fold = findOpenForm();
  if (!fold) return false;
  fold.open = false;
  fold.querySelector("summary")?.focus({ preventScroll: true });
  return true;
}

const step = "open-form";
let isLeavingStep = false;

/** While a form covers the list, the history has a step for it: the browser's own Back closes the form, not the page. */
function followOpenForm(): void {
  const isOpen = findOpenForm() !== null;
  if (isLeavingStep || isOpen === (history.state === step)) return;
  if (isOpen) history.pushState(step, "");
  else {
    // the form was closed in another way, by a reload, or by a way to another section
    isLeavingStep = true;
    history.back();
  }
}

export function foldFormWithBack(life: Lifetime): void {
  life.listen(
    document,
    "toggle",
    ({ target }) => target instanceof Element && target.matches(coveringForm) && followOpenForm(),
    { capture: true },
  );
  life.listen(window, "popstate", () => {
    if (!isLeavingStep && history.state !== step) foldOpenForm();
    isLeavingStep = false;
    followOpenForm();
  });
  followOpenForm();
}
