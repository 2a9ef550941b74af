import { sameData } from "../kit/same-data";
import type { ThreadPage, ThreadWindow } from "../model/chat-records";
import { type ChatViewport, latestPage, type ThreadPageRequest } from "./reading-position";

/** Compares pages of a windowed history. */

export type WindowedPage = ThreadPage & { window: ThreadWindow };

export interface ShownPage {
  page: WindowedPage;
  request: ThreadPageRequest;
}

/** The part of a page that the messages are drawn from. Cards are updated separately. */
const drawnPart = ({ page }: ShownPage) => ({ ...page, offlineCache: undefined, cards: undefined });

/** Whether request and content are the same. It doesn't matter if the page came from the server or from the device. */
export const isSamePage = (one: ShownPage, other: ShownPage): boolean =>
  sameData(one.request, other.request) && sameData(drawnPart(one), drawnPart(other));

export const isWindowed = (page: ThreadPage): page is WindowedPage =>
  Array.isArray(page.messages) &&
  page.messages.length <= 101 &&
  page.window !== undefined &&
  page.capabilities?.windowedHistory === 1;

/**
 * The request that later refreshes repeat. The device may have answered with its newest page instead of the requested
 * one.
 */
export function servedRequest({ offlineCache, window, messages }: WindowedPage, asked: ThreadPageRequest) {
  const isNewest = offlineCache === true && asked.mode === "around" && window.cachedRequest === "latest";
  return isNewest && messages.some((message) => message.id === asked.value) ? latestPage : asked;
}

/** Whether the new page has messages after the last one that was shown. */
function isAppended(shown: ThreadPage | null, next: ThreadPage): boolean {
  const last = shown?.messages.at(-1);
  const newest = next.messages.at(-1);
  if (!last) return true;
  if (!newest || newest.id === last.id) return false;
  return newest.created > last.created || next.messages.some((message) => message.id === last.id);
}

/** Keeps the distance to the end for a user who reads there; new messages scroll the view to the end. */
export function withAppended(
  view: ChatViewport,
  request: ThreadPageRequest,
  shown: ThreadPage | null,
  next: ThreadPage,
): ChatViewport {
  const atBottom = view.atBottom && request.mode === "latest";
  return { ...view, atBottom, toEnd: isAppended(shown, next) ? 0 : view.toEnd };
}
