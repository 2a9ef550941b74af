import type { Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";

export interface DetailPart {
  key: string;
  content: Markup;
}

/** Parts that have not changed stay as they are, with what is typed in them. */
export const drawParts = (list: Element, parts: readonly (DetailPart | false)[]) =>
  patchList(
    list,
    parts.filter((part) => part !== false),
    "data-part",
    ({ key }) => key,
    ({ content }) => content,
  );
