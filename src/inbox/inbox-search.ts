/*
 * Searches for one text in the chats at hand, among people, in the community catalogue and in the
 * message histories, and draws what comes back. A call of follow() sets up a new state and a new
 * ticket and waits for a pause in typing; then the requests start side by side and merge their
 * results into the shared state. Chats, people and communities become one list in draw(), while
 * message hits have a section of their own. An answer is dropped once its ticket is no longer
 * current or the search field is out of sight.
 */
import type { App } from "../app/app";
import { type ChatRowView, chatRowView, isSameChatRow, type ListMoment, renderInboxRow } from "../chats/chat-row";
import { displayChatName } from "../chats/display-name";
import type { InboxFilter } from "../chats/inbox-order";
import { openPreparedHistories } from "../chats/prepared-histories";
import { createReadHistories } from "../chats/read-histories";
import { cutText } from "../kit/cut-text";
import { unheard } from "../kit/faults";
import { initials, shortDateTime } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { isRecord, messageOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { say } from "../kit/say";
import { createTickets } from "../kit/ticket";
import type { InboxRow } from "../model/chat-records";
import { memberName, type NamedPerson, readNames } from "../model/person";
import { isPageOffline } from "../offline/connectivity";
import { type InboxHistoryHit, newestFirst, searchInboxHistory } from "./demo-inbox-search";
import {
  type CatalogMatch,
  catalogMembershipCaption,
  inboxCatalogRows,
  loadInboxCatalog,
  showInboxCatalogEntry,
} from "./inbox-catalog-search";
import { inboxSearchRank, orderInboxSearch } from "./inbox-search-order";

/** What one text has found so far, in the conversations, among people, in the catalogue and in the messages. */
interface InboxSearchState {
  /**
   * The account that asked. A state of another account counts as no search at all.
   */
  owner: string;
  query: string;
  hits: readonly InboxHistoryHit[];
  /**
   * Tells only of the message search. The catalogue has its own flag, because either may end
   * first.
   */
  searching: boolean;
  catalogSearching: boolean;
  catalogError: boolean;
  /** The catalogue as the server sent it: what is shown of it depends on the filter. */
  catalog: readonly unknown[];
  people: readonly NamedPerson[];
  /**
   * False adds to the status line that the history was not checked in full.
   */
  complete: boolean;
  /**
   * Empty while nothing has failed. Otherwise it takes the place of the number of hits once the
   * search has ended.
   */
  error: string;
}

export interface InboxSearchOptions {
  app: App;
  main: HTMLElement;
  openChat: (id: string) => Promise<void>;
  /** False sends the user to his profile first. */
  needProfile: (wish: () => Promise<void>) => boolean;
  /**
   * Has to lead to draw() before it returns if the spoken number of chats is to be fresh, since
   * only draw() stores that number.
   */
  drawRows: () => void;
  /**
   * How long the text must stay unchanged before anything is requested.
   */
  pauseMs?: number;
}

/** The list as it would stand without a search. */
export interface SearchedList {
  rows: readonly InboxRow[];
  filter: InboxFilter;
  moment: ListMoment;
  /** Rows to draw at most. */
  limit: number;
}

/**
 * A chat row is recognised by having neither person nor community. The ids of the other two get a
 * prefix in findRows, so that a person and a community with equal ids remain two entries of the
 * list.
 */
type FoundView = ChatRowView | { id: string; person: NamedPerson } | { id: string; community: CatalogMatch };

/** More than a screen holds. While somebody is typing, the next letter asks for other rows anyway. */
const rowsWhileTyping = 20;
/**
 * The gap between two redraws while hits keep coming in.
 */
const redrawMs = 150;
/** Messages drawn at first, and with every approach to the end of them. */
const hitsAtOnce = 40;
const nearEndPx = 2000;

const personRow = ({ id, name: ownName, nickname }: NamedPerson): Markup => {
  const name = memberName(ownName);
  return html`<div class="post"><span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${initials(name)}</span><button type="button" data-peer="${id}">${name}${
    nickname && html`<span class="glyph"> · </span><small>@${nickname}</small>`
  }</button></div>`;
};

function communityRow(community: CatalogMatch): Markup {
  const isChannel = community.format === "Канал";
  const avatar = isChannel
    ? html`<span class="avatar group-avatar channel-avatar" aria-hidden="true">◧</span>`
    : html`<span class="avatar group-avatar" aria-hidden="true">${initials(community.title)}</span>`;
  return html`<div class="post">${avatar}<button type="button" data-inbox-catalog-group="${community.id}">${community.title} · ${
    isChannel ? "Канал" : "Группа"
  }</button><small>${catalogMembershipCaption(community)}</small></div>`;
}

function renderFound(view: FoundView): Markup {
  if ("person" in view) return personRow(view.person);
  return "community" in view ? communityRow(view.community) : renderInboxRow(view);
}

/**
 * Only a chat row has a name at its top level. People and communities carry theirs one level down,
 * so they are compared as plain data, and so are two views of different kinds.
 */
const isSameFound = (one: FoundView, other: FoundView): boolean =>
  "name" in one && "name" in other ? isSameChatRow(one, other) : sameData(one, other);

const statusLine = (text: string): Markup => html`<p class="count" role="status">${text}</p>`;

const hitRow = ({ chatId, chatName, messageId, body, created }: InboxHistoryHit): Markup =>
  html`<button type="button" data-chat="${chatId}" data-reply-jump="${messageId}"><b dir="auto">${chatName}</b><span class="glyph"> · </span><time>${shortDateTime(created)}</time><span class="glyph"> — </span><span dir="auto">${cutText(body, 180)}</span></button>`;

/**
 * A running search hides both the error and the number. The catalogue's part is added
 * independently: 3 hits, an incomplete history and a failed catalogue give “Сообщений найдено: 3 ·
 * история проверена не полностью · каталог сообществ недоступен”.
 */
function statusText({ hits, searching, complete, error, catalogSearching, catalogError }: InboxSearchState): string {
  const found = `Сообщений найдено: ${hits.length}${complete ? "" : " · история проверена не полностью"}`;
  const state = error ? `Поиск не завершён: ${error}` : found;
  const catalog = catalogError ? " · каталог сообществ недоступен" : "";
  return `${searching ? "Ищем в доступной истории…" : state}${catalogSearching ? " · проверяем каталог сообществ" : catalog}`;
}

/** Everything that a text finds from the chat list. One for the page. */
export function createInboxSearch({ app, main, openChat, needProfile, drawRows, pauseMs = 350 }: InboxSearchOptions) {
  const { state, getOwner } = app;
  // each text has a ticket: whatever still runs for an earlier one ends by itself
  const tickets = createTickets(() => JSON.stringify([getOwner(), state.route]));
  let ticket = tickets.take();
  let search: InboxSearchState | null = null;
  // One store of read histories serves all texts of an account. It is replaced when follow() meets
  // another owner, so that histories of two accounts never share a store.
  let histories = { owner: "", read: createReadHistories() };
  let pause: ReturnType<typeof setTimeout> | undefined;
  // How many hits may be drawn now. It grows by 40 on scrolling and returns to 40 with a new text,
  // but not when the same text is followed again.
  let hitLimit = 0;
  // True from follow() until the pause is over, and meanwhile draw() stops at 20 rows.
  let isTyping = false;
  // The full number from the last draw(), before the list is cut to the rows that are drawn.
  let rowsFound = 0;

  const current = (): InboxSearchState | null => (search?.owner === getOwner() ? search : null);

  function drawDemoInboxSearch(): void {
    const section = main.querySelector("#demoInboxSearchResults");
    if (!section) return;
    const shown = current();
    const rows = shown ? [statusText(shown), ...shown.hits.slice(0, hitLimit)] : [];
    // The status line and the hits are entries of one keyed list. The line is a plain string with
    // a fixed key, so a new text changes it in place.
    const keyOf = (row: string | InboxHistoryHit) => (typeof row === "string" ? "status" : row.messageId);
    const drawRow = (row: string | InboxHistoryHit) => (typeof row === "string" ? statusLine(row) : hitRow(row));
    patchList(section, rows, "data-reply-jump", keyOf, drawRow, sameData);
  }

  function drawFurther({ target }: Event): void {
    const section = main.querySelector("#demoInboxSearchResults");
    if (!section || !(target instanceof Element) || hitLimit >= (search?.hits.length ?? 0)) return;
    // With the end of the section at 5000 px and that of the scrolled element at 800, 4200 px
    // remain and nothing happens. At 2700 only 1900 remain, and 40 more hits are drawn.
    if (section.getBoundingClientRect().bottom - target.getBoundingClientRect().bottom > nearEndPx) return;
    hitLimit += hitsAtOnce;
    drawDemoInboxSearch();
  }
  // Scroll events of elements don't bubble. Capturing lets one listener on main hear every
  // scrolling element inside it.
  main.addEventListener("scroll", drawFurther, { capture: true, passive: true });

  /** Starts all searches for one text. */
  function startSearches({ owner, query }: InboxSearchState): void {
    isTyping = false;
    // The variable is replaced by the next follow(), so this run keeps the ticket it started with.
    const own = ticket;
    const field = main.querySelector("#chatSearch");
    // on a phone an open conversation hides the field, and its search pauses until somebody comes back to the list
    const isCurrent = () => own.isCurrent() && field?.checkVisibility() === true;
    // Nothing resumes by itself after this: the state stays as it is until follow() is called
    // again.
    if (!isCurrent()) return;
    // Typing is over, so the list may grow from 20 rows to its full limit without waiting for the
    // server.
    drawRows();
    const readFromServer = (path: string) => app.api(path, undefined, owner, { serverFirst: true });
    // Merges into the newest state instead of one remembered at the start. Otherwise two searches
    // that end one after the other would wipe out each other's results.
    const updateSearch = (change: Partial<InboxSearchState>) => {
      if (!isCurrent() || !search) return;
      search = { ...search, ...change };
      drawRows();
    };

    async function searchCatalog(): Promise<void> {
      // Without an answer the state is left alone. A failure is handled in searchRows.
      const catalog = await loadInboxCatalog(query, readFromServer, isCurrent);
      if (catalog) updateSearch({ catalog, catalogSearching: false });
    }
    async function searchPeople(): Promise<void> {
      // The user's own account is taken out of the reply, so nobody is offered a chat with himself
      // here.
      const reply = await readFromServer(`people?${new URLSearchParams({ q: query })}`);
      updateSearch({ people: readNames(reply).filter(({ id }) => id !== owner) });
    }
    let isDue = false;
    let pauseBefore = 0;
    // One timer at a time: calls that come while it is due are dropped, and the final result
    // brings whatever they had. The first redraw waits 0 ms, later ones 150.
    function showHits(found: readonly InboxHistoryHit[]): void {
      if (isDue) return;
      isDue = true;
      setTimeout(() => {
        isDue = false;
        // a search that repeats the same text keeps the earlier hits until it has found more
        if (!isCurrent() || !search?.searching || found.length <= search.hits.length) return;
        search = { ...search, hits: newestFirst(found) };
        drawDemoInboxSearch();
      }, pauseBefore);
      pauseBefore = redrawMs;
    }
    async function searchMessages(): Promise<void> {
      // Prepared histories are a help and not a condition: failing to open them doesn't end the
      // search.
      const readPrepared = await openPreparedHistories(owner).catch(unheard);
      const result = await searchInboxHistory({
        readPrepared,
        chats: [...state.chats],
        query,
        read: readFromServer,
        isCurrent,
        histories: histories.read,
        onProgress: (_, found) => showHits(found),
      });
      // without a connection there may be newer messages than all that was read
      if (result) updateSearch({ hits: result.hits, complete: result.complete && !isPageOffline(), searching: false });
    }

    /** Chats, people and communities are one list. The line above the messages tells of those. */
    async function searchRows(): Promise<void> {
      // Each search catches its own failure, so one that fails doesn't cut the other short, and
      // the number is spoken after both have ended.
      await Promise.all([
        searchCatalog().catch(() => updateSearch({ catalogSearching: false, catalogError: true })),
        searchPeople().catch(unheard),
      ]);
      if (isCurrent()) say(`Чатов найдено: ${rowsFound}`);
    }

    // Neither is awaited: the rows need not wait for the message histories, which may take much
    // longer.
    searchRows().catch(unheard);
    searchMessages().catch((error: unknown) => updateSearch({ searching: false, error: messageOf(error) }));
  }

  function findRows({ rows, filter }: SearchedList, { query, people, catalog }: InboxSearchState) {
    const found = orderInboxSearch(rows, query, displayChatName);
    // People who already stand in the list with a chat are not offered a second time. Only chats
    // that match the text count here.
    const listed = new Set(found.map(({ peer }) => peer));
    const communities = inboxCatalogRows(catalog, query, state.chats, filter);
    const ranked = (rank: number) => found.filter((row) => inboxSearchRank(row) === rank);
    const offered = (isChannel: boolean) => communities.filter(({ format }) => (format === "Канал") === isChannel);
    // Found chats precede new offers within each kind: people, then groups, then channels.
    return [
      ...ranked(0),
      ...people.filter(({ id }) => !listed.has(id)).map((person) => ({ id: `person ${person.id}`, person })),
      ...ranked(1),
      ...offered(false).map((community) => ({ id: `community ${community.id}`, community })),
      ...ranked(2),
      ...offered(true).map((community) => ({ id: `community ${community.id}`, community })),
    ];
  }

  /** Opens a community that the search has found, or shows how to come in. */
  async function openInboxCatalogResult(id: string): Promise<void> {
    // Without a current search the catalogue is empty, so the next line ends the call.
    const { owner, query, catalog } = current() ?? { owner: "", query: "", catalog: [] };
    if (!catalog.some((row) => isRecord(row) && row.id === id)) return;
    // Taken from the ticket at the moment of the click, because the variable may hold a later one
    // by the time an answer arrives.
    const { isCurrent } = ticket;

    async function enterCommunity(close?: () => boolean, isWanted = isCurrent): Promise<void> {
      if (!isWanted()) return;
      // The inbox is read anew because the server's list shows whether the group is open to this
      // account. If it isn't listed there, the chat is not opened.
      const rows = await app.api("inbox", undefined, owner);
      const isMeant = (row: unknown): row is InboxRow => isRecord(row) && row.id === id && row.scope === "group";
      const row = Array.isArray(rows) ? rows.find(isMeant) : undefined;
      if (!isWanted()) return;
      if (!row) throw new Error("Доступ к переписке ещё не подтверждён. Обновите список.");
      // The chat is added before it is opened, and only if it isn't there yet, so the list gets no
      // duplicate.
      if (!state.chats.some((chat) => chat.id === id)) state.chats = [...state.chats, { ...row }];
      if (!close || close()) await openChat(id);
    }

    await showInboxCatalogEntry({
      id,
      query,
      owner,
      api: (path, body) => app.api(path, body, owner),
      modal: app.modal,
      notice: app.notice,
      isCurrent,
      needProfile,
      // Changes the one entry in a copy of the catalogue, so its row shows the new membership
      // without another search.
      onMembership(membership) {
        if (!isCurrent() || !search) return;
        const change = (row: unknown) => (isRecord(row) && row.id === id ? { ...row, membership } : row);
        search = { ...search, catalog: search.catalog.map(change) };
        drawRows();
      },
      onAccepted: enterCommunity,
    });
  }

  return {
    openInboxCatalogResult,

    /** Call it when the text of the field has changed, or when the list was drawn anew. */
    follow(query: string): void {
      clearTimeout(pause);
      isTyping = true;
      // Taken for an empty text too: this is what stops the searches of the text before.
      ticket = tickets.take();
      const owner = getOwner();
      const before = current();
      if (owner && owner !== histories.owner) histories = { owner, read: createReadHistories() };
      if (before?.query !== query) hitLimit = hitsAtOnce;
      const nothing = { hits: [], people: [], catalog: [], complete: true };
      const isRunning = { searching: true, catalogSearching: true, catalogError: false, error: "" };
      // The order of the spreads matters. The same text keeps its earlier results, a new one
      // starts with none, and in both cases the flags are set last, so that the search counts as
      // running again. No account or no text means no search.
      search = owner && query ? { owner, query, ...(before?.query === query ? before : nothing), ...isRunning } : null;
      // the note in an empty list belongs to the text before
      main.querySelector("#inboxList > .empty")?.remove();
      drawRows();
      if (search) pause = setTimeout(startSearches, pauseMs, search);
    },

    /** Draws what was found in place of the list, and answers how many rows there are. Null when nobody searches. */
    draw(list: Element, wanted: SearchedList): number | null {
      // Comes before the check for a search, so that the hits disappear when the field is emptied.
      drawDemoInboxSearch();
      const shown = current();
      if (!shown) return null;
      const found = findRows(wanted, shown);
      rowsFound = found.length;
      const views = found
        .slice(0, isTyping ? rowsWhileTyping : wanted.limit)
        .map((row): FoundView => ("scope" in row ? chatRowView(row, wanted.moment) : row));
      if (views.length > 0) patchList(list, views, "data-chat", ({ id }) => id, renderFound, isSameFound);
      else {
        const isRunning = shown.searching || shown.catalogSearching;
        const text = isRunning ? "Поиск продолжается…" : "По запросу чатов не найдено.";
        // The same note is not written again with every redraw.
        if (list.textContent !== text) fill(list, html`<p class="empty">${text}</p>`);
      }
      // All rows found, not just those drawn, so it may exceed the limit that was asked for.
      return found.length;
    },
  };
}

export type InboxSearch = ReturnType<typeof createInboxSearch>;
