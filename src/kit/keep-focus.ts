/**
 * Keeps the focus where somebody works. With a button that goes away (with its row, its dialog or its screen) the
 * browser drops the focus to the top of the page, and whoever works by ear or by keyboard begins anew there.
 */

/** An element, and where it stood when it lost the focus. */
interface Place {
  target: Element;
  /** The element and all around it, from the inside out. */
  path: { element: Element; next: Element | null; previous: Element | null }[];
  /** See `twinOf`. */
  twin: string;
  /** See `kindOf`. */
  kind: string;
}

/** Somebody who has read on for so long isn't called back; a button that works may take longer. */
const patienceMs = 10_000;
const workMs = 60_000;

/** What tells an element from others. An icon changes with what its button has done. */
function marksOf(element: Element): Attr[] {
  const marks = [...element.attributes].filter(({ name }) => name.startsWith("data-") || name === "name");
  const lasting = marks.filter(({ name }) => name !== "data-icon");
  return lasting.length > 0 ? lasting : marks;
}

const isAlike = (one: Element, other: Element | null) =>
  one.localName === other?.localName && one.classList[0] === other.classList[0];

/** The part of a list that the element stands in. */
function rowOf(element: Element): Element | null {
  let row = element.parentElement;
  while (row && !isAlike(row, row.nextElementSibling) && !isAlike(row, row.previousElementSibling))
    row = row.parentElement;
  return row;
}

function selectorOf(element: Element): string {
  if (element.id) return `#${CSS.escape(element.id)}`;
  const marks = marksOf(element).map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`);
  return marks.length > 0 ? element.localName + marks.join("") : "";
}

/** Finds this element again after its screen was drawn anew; empty if nothing tells it from others. */
function twinOf(element: Element): string {
  const own = selectorOf(element);
  const row = own && !element.id ? rowOf(element) : null;
  return row ? `${selectorOf(row)} ${own}` : own;
}

/**
 * Finds the buttons that do the same in other rows. What tells this one from others in its row is what it does; its other
 * marks name the row.
 */
function kindOf(target: Element): string {
  const marks = marksOf(target);
  if (marks.length === 0) return "";
  const names = target.localName + marks.map(({ name }) => `[${name}]`).join("");
  const beside = [...(rowOf(target)?.querySelectorAll(names) ?? [])];
  const deeds = marks.filter(({ name, value }) => beside.some((other) => other.getAttribute(name) !== value));
  return names + deeds.map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`).join("");
}

function placeOf(target: Element): Place {
  const path: Place["path"] = [];
  for (let element: Element | null = target; element && element !== document.body; element = element.parentElement)
    path.push({ element, next: element.nextElementSibling, previous: element.previousElementSibling });
  return { target, path, twin: twinOf(target), kind: kindOf(target) };
}

/** An element with `display: contents` has no box of its own, and the browser calls it invisible. */
const isShown = (element: Element) =>
  element.isConnected && (element.checkVisibility() || getComputedStyle(element).display === "contents");
const isFree = (element: Element) => isShown(element) && !element.matches(":disabled, [inert] *");

function take(element: Element | null | undefined): boolean {
  if (!(element instanceof HTMLElement)) return false;
  element.focus({ preventScroll: true });
  return document.activeElement === element;
}

const takeFirst = (root: Element, selector: string): boolean =>
  selector !== "" && (root.matches(selector) && take(root) ? true : [...root.querySelectorAll(selector)].some(take));

/**
 * When a list was drawn anew without the row of `target`: gives the focus to the same button in the next row that is
 * still there, else in the previous one.
 */
function takeNeighbour({ target, kind }: Place, oldList: Element, root: Element | undefined): boolean {
  const old = kind ? [...oldList.querySelectorAll(kind)] : [];
  const at = old.indexOf(target);
  if (at < 0 || !root) return false;
  return [...old.slice(at + 1), ...old.slice(0, at).reverse()].some((element) => takeFirst(root, twinOf(element)));
}

/**
 * Gives the focus to a title that can be seen, without adding it to those that Tab stops at: the one right above `place`,
 * else the first.
 */
function takeTitle(root: Element, titles = "h1, h2, h3", place = root): boolean {
  const names = [...root.querySelectorAll(titles)];
  const above = names.filter((name) => name.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING);
  return [...above.reverse(), ...names].some((name) => {
    if (!name.hasAttribute("tabindex")) name.setAttribute("tabindex", "-1");
    return take(name);
  });
}

/** Without such a button a row says what it is: another one would do something else with the next press. */
const takeRow = (row: Element, kind: string): boolean =>
  takeFirst(row, kind) || takeFirst(row, "summary") || takeTitle(row, "h2, h3, h4, b");

/** What goes away with the focus hands it to its successor, else to the next row, else to the list. */
export function keepFocus(): void {
  /** Where the focus came from, by the dialog or the pane that it went into. */
  const origins = new WeakMap<Element, Place>();
  let left: Place | null = null;
  let pressed: EventTarget | null = null;
  let lost: Place | null = null;
  let lostAt = 0;
  /** The row or the list that has the focus, unless what was lost comes back soon. */
  let standIn: Element | null = null;
  const changes = new MutationObserver(handOver);

  function settle(): void {
    lost = null;
    standIn = null;
    changes.disconnect();
  }

  /** Returns whether somebody has taken the focus for good. */
  function findHeir(place: Place): boolean {
    const { target, path, twin, kind } = place;
    if (take(target)) return true;
    const gone = path.findLastIndex(({ element }) => !isShown(element));
    // a button that is disabled while it works comes back
    if (gone < 0) return false;
    const opened = path.slice(0, gone + 1).findLast(({ element }) => origins.has(element))?.element;
    const origin = opened && origins.get(opened);
    if (origin) {
      origins.delete(opened);
      lost = origin;
      return findHeir(origin);
    }
    const { element, next, previous } = path[gone] as Place["path"][number];
    // nothing had the focus before this dialog opened by itself: one goes on with the screen below it
    if (element instanceof HTMLDialogElement) {
      takeTitle(document.body, "main :is(h1, h2)");
      return true;
    }
    const around = path.slice(gone + 1).map((step) => step.element);
    if (twin && around.some((part) => takeFirst(part, twin))) return true;
    if (takeNeighbour(place, element, around.at(-1))) {
      standIn = document.activeElement;
      return false;
    }
    for (const row of [next, previous]) {
      if (!row || !isShown(row) || !takeRow(row, kind)) continue;
      // a pane that only covers another one gives the focus back
      if (element.isConnected) origins.set(row, place);
      standIn = document.activeElement;
      return false;
    }
    // an empty list says nothing: what stands above it does, or the title of a screen that is still on its way
    if (around.some((part, index) => takeTitle(part, undefined, around[index - 1]))) standIn = document.activeElement;
    return false;
  }

  /** A screen that comes late is heard by its own title, not by the one above it that had to do until then. */
  const findLateTitle = ({ path }: Place): boolean =>
    standIn?.matches("h1, h2") === true &&
    path.some(({ element }) => element.isConnected && !element.contains(standIn) && takeTitle(element, "h1, h2"));

  function handOver(): void {
    const active = document.activeElement;
    const isOpen = active === document.body || active === null || active === standIn;
    if (!lost || !isOpen || performance.now() - lostAt > (standIn ? patienceMs : workMs)) settle();
    else if (standIn ? take(lost.target) || takeFirst(document.body, lost.twin) || findLateTitle(lost) : findHeir(lost))
      settle();
  }

  document.addEventListener(
    "mousedown",
    (event) => {
      pressed = event.target;
      setTimeout(() => {
        pressed = null;
      });
    },
    { capture: true },
  );
  document.addEventListener("focusout", ({ target, relatedTarget }) => {
    if (!(target instanceof Element)) return;
    const place = placeOf(target);
    const wanted = target === standIn ? lost : null;
    // a press beside everything takes the focus away on purpose; a row that only moves loses it, too
    const isMeant = pressed instanceof Node && !target.contains(pressed);
    left = place;
    if (relatedTarget) return;
    queueMicrotask(() => {
      if (document.activeElement !== document.body || (isMeant && isFree(target))) return;
      // the end of typing: the focus would bring the keyboard of a phone back
      if (isShown(target) && target.matches("input, textarea")) return;
      lost = wanted ? { ...wanted, path: place.path } : place;
      lostAt = performance.now();
      standIn = null;
      changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["disabled", "inert"] });
      handOver();
    });
  });
  document.addEventListener("focusin", ({ target }) => {
    const dialog = target instanceof Element && target.closest("dialog");
    const from = left?.target.closest("dialog");
    // a screen that is gone as a whole has no place to come back to
    const isLeftThere = left?.path.at(-1)?.element.isConnected;
    if (dialog && left && isLeftThere && from !== dialog && (!from || from.open)) origins.set(dialog, left);
  });
}
