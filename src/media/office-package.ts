import { readZip, readZipText } from "./zip-reader";

/**
 * Reads office documents, which are ZIP packages of XML files. A document may come from anybody, so every step has a
 * limit and no document can make the page unpack or parse more than that.
 */

const mostEntries = 3000;
const mostBytes = 32 * 1024 * 1024;
const mostPartBytes = 8 * 1024 * 1024;

/** No office document needs these declarations, and a few lines of them can expand to gigabytes. */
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

/** All elements with this name below `parent`, whatever namespace prefix the document uses. */
export const allNamed = (parent: Document | Element, name: string): HTMLCollectionOf<Element> =>
  parent.getElementsByTagNameNS("*", name);

export const childrenNamed = (parent: Element, name: string): Element[] =>
  [...parent.children].filter(({ localName }) => localName === name);

/**
 * Limits the text that is shown. One shared text can be referenced thousands of times, so the size of the file is no
 * limit.
 */
export function createTextLimit(message: string): (text: string) => string {
  let left = mostPartBytes;
  return (text) => {
    left -= text.length;
    if (left < 0) throw new Error(message);
    return text;
  };
}
