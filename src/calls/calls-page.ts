/*
 * Draws the call page: recent calls, people to call, and a search dialog over the same people.
 * Answers from several sources are merged into `known`, and `drawHistory` and `drawPeople` turn
 * that into rows. `known`, `people` and `named` live outside `open`, so the next visit starts from
 * them. `redraw` connects the shared people list to whichever page was opened last. Work that
 * waits for an answer checks `isCurrent` before drawing, because the page may be closed or the
 * account changed by then.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import type { DeviceContactAlias } from "../contacts/device-contact-names";
import { readPhoneNames } from "../contacts/phone-names";
import { createPeopleList } from "../forms/people-list";
import { createStandingScreens, type StandingPage } from "../forms/standing-screens";
import { announce } from "../kit/announce";
import { openDialog } from "../kit/dialogs";
import { reportFault, unheard } from "../kit/faults";
import { initials, shortDateTime } from "../kit/formats";
import { elementOf, fill, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { sameData } from "../kit/same-data";
import { loading } from "../kit/screen-parts";
import { createTickets } from "../kit/ticket";
import type { CallStatus } from "../model/call-records";
import { type CallContactList, mountCallContactList } from "./call-contact-list";
import { type CallContact, callContacts } from "./call-contacts";
import { callIcon } from "./call-icons";
import { type CallHistoryItem, type CallPageData, loadCallPageData, readCallSource } from "./call-page-data";
import { keepSimPhones } from "./sim-phone";

/** The page with the last calls and the people to call. */

const statuses: Record<string, string> = {
  ringing: "Вызов",
  active: "Разговор",
  missed: "Пропущен",
  rejected: "Отклонён",
  ended: "Завершён",
} satisfies Record<CallStatus, string>;

const avatar = (peer: string, name: string): Markup =>
  html`<span class="avatar" data-peer-avatar="${peer}" aria-hidden="true">${initials(name)}</span>`;

/**
 * Any mode other than "video" is shown as audio, and a status without a translation is shown as it
 * came. Seconds are padded to two digits, so 7 becomes "07". The button carries the status and
 * time as data attributes beside the peer to call back.
 */
function historyRow({ peer, name, mode, status, created }: CallHistoryItem): Markup {
  const kind = mode === "video" ? "video" : "audio";
  const seconds = String(new Date(created).getSeconds()).padStart(2, "0");
  const time = `${shortDateTime(created)}:${seconds}`;
  const line = [kind === "video" ? "Видео" : "Аудио", time, statuses[status] ?? status].join(" · ");
  const attribute = kind === "video" ? html`data-video-call="${peer}"` : html`data-audio-call="${peer}"`;
  return html`<div class="call-person">${avatar(peer, name)}<b dir="auto">${name}</b><small>${line}</small><button type="button" data-call-status="${status}" data-call-created="${created}" ${attribute} data-call-name="${name}" aria-label="Позвонить ${name}">${callIcon(kind)}</button></div>`;
}

function contactRow(contact: CallContact): Markup {
  const { id, name, allow_calls, frequency } = contact;
  // The first match wins: a saved contact is called that even if the two talk often, and a
  // frequency of 0 without a saved contact gives the last label.
  const kind = contact.contact ? "Мой контакт" : frequency > 0 ? "Часто общаетесь" : "Участник QUILBA";
  const off = !allow_calls && html` disabled`;
  return html`<div class="call-person" role="listitem" data-call-contact-id="${id}">${avatar(id, name)}<b dir="auto" title="${name}">${name}</b><small>${kind}${allow_calls ? "" : " · Входящие отключены"}</small><button type="button" data-audio-call="${id}" data-call-name="${name}" aria-label="Аудио-звонок ${name}"${off}>${callIcon("audio")}Аудио</button><button type="button" data-video-call="${id}" data-call-name="${name}" aria-label="Видео-звонок ${name}"${off}>${callIcon("video")}Видео</button></div>`;
}

const callsOff = html`<div class="card" data-calls-off><p>У вас выключены входящие звонки.</p><button class="secondary" type="button" data-edit-profile="allow_calls">Включить в профиле</button></div>`;

/**
 * A constant template: each `open` builds its own element from it, so changes made to one page
 * don't carry over to the next.
 */
const page = html`<div class="calls-page">
  <header class="page-head"><h1>Звонки</h1><div class="inbox-tools"><a href="/contacts.html" aria-label="Поиск контактов">⌕</a><button type="button" data-new-call aria-label="Новый звонок"></button></div></header>
  ${callsOff}
  <h2>Контакты</h2>
  <h2>Недавние</h2>
  <div data-call-history>${loading("Загружаем историю…")}</div>
  <div data-call-people></div>
</div>`;

interface Picker {
  list: CallContactList;
  field: HTMLInputElement;
  close(): void;
}

/** Opens the dialog in which the user searches for somebody to call. */
function openPicker({ onClose, onEnd }: { onClose: () => void; onEnd: () => void }): Picker {
  const dialog = openDialog(html`<dialog class="sheet call-picker" aria-label="Кому позвонить">
    <h2>Кому позвонить</h2>
    <a class="invite-row" href="/contacts.html"><span class="glyph">＋ </span>Добавить контакт</a>
    <input type="search" maxlength="200" placeholder="Имя или номер контакта" aria-label="Поиск собеседника" autocomplete="off">
    <div></div>
    <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  // Tied to the dialog, not to the page, so the list's work ends when the picker closes, however
  // it was closed.
  const opened = createLifetime();
  // Every way of closing ends in this event, so the clean-up stands here once and `close` doesn't
  // repeat it.
  dialog.addEventListener("close", () => {
    opened.end();
    onClose();
  });
  dialog.addEventListener("click", ({ target }) => {
    // the button itself starts the call, like any other call button of the app
    if (target instanceof Element && target.closest("[data-audio-call], [data-video-call]")) dialog.close();
  });
  const root = dialog.querySelector("div") as HTMLElement;
  return {
    list: mountCallContactList({ root, scroller: dialog, row: contactRow, onEnd, isHeard: true, life: opened }),
    field: dialog.querySelector("input") as HTMLInputElement,
    close: () => dialog.close(),
  };
}

const searchPauseMs = 300;
/** On a slow line people are shown as they come. */
const patienceMs = 2000;
const incomplete = "Не удалось загрузить контакты полностью. Проверьте интернет и откройте раздел снова.";

export function openSection(app: App) {
  const { api, state, main, getOwner } = app;
  // Shared by all visits, so a newer reading of the names also outdates one begun on an earlier
  // page.
  const nameReads = createTickets();
  /** Kept while the page is closed, so that the next visit shows them at once. */
  let people: CallContact[] = [];
  let known: CallPageData | null = null;
  /** People whom the phone's own address book knows. The page forgets them when the app goes to the background. */
  let named: readonly DeviceContactAlias[] = [];
  let picker: Picker | null = null;
  // Does nothing until a page is opened; each `open` then puts its own function here. `members`
  // outlives the pages and reaches the newest one through this variable.
  let redraw = () => {};
  // Reads further people as the lists are scrolled or searched. Its result replaces `people` in
  // `known` before the redraw, because `drawPeople` takes everything from there.
  const members = createPeopleList({
    read: (path) => api(path, undefined, needOwner(app)),
    show(list) {
      if (known) known = { ...known, people: [...list] };
      redraw();
    },
  });

  /** `place` is the scroll position to return to. */
  function open(place = 0): StandingPage {
    // The owner is fixed for the life of the page. If another account signs in, `isCurrent` turns
    // false and late answers for the old one are dropped.
    const owner = needOwner(app);
    const life = createLifetime();
    const root = elementOf(page);
    main.replaceChildren(root);
    const part = (name: string) => root.querySelector(`[data-${name}]`) as HTMLElement;
    const history = part("call-history");
    const list = mountCallContactList({
      root: part("call-people"),
      scroller: main,
      row: contactRow,
      onEnd: members.readOn,
      life,
    });
    const isCurrent = () => !life.ended && root.isConnected && getOwner() === owner;
    let isRefreshing = false;
    let isLate = false;
    // Until this fires, an empty page waits for all sources. Afterwards the next drawing accepts a
    // partial list, and `redraw` shows at once what has already come.
    const patience = setTimeout(() => {
      isLate = true;
      redraw();
    }, patienceMs);
    life.own(() => clearTimeout(patience));
    // People from the last visit appear immediately, marked as still loading.
    list.set(people, { loading: true });
    life.own(() => picker?.close());

    /** Updates the user's own choice, which may change in the profile while the page is open. */
    function showOwnChoice(): void {
      part("calls-off").hidden = Boolean(state.me?.profile?.allow_calls);
    }

    function drawHistory({ history: items, errors }: CallPageData): void {
      // A name from the phone's address book takes precedence over the one in the history. It is
      // looked up by peer at drawing time and not stored in the items, so it disappears once
      // `named` is emptied.
      const names = new Map(named.map(({ id, name }) => [id, name]));
      const rows = items
        .toSorted((one, other) => other.created - one.created)
        .map((item) => historyRow({ ...item, name: names.get(item.peer) ?? item.name }));
      if (errors.history) history.textContent = "История звонков временно недоступна";
      else if (rows.length === 0) history.textContent = "Звонков пока нет.";
      else fill(history, html`${rows}`);
      // tells the app that missed calls have been seen
      announce(window, "quilba-call-history");
    }

    function drawPeople(data: CallPageData): void {
      const { settled, errors } = data;
      const isLoading = !(settled.people && settled.book && settled.matches);
      // With 12 people on screen and a source still missing, 9 found people are not drawn but 12
      // are. Once all three sources are settled, the 9 are accepted too, so people who are really
      // gone do disappear.
      const found = callContacts({ ...data, me: owner, deviceContacts: named });
      // nobody is removed from the list until every source has been read again, and the first list waits for all of them:
      // each would push the others' people about
      if (isLoading && (found.length < people.length || (people.length === 0 && !isLate))) return;
      people = found;
      keepSimPhones(owner, people);
      const emptyText = errors.people || errors.book || errors.matches ? incomplete : undefined;
      const about = { loading: isLoading, emptyText, isPart: !members.isWhole() };
      list.set(people, about);
      // The open dialog shows the same people, but filtered by what is in its field now; without
      // `search` a refresh would drop the filter while the user types.
      picker?.list.set(people, { ...about, search: picker.field.value });
    }

    redraw = () => {
      if (known && isCurrent()) drawPeople(known);
    };

    // The timer belongs to this one dialog and is cleared when it closes, so no search starts for
    // a dialog that is gone.
    part("new-call").onclick = () => {
      let pause: ReturnType<typeof setTimeout> | undefined;
      picker = openPicker({
        onEnd: members.readOn,
        onClose() {
          clearTimeout(pause);
          picker = null;
        },
      });
      const { list: found, field } = picker;
      found.set(people, { isPart: !members.isWhole() });
      field.oninput = () => {
        const search = field.value.trim();
        // People already known are filtered at once. The request for others waits until typing has
        // paused, and a field with only spaces cancels the waiting one without starting another.
        found.set(people, { search: field.value, isPart: !members.isWhole() });
        clearTimeout(pause);
        if (search) pause = setTimeout(() => void members.find(search).catch(unheard), searchPauseMs);
      };
    };

    // Reads the names when the page is visible and takes an empty list when it is hidden, which is
    // how they are forgotten. The event for hiding takes a newer ticket, so a reading still under
    // way cannot bring the names back.
    async function refreshNames(): Promise<void> {
      const run = nameReads.take();
      const isWanted = () => run.isCurrent() && isCurrent() && !document.hidden;
      const next = isWanted() ? await readPhoneNames(owner, isWanted) : [];
      // `document.hidden` is deliberately not tested here: the empty list must be applied while
      // the page is hidden. Equal names stop here, which avoids a redraw at each focus.
      if (!run.isCurrent() || !isCurrent() || sameData(next, named)) return;
      named = next;
      if (!known) return;
      if (known.settled.history) drawHistory(known);
      drawPeople(known);
    }

    /** Reads the history again. If that fails, the old list stays. */
    async function refreshHistory(): Promise<void> {
      // One refresh runs at a time, and none before the first history has arrived: until then
      // `refresh` is responsible for it.
      if (isRefreshing || document.hidden || !known?.settled.history || !isCurrent()) return;
      isRefreshing = true;
      try {
        const items = await readCallSource(api, owner, "history", { serverFirst: true });
        // an unchanged history is the same object, so nothing has to be redrawn
        if (!isCurrent() || (items === known.history && !known.errors.history)) return;
        known = { ...known, history: items, errors: { ...known.errors, history: undefined } };
        drawHistory(known);
        drawPeople(known);
      } catch (error) {
        reportFault(error);
        // The rows stay untouched; the failure is told through the list's accessible name.
        if (isCurrent()) history.ariaLabel = "Не удалось обновить историю. Показаны ранее загруженные звонки.";
      } finally {
        isRefreshing = false;
      }
    }
    life.listen(window, ["focus", "online", "quilba-call-over", "quilba-missed-calls"], refreshHistory);
    life.listen(document, "visibilitychange", refreshHistory);
    life.listen(document, "visibilitychange", refreshNames);
    life.listen(window, "focus", refreshNames);
    void refreshNames();
    showOwnChoice();
    if (known?.settled.history) drawHistory(known);
    // Set after the kept lists are drawn, since an empty page has no height to scroll through.
    main.scrollTop = place;

    async function refresh(): Promise<void> {
      showOwnChoice();
      await loadCallPageData({
        api,
        owner,
        isCurrent,
        onData(data, source) {
          // each source replaces only its own list: the history may have been refreshed meanwhile
          const errors = { ...known?.errors, [source]: data.errors[source] };
          // Later spreads win: `data` fills in what is missing on a first visit, `known` keeps
          // what is already there, and then the one source is replaced. When "book" arrives, for
          // example, a history refreshed in the meantime survives.
          known = { ...data, ...known, [source]: data[source], settled: data.settled, errors };
          if (source === "history") drawHistory(known);
          // People go through `members`, whose `show` writes the list to `known` and redraws. The
          // other sources are drawn directly.
          if (source === "people") members.begin(data.people);
          else drawPeople(known);
        },
      });
    }
    return { life, isCurrent, refresh };
  }

  const pages = createStandingScreens(app, { open, placeOf: () => main.scrollTop });
  return { screens: { calls: pages.screen("calls") } };
}
