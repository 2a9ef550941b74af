/*
 * Shows the media, files, links and starred messages of the open conversation under tabs, grouped
 * by month and searchable. One page of history is read at first, and each press of the last button
 * reads up to five more and joins them to what is there. `showHistory` takes over a history and
 * derives the entries and the status from it; `drawArchive` draws from `entries`, `tab`, `limit`
 * and the search field. Each read is followed by a check that this dialog and conversation are
 * still open, before anything is drawn.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { counted } from "../kit/formats";
import { html } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import {
  type ArchiveTab,
  archiveEntries,
  archiveRow,
  archiveTabs,
  isArchiveMatch,
  nameUnseenPhoto,
} from "./archive-entries";
import { archiveGroups } from "./archive-presentation";
import { collectOpenHistory, type HistoryCollection, isPageLimit } from "./chat-history-index";

const rowsAtOnce = 60;
const pagesAtOnce = 5;

const frame = html`<p class="count" role="status">Загружаем историю…</p>
  <div class="inbox-search"><input placeholder="Поиск в медиа, документах и ссылках" aria-label="Поиск в архиве переписки" autocomplete="off"></div>
  <div class="chat-filters" role="group" aria-label="Тип содержимого"></div>
  <div class="chat-archive"><div></div><p class="hint" hidden>Нет совпадений в загруженной истории</p><button class="secondary" type="button" hidden>Показать ещё</button><button class="secondary" type="button" hidden>Загрузить следующую часть истории</button></div>`;

/** Joins the history that was read before with the part that follows it. */
function joinHistories(before: HistoryCollection, next: HistoryCollection): HistoryCollection {
  // Parts may overlap: a message met in both is kept once, in the copy read first.
  const known = new Set(before.messages.map(({ id }) => id));
  // `complete`, `nextCursor` and `error` come from the later part, since it tells where reading
  // stopped. `pages` adds up, so 1 and then 5 give 6, and `offline` stays true once any part had
  // it.
  return {
    ...next,
    offline: before.offline || next.offline,
    pages: before.pages + next.pages,
    messages: [...before.messages, ...next.messages.filter(({ id }) => !known.has(id))],
  };
}

function statusOfHistory(history: HistoryCollection): string {
  const { complete, offline, messages, error } = history;
  if (complete)
    return offline ? "Загружена доступная сохранённая история · без сети." : "Вся доступная история загружена";
  // Stopping at the page limit also arrives as an error, but it is the ordinary end of a part and
  // gets the ordinary text below.
  if (error && !isPageLimit(history)) return `Не удалось продолжить: ${messageOf(error)}`;
  return `Загружена часть истории: ${counted(messages.length, ["сообщение", "сообщения", "сообщений"])}. Можно продолжить ниже.`;
}

/** Pictures, documents, links, sounds and starred messages of the open conversation; each leads to its place. */
export async function chatSharedHistory(app: App, thread: OpenThread): Promise<void> {
  const { address } = thread;
  const dialog = app.modal("Медиа, ссылки и документы", frame);
  const part = partsOf(dialog);
  const [status, strip, months] = [part("[role=status]"), part(".chat-filters"), part(".chat-archive > div")];
  const field = part<HTMLInputElement>(".inbox-search > input");
  const nothing = part(".chat-archive > .hint");
  const more = part<HTMLButtonElement>(".chat-archive > button");
  // The two buttons are told apart by their order in `frame`, so this one has to remain the last
  // child.
  const further = part<HTMLButtonElement>(".chat-archive > button:last-child");
  // An open dialog isn't enough: other content may have taken the place of this archive, and then
  // `months` is no longer in the document.
  const isCurrent = () => dialog.open && months.isConnected && thread.isOpen();

  const collect = (maxPages: number, before?: string): Promise<HistoryCollection> =>
    collectOpenHistory(app, thread, { isCurrent, maxPages, before });

  let history = await collect(1);
  if (!isCurrent()) return;
  let entries = archiveEntries(history.messages);
  let tab: ArchiveTab = "media";
  let limit = rowsAtOnce;
  // Cursors whose next part has already been read. If a joined history ends at one of them again,
  // following it would go in a circle.
  const followed = new Set<string | undefined>();

  function drawArchive(): void {
    patchList(
      strip,
      Object.keys(archiveTabs) as ArchiveTab[],
      "data-history-tab",
      (key) => key,
      (key) =>
        html`<button type="button" data-history-tab="${key}" aria-pressed="${String(key === tab)}">${archiveTabs[key]} · ${entries[key].length}</button>`,
    );
    // The search narrows only the rows. The numbers on the tabs count all entries loaded so far.
    const matches = entries[tab].filter((entry) => isArchiveMatch(entry, field.value));
    // The limit applies before the grouping, so the last month shown may be incomplete. The tab is
    // part of the key, which keeps the same month in two tabs from passing for one section.
    patchList(
      months,
      archiveGroups(matches.slice(0, limit)),
      "data-month",
      ({ key }) => `${tab} ${key}`,
      ({ key, title, rows }) =>
        html`<section data-month="${tab} ${key}"><h3>${title}</h3><div class="${tab === "media" ? "gallery" : "files"}">${rows.map((entry) => archiveRow(entry, address))}</div></section>`,
    );
    nothing.hidden = matches.length > 0;
    // With 100 matches, 60 are drawn and the button shows; one press raises the limit to 120 and
    // hides it.
    more.hidden = matches.length <= limit;
    further.hidden = history.complete;
  }

  function showHistory(next: HistoryCollection): void {
    history = next;
    entries = archiveEntries(history.messages);
    status.textContent = statusOfHistory(history);
    drawArchive();
  }

  function drawFromStart(): void {
    limit = rowsAtOnce;
    drawArchive();
  }

  // Error events of pictures don't bubble, so one listener on the container hears them only in the
  // capture phase.
  months.addEventListener("error", nameUnseenPhoto, { capture: true });
  field.oninput = drawFromStart;
  strip.onclick = ({ target }) => {
    const chosen = target instanceof HTMLElement && target.dataset.historyTab;
    // A click between the buttons has no tab in its data and leaves the chosen one as it is.
    if (chosen) tab = chosen as ArchiveTab;
    drawFromStart();
  };
  more.onclick = () => {
    limit += rowsAtOnce;
    drawArchive();
  };
  further.onclick = async () => {
    const { nextCursor } = history;
    if (followed.has(nextCursor)) {
      status.textContent = "Сервер повторил страницу истории. Загрузка остановлена без изменения сообщений.";
      return;
    }
    // Keeps a second press from reading the same part again during the wait.
    further.disabled = true;
    further.textContent = "Загружаем…";
    const next = await collect(pagesAtOnce, nextCursor);
    if (!isCurrent()) return;
    // A part without a single page leaves its cursor unmarked, so the same place can be tried
    // again after a failure.
    if (next.pages > 0) followed.add(nextCursor);
    showHistory(joinHistories(history, next));
    further.disabled = false;
    further.textContent = "Загрузить следующую часть истории";
  };
  showHistory(history);
}
