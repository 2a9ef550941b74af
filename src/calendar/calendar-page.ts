/*
 * Draws the personal calendar: a form for the reminder setting and a list of entries as cards. Two
 * server lists load the entries and the setting; each puts its answer into a shared variable and
 * calls `drawPage`, which mounts the screen once both are there. Changes announced on the window,
 * a return to the visible page and midnight all lead to a new refresh. Listeners, the midnight
 * timer and the cards hang on one lifetime, which also decides, along with the owner, whether
 * answers are still wanted.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createFormRun, type FormRecord } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { mountNearCards } from "../forms/near-cards";
import { createServerList } from "../forms/server-list";
import { announce } from "../kit/announce";
import { cutText } from "../kit/cut-text";
import { isEditedField } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import { date, dateWithYear, dayName } from "../kit/formats";
import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { localDay } from "../kit/local-time";
import { partsOf } from "../kit/parts";
import { isRecord } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { keepSame } from "../kit/same-data";
import { head, showEmpty } from "../kit/screen-parts";
import { type CalendarEntry, readEntries } from "./calendar-entries";
import type { NewEvent } from "./calendar-event-form";

/** The bell leads to the settings: on a phone they stand below a list that may be long. */
const buttons = html`<button class="icon-only" type="button" data-icon="bell" data-to-reminders aria-label="Уведомления" title="Уведомления"></button><button id="newEvent" class="primary" type="button" data-icon="plus" data-new-event><span class="glyph">＋ </span>Событие</button>`;

const page = html`<div class="calendar">${head("Личный календарь", buttons)}
  <form id="calendarPrefs" class="card">
    <label><input type="checkbox" name="enabled" autocomplete="off"><span>Напоминать о сегодняшних заездах и выездах</span></label>
    <label>Как уведомлять<select name="channel" autocomplete="off"><option value="in_app">В открытом Quilba</option><option disabled>Push — не подключён</option><option disabled>Email — не подключён</option><option disabled>SMS и мессенджеры — не подключены</option></select></label>
    <p class="hint">Проверка при открытии и раз в минуту, пока приложение видно. Фоновой доставки пока нет.</p>
    <p class="form-error" role="alert"></p>
    <button class="secondary" type="submit">Сохранить уведомления</button></form>
  <p class="hint">Подтверждённая аренда добавляет заезд и выезд в календари обеих сторон. Отмена убирает их автоматически. Личные события и заметки видите только вы. Заметки с датой автоматически появляются здесь и не блокируют время. Мероприятия из чатов появляются у организатора и после ответа «Пойду»; рабочее время они не блокируют. Пересекающееся событие не сохранится. Салонная запись и кабинеты ещё не связаны с этим календарём.</p>
  <div class="agenda"></div>
  <div class="nothing" hidden>${showEmpty("Календарь пуст", "Добавьте личное дело или рабочую занятость.")}</div></div>`;

const icons: Record<CalendarEntry["kind"], string> = {
  own: "calendar",
  chat: "groups",
  note: "note",
  checkin: "home",
  checkout: "home",
};

/** Names the year unless it is this one. */
const whenOf = (ms: number): string =>
  new Date(ms).getFullYear() === new Date().getFullYear() ? date(ms) : dateWithYear(ms);

/**
 * `today` has to be written as YYYY-MM-DD, because it is compared as text with the day of a stay.
 * Events that take time show both ends, a note only its start.
 */
function timeOf(entry: CalendarEntry, today: string): Markup {
  switch (entry.kind) {
    case "own":
    case "chat":
      return html`<time>${whenOf(entry.start)}</time> — <time>${whenOf(entry.end)}</time>`;
    case "note":
      return html`<time>${whenOf(entry.start)}</time> · Заметка`;
    case "checkin":
    case "checkout":
      return html`<time>${dayName(entry.day)}</time> · ${entry.role}${entry.day === today && html` <span class="glyph">· </span><b>Сегодня</b>`}`;
  }
}

/**
 * False means a card without a button: an own entry has nowhere else to lead, and a note leads on
 * only where the notebook screen exists.
 */
function wayOn(entry: CalendarEntry, hasNotebook: boolean): Markup | false {
  switch (entry.kind) {
    case "own":
      return false;
    case "chat":
      return html`<button class="text-button" type="button" data-calendar-chat-event="${entry.event}" data-scope="${entry.scope}" data-target="${entry.target}">Открыть мероприятие</button>`;
    case "note":
      return (
        hasNotebook &&
        html`<button class="text-button" type="button" data-open-note="${entry.note}" data-notebook="${entry.notebook}">Открыть заметку</button>`
      );
    case "checkin":
    case "checkout":
      return html`<button class="text-button" type="button" data-route="bookings">Открыть бронирования</button>`;
  }
}

const entryCard = (entry: CalendarEntry, today: string, hasNotebook: boolean): Markup =>
  html`<article class="card event" data-entry="${entry.id}" data-icon="${icons[entry.kind]}"><h3 dir="auto">${cutText(entry.title, 120)}</h3><p>${timeOf(entry, today)}</p>${
    entry.city && html`<small>${entry.city}${entry.district && ` · ${entry.district}`}</small>`
  }${wayOn(entry, hasNotebook)}</article>`;

/**
 * The screen of the calendar. It appears once both answers have come, and follows later changes. `place`: how far it was
 * scrolled when somebody comes back to it.
 */
export function openCalendarPage(app: App, place = 0) {
  const owner = needOwner(app);
  const { api, main, notice } = app;
  const life = createLifetime();
  const root = elementOf(page);
  const part = partsOf(root);
  const box = part<HTMLInputElement>("[name=enabled]");
  // Undefined means not answered yet, which differs from an empty list: only the latter may show
  // the empty calendar.
  let entries: readonly CalendarEntry[] | undefined;
  let isReminded: boolean | undefined;

  const cards = mountNearCards<CalendarEntry>({
    root: part(".agenda"),
    scroller: main,
    life,
    attribute: "data-entry",
    blockName: "agenda-part",
    key: ({ id }) => id,
    // The day is asked for at each drawing, so a card drawn after midnight gets its mark for the
    // new day.
    card: (entry) => entryCard(entry, localDay(), app.hasScreen("notebook")),
  });

  function drawPage(): void {
    // Whichever answer comes second gets past this line; with the first alone `main` keeps what it
    // showed before.
    if (!entries || isReminded === undefined) return;
    const isFirst = !root.isConnected;
    if (isFirst) main.replaceChildren(root);
    part(".nothing").hidden = entries.length > 0;
    // a new list each time, because the same entries look different on another day
    cards.set([...entries]);
    if (!isFirst) return;
    // Comes after the cards are set, because a browser cuts scrollTop down to the height that is
    // there. Later draws don't reach this line, or each refresh would throw the reader back to
    // `place`.
    main.scrollTop = place;
    createFormRun(notice)("#calendarPrefs", savePreferences);
  }
  part("[data-to-reminders]").onclick = () => {
    part("#calendarPrefs").scrollIntoView({ block: "center" });
    box.focus({ preventScroll: true });
  };

  const common = { api, owner, isCurrent: () => !life.ended && app.getOwner() === owner };
  const list = createServerList<readonly CalendarEntry[]>({
    ...common,
    path: () => "events",
    read: (reply) => keepSame(entries ?? [], readEntries(reply)),
    show(next) {
      entries = next;
      drawPage();
    },
  });
  const reminders = createServerList<boolean>({
    ...common,
    path: () => "calendar-preferences",
    read: (reply) => isRecord(reply) && reply.enabled === true,
    show(next) {
      isReminded = next;
      // a choice that isn't saved yet stays
      const isChosen = isEditedField(box);
      // The default holds the server's value and `checked` the reader's. With the server at false
      // and an unsaved tick, the default becomes false and the tick remains.
      box.defaultChecked = next;
      if (!isChosen) box.checked = next;
      drawPage();
    },
  });

  async function savePreferences({ channel }: FormRecord): Promise<void> {
    // Read once, so that the value sent, the value shown and the value put back after a failure
    // agree, even if the box is pressed meanwhile.
    const enabled = box.checked;
    const save = () =>
      reminders.change(
        () => enabled,
        () => api("calendar-preferences", { enabled, channel }, owner),
      );
    const text = "Нет подтверждения, что настройки уведомлений сохранены.";
    try {
      await tellWhenLeft(save, { isCurrent: () => root.isConnected, notice, text });
    } catch (error) {
      // the box keeps the choice, so that a second press repeats it
      box.checked = enabled;
      throw error;
    }
    notice("Настройки уведомлений сохранены");
    // Heard by this page, which refreshes, and by the reminder in the header, which would
    // otherwise wait for its next minute.
    announce(window, "quilba-calendar-changed");
  }

  async function refresh(): Promise<void> {
    // Both requests start together; if either fails the whole refresh fails, though the other may
    // still draw its answer.
    await Promise.all([list.refresh(), reminders.refresh()]);
  }
  const refreshInTurn = createRounds(refresh);
  // after a failure the older entries stay readable
  const refreshQuietly = () => void refreshInTurn().catch(unheard);
  // a note that has waited for the network may have a date
  life.listen(window, ["quilba-calendar-changed", "quilba-notes-changed"], refreshQuietly);
  life.listen(document, "visibilitychange", () => document.hidden || refreshQuietly());

  /** Refreshes a calendar that is left open overnight, so that it shows the new day. */
  function awaitMidnight(): void {
    const turn = () => {
      refreshQuietly();
      awaitMidnight();
    };
    // Hour 24 of today is the next local midnight, and setHours returns it in milliseconds: at
    // 23:30 the wait is 1,800,000. Counting anew each time, rather than adding 24 hours, keeps it
    // right on days when the clocks change.
    const timer = setTimeout(turn, new Date().setHours(24, 0, 0, 0) - Date.now());
    // Without this the timer would go on after the screen has ended and set itself again each
    // night.
    life.own(() => clearTimeout(timer));
  }
  awaitMidnight();

  return {
    life,
    // Stricter than the check for answers: before the first draw, and once something else has
    // replaced the screen, `root` isn't in the document.
    isCurrent: () => common.isCurrent() && root.isConnected,
    refresh,

    /** Scrolls to an event that has just been added. */
    async showNew({ title, start }: NewEvent): Promise<void> {
      await refresh().catch(() => notice("Событие сохранено. Оно появится здесь, когда вернётся связь."));
      // The form hands over no id, so the event is known by its kind, start and title; of two that
      // agree in all three the first is taken. After a failed refresh it is the older list that is
      // searched.
      const added = entries?.find((entry) => entry.kind === "own" && entry.start === start && entry.title === title);
      if (added && common.isCurrent()) cards.reveal(added);
    },
  };
}
