import type { Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";

export interface DetailPart {
  key: string;
  content: Markup;
}

/** Draws the parts of a detail. Those that haven't changed stay as they are, with the text that is typed in them. */
export const drawParts = (list: Element, parts: readonly (DetailPart | false)[]) =>
  patchList(
    list,
    parts.filter((part) => part !== false),
    "data-part",
    ({ key }) => key,
    ({ content }) => content,
  );
