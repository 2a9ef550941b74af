/*
 * Adds a section below the list of entries and fills it with the members that match the search
 * text. Typing starts a search after a pause, submitting the form starts it at once; both go
 * through `showMembers`, which reads the first answer and gives it to a people list that draws
 * through the long list. One abort controller stands for the newest search: `stop` replaces it,
 * and code that resumes after a wait checks the signal it started with before it changes the
 * section's text or rows.
 */
import { mountLongList } from "../forms/long-list";
import { createPeopleList } from "../forms/people-list";
import type { PageAccount } from "../frame/page-account";
import { initials } from "../kit/formats";
import { readFresh } from "../kit/fresh-read";
import { elementOf, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf, statusOf, textOf } from "../kit/records";
import { type PublicPerson, readPeople } from "../model/person";

/** Searches for members beyond the address book with the text in the page's search field. */

export interface MemberSearchOptions {
  account: Pick<PageAccount, "owner" | "leaveIfSignedOut">;
  search: HTMLInputElement;
  /** The list of entries; the members appear below it. */
  list: HTMLElement;
  scroller: HTMLElement;
  life: Lifetime;
  /** `isCurrent` tells whether this search is still the newest. */
  openProfile: (member: string, isCurrent: () => boolean) => void;
  write: (member: string) => Promise<void>;
}

const pauseMs = 300;
const timeoutMs = 8000;
/**
 * Counted after trimming: "в" leaves the section hidden, "ве" is searched.
 */
const shortest = 2;

function row({ id, name, nickname, phone }: PublicPerson): Markup {
  const shown = textOf(name) || textOf(nickname) || "Участник QUILBA";
  const line = [textOf(nickname) && `@${textOf(nickname)}`, textOf(phone)].filter(Boolean).join(" · ");
  return html`<div class="contact" role="listitem" data-member="${id}"><span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${initials(shown)}</span><div><b id="member-${id}" dir="auto">${shown}</b><small>${line}</small></div><button class="icon-only" data-icon="person" type="button" data-do="profile" aria-describedby="member-${id}" title="Профиль">Профиль</button><button class="icon-only" data-icon="chats" type="button" data-do="write" aria-describedby="member-${id}" title="Написать">Написать</button></div>`;
}

export function mountMemberSearch(options: MemberSearchOptions): void {
  const { account, search, list, scroller, life, openProfile, write } = options;
  const { owner, leaveIfSignedOut } = account;
  const section = elementOf(html`<section hidden><h2 class="section-title">Участники QUILBA</h2>
    <p class="count" role="status"></p><div role="list" aria-label="Участники QUILBA" tabindex="-1"></div></section>`);
  const status = section.querySelector("p") as HTMLElement;
  const found = section.querySelector("div") as HTMLElement;
  list.after(section);
  search.placeholder = "Имя, @ник, телефон или почта";
  let people: ReturnType<typeof createPeopleList> | null = null;
  const rows = mountLongList<PublicPerson>({
    list: found,
    scroller,
    life,
    rowHeight: 70,
    attribute: "data-member",
    key: ({ id }) => id,
    draw: row,
    // `people` is null until a search has its first answer, so reaching the end before that reads
    // nothing.
    onEnd: () => people?.readOn(),
  });
  /** Belongs to the newest search. Aborting it drops the results of older ones. */
  let newest = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let query = "";

  function say(text: string, isBusy = false): void {
    status.textContent = text;
    section.ariaBusy = isBusy ? "true" : null;
  }

  // Ends the waiting timer, the running requests and the reading of further pages, then returns
  // the controller for the next search. The busy mark has to go here, because an aborted search
  // returns without touching the section.
  function stop(): AbortController {
    clearTimeout(timer);
    newest.abort();
    newest = new AbortController();
    people = null;
    section.hidden = true;
    section.ariaBusy = null;
    return newest;
  }

  async function readSearch(path: string, signal: AbortSignal): Promise<PublicPerson[]> {
    // A request may bring a signal of its own. Both are combined, so that neither the newer search
    // nor the reader loses its way to end the request.
    const fetcher = (url: string, request: RequestInit = {}) =>
      fetch(url, { ...request, signal: AbortSignal.any(request.signal ? [signal, request.signal] : [signal]) });
    const reply = await readFresh(path, owner, { fetcher, timeoutMs }).catch((error: unknown) => {
      // the service worker answers with 503 when there is no network
      const isCutOff = [0, 503].includes(statusOf(error));
      // Only these get the advice to try again when connected; other errors, such as a 409, keep
      // their own message.
      throw isCutOff ? new Error("Поиск не завершён. Повторите при подключении.") : error;
    });
    // An object such as {} is reported as a failure and not shown as an empty result.
    if (!Array.isArray(reply)) throw new Error("Некорректный ответ поиска");
    return readPeople(reply);
  }

  async function showMembers(): Promise<void> {
    // Also clears the timer, so that submitting right after typing doesn't send the same search
    // twice.
    const { signal } = stop();
    if (query.length < shortest) return;
    // cleared here and not on every key press, because that would cost an additional layout
    rows.set([], { isOther: true });
    section.hidden = false;
    say("Ищем…", true);
    try {
      const wanted = { q: query };
      const first = await readSearch(`people?${new URLSearchParams(wanted)}`, signal);
      if (signal.aborted) return;
      // True for the first drawing of this search only; later pages extend the same result.
      let isOther = true;
      const list = createPeopleList({
        read: (path) => readSearch(path, signal),
        query: wanted,
        show(known) {
          if (signal.aborted) return;
          // The owner is left out before counting: three known people with the owner among them
          // give 2.
          const others = known.filter(({ id }) => id !== owner);
          const count = list.isWhole() ? `Найдено: ${others.length}` : `Найдено больше ${others.length}`;
          say(others.length ? count : "Совпадений среди доступных профилей нет.");
          rows.set(others, { isOther });
          isOther = false;
        },
      });
      // Set before `begin`, so that an `onEnd` during the first drawing already finds this list.
      people = list;
      list.begin(first);
    } catch (error) {
      // The newer search has taken over the section by now, so an error of the old one must not
      // overwrite its text.
      if (signal.aborted) return;
      leaveIfSignedOut(error);
      say(messageOf(error, "Не удалось выполнить поиск"));
    }
  }

  function searchSoon(): void {
    const typed = search.value.trim();
    // A space typed at the end changes nothing after trimming, so the results stay and no new
    // search starts.
    if (typed === query) return;
    query = typed;
    stop();
    // Must come after `stop`, which would clear it.
    timer = setTimeout(showMembers, pauseMs);
  }

  life.own(() => void stop());
  life.listen(search, "input", searchSoon);
  if (search.form) life.listen(search.form, "submit", showMembers);
  life.listen(found, "click", async ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const member = button?.closest<HTMLElement>("[data-member]")?.dataset.member;
    if (!button || !member) return;
    // Taken at the click, because `newest` may belong to another search by the time the chat or
    // profile is ready.
    const { signal } = newest;
    if (button.dataset.do === "profile") return openProfile(member, () => !signal.aborted && section.isConnected);
    // Keeps a second click from opening the chat twice; the button is released after success and
    // failure alike.
    button.disabled = true;
    try {
      await write(member);
    } catch (error) {
      if (!signal.aborted) status.textContent = messageOf(error, "Не удалось открыть чат");
    } finally {
      button.disabled = false;
    }
  });
  // on a slow line, the user may have typed before this code was ready
  searchSoon();
}
