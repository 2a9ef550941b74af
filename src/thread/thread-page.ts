import { sameData } from "../kit/same-data";
import type { ThreadPage, ThreadWindow } from "../model/chat-records";
import { type ChatViewport, latestPage, type ThreadPageRequest } from "./reading-position";

/** What can be told from the pages of a windowed history alone. */

export type WindowedPage = ThreadPage & { window: ThreadWindow };

export interface ShownPage {
  page: WindowedPage;
  request: ThreadPageRequest;
}

/** What the history is drawn from: its cards follow by themselves. */
const drawnPart = ({ page }: ShownPage) => ({ ...page, offlineCache: undefined, cards: undefined });

/** The same question and the same content, whether the answer came from the server or from the device. */
export const isSamePage = (one: ShownPage, other: ShownPage): boolean =>
  sameData(one.request, other.request) && sameData(drawnPart(one), drawnPart(other));

export const isWindowed = (page: ThreadPage): page is WindowedPage =>
  Array.isArray(page.messages) &&
  page.messages.length <= 101 &&
  page.window !== undefined &&
  page.capabilities?.windowedHistory === 1;

/** The device answered with its saved newest page: later requests ask for what was really served. */
export function servedRequest({ offlineCache, window, messages }: WindowedPage, asked: ThreadPageRequest) {
  const isNewest = offlineCache === true && asked.mode === "around" && window.cachedRequest === "latest";
  return isNewest && messages.some((message) => message.id === asked.value) ? latestPage : asked;
}

/** New messages came after those that were shown. */
function isAppended(shown: ThreadPage | null, next: ThreadPage): boolean {
  const last = shown?.messages.at(-1);
  const newest = next.messages.at(-1);
  if (!last) return true;
  if (!newest || newest.id === last.id) return false;
  return newest.created > last.created || next.messages.some((message) => message.id === last.id);
}

/** Whatever grows or changes, a reader at the end keeps his distance to it. New messages take him all the way down. */
export function withAppended(
  view: ChatViewport,
  request: ThreadPageRequest,
  shown: ThreadPage | null,
  next: ThreadPage,
): ChatViewport {
  const atBottom = view.atBottom && request.mode === "latest";
  return { ...view, atBottom, toEnd: isAppended(shown, next) ? 0 : view.toEnd };
}
