/** Markup made from templates. Each value is escaped where it enters, so a name can never become a tag. */

export class Markup {
  constructor(readonly text: string) {}
  toString(): string {
    return this.text;
  }
}

type Value = Markup | string | number | bigint | boolean | null | undefined | readonly Value[];

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

/** Text for markup: null and an absent value give nothing. */
export function esc(value: unknown): string {
  return value === null || value === undefined ? "" : String(value).replace(/[&<>"']/g, (sign) => entities[sign] ?? "");
}

function insert(value: Value): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(insert).join("");
  // `condition && html`…`` may leave a false behind
  return value === false ? "" : esc(value);
}

export function html(parts: TemplateStringsArray, ...values: Value[]): Markup {
  return new Markup(parts.reduce((text, part, index) => text + insert(values[index - 1]) + part));
}

/** The only place that turns markup into elements. */
export function fill(target: Element, markup: Markup): void {
  target.innerHTML = markup.text;
}

/** The elements on top of the markup, from one reading of it. */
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
