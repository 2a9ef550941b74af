/** Markup from templates. Every inserted value is escaped, so that a user's text can never become a tag. */

export class Markup {
  constructor(readonly text: string) {}
  toString(): string {
    return this.text;
  }
}

type Value = Markup | string | number | bigint | boolean | null | undefined | readonly Value[];

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

/** Escapes a value for markup. Null and undefined become an empty text. */
export function esc(value: unknown): string {
  return value === null || value === undefined ? "" : String(value).replace(/[&<>"']/g, (sign) => entities[sign] ?? "");
}

function insert(value: Value): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(insert).join("");
  // `condition && html`…`` gives false when the condition fails
  return value === false ? "" : esc(value);
}

export function html(parts: TemplateStringsArray, ...values: Value[]): Markup {
  return new Markup(parts.reduce((text, part, index) => text + insert(values[index - 1]) + part));
}

/** Replaces the content of `target`. Only this module writes markup into the page. */
export function fill(target: Element, markup: Markup): void {
  target.innerHTML = markup.text;
}

/** The outermost elements of the markup, parsed in one go. */
export function elementsOf(markup: Markup): HTMLElement[] {
  const template = document.createElement("template");
  fill(template, markup);
  return [...template.content.children].filter((element) => element instanceof HTMLElement);
}

export function elementOf(markup: Markup): HTMLElement {
  const [element] = elementsOf(markup);
  if (!element) throw new Error("markup without an element");
  return element;
}
