import type { OpenThread } from "../chats/open-thread";
import { shortDate } from "../kit/formats";
import type { ThreadPage } from "../model/chat-records";
import { isPageOffline } from "../offline/connectivity";
import { historyOf, type ShownHistory } from "./shown-history";
import { threadDateRange } from "./thread-date-search";

function statusText({ wish, plain }: ShownHistory, page: ThreadPage, found: number): string {
  const { search, starredOnly } = wish;
  if (starredOnly || threadDateRange(search)) {
    const what = starredOnly ? `Избранных сообщений: ${found}` : `Поиск по дате ${search}`;
    const checked = starredOnly ? "вся история проверена" : "нужный день проверен";
    const reach = page.dateSearchComplete ? checked : "проверена часть истории; повторите при появлении связи";
    return `${what} · ${reach}`;
  }
  if (page.offlineSearch) {
    const reach = page.offlineSearchComplete ? "вся сохранённая история" : "история загружена не полностью";
    return `Найдено на устройстве: ${found} · ${reach}`;
  }
  if (search) {
    const more = plain.nextCursor ? " · доступны предыдущие совпадения" : "";
    return `Найдено: ${found}${more}`;
  }
  return isPageOffline() ? "Сохранённая переписка · без связи" : "";
}

/** Shows how far a search has come, which can take minutes on a slow line. */
export function showReached(thread: OpenThread, created: number): void {
  thread.part("syncStatus").textContent = `Ищем… Проверено до ${shortDate(created)}`;
}

/**
 * Shows the result of a search or the state of the connection in the line above the messages. `found` is the number of
 * messages. Otherwise the reason why messages can't be sent stays there, for as long as they wait.
 */
export function showStatus(thread: OpenThread, page: ThreadPage, found: number): void {
  const line = thread.part("syncStatus");
  const isWaiting = thread.pane.querySelector("#messages [data-queue-retry]") !== null;
  const text = statusText(historyOf(thread), page, found) || (isWaiting && line.dataset.trouble) || "";
  if (line.textContent !== text) line.textContent = text;
}
