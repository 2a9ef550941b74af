import { readZip, readZipText } from "./zip-reader";

/**
 * An office document is a package of XML parts. It may come from anybody: each step is bounded before it is taken, so
 * that no document can make the page unpack or parse more than this.
 */

const mostEntries = 3000;
const mostBytes = 32 * 1024 * 1024;
const mostPartBytes = 8 * 1024 * 1024;

/** No document needs them, and a few lines of them grow into gigabytes. */
const declarations = /<!(doctype|entity)/i;

export interface OfficePackage {
  has(path: string): boolean;
  read(path: string): Promise<Document>;
}

export async function openOfficePackage(file: Blob): Promise<OfficePackage> {
  const entries = await readZip(file);
  if (entries.length > mostEntries) throw new Error("Слишком сложный документ. Откройте оригинал на устройстве.");
  if (entries.reduce((sum, { size }) => sum + size, 0) > mostBytes)
    throw new Error("Распакованный документ больше 32 МБ. Откройте оригинал на устройстве.");
  const parts = new Map(entries.map((entry) => [entry.path, entry]));

  return {
    has: (path) => parts.has(path),
    async read(path) {
      const part = parts.get(path);
      if (!part) throw new Error("Не найдена часть документа");
      const text = part.size > mostPartBytes ? null : await readZipText(part, mostPartBytes);
      if (text === null) throw new Error("Часть документа слишком велика");
      if (declarations.test(text)) throw new Error("Неподдерживаемая структура документа");
      const document = new DOMParser().parseFromString(text, "application/xml");
      if (document.querySelector("parsererror")) throw new Error("Документ повреждён");
      return document;
    },
  };
}

/** All elements of this name below `parent`, whatever prefix the program has given them. */
export const allNamed = (parent: Document | Element, name: string): HTMLCollectionOf<Element> =>
  parent.getElementsByTagNameNS("*", name);

export const childrenNamed = (parent: Element, name: string): Element[] =>
  [...parent.children].filter(({ localName }) => localName === name);

/** A text that is named once can be shown thousands of times: this much of it fits on a screen. */
export function createTextLimit(message: string): (text: string) => string {
  let left = mostPartBytes;
  return (text) => {
    left -= text.length;
    if (left < 0) throw new Error(message);
    return text;
  };
}
