/*
 * Shows one rental object's nights, its bookings and a form that either closes dates or asks for a
 * stay, depending on whether the reader owns the object. The object and its availability load
 * together before anything is drawn. From then on each reading of the server goes through
 * `showAvailability`, which updates the month, the cost and the list of stays from one shared
 * `availability`. The form opens for sending only after its kept draft has been restored, and a
 * sent request is followed by a fresh reading.
 */
import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { createFormRun } from "../forms/form-run";
import { keepRequest } from "../forms/kept-fields";
import { openLoadedPanel } from "../forms/loaded-panel";
import { mountNearCards } from "../forms/near-cards";
import { unheard } from "../kit/faults";
import { counted, dayName } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { money } from "../kit/money";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf, textOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { say } from "../kit/say";
import {
  nightsOf,
  type RentalAvailability,
  type RentalBooking,
  readAvailability,
  rentalStates,
  stayPrice,
} from "./rental-booking";
import { monthAfter, monthCells, monthName, thisMonth } from "./rental-month";

/** The calendar of a rental object: its owner closes nights and answers requests, others ask for a stay. */

export interface RentalObject {
  id: string;
  title: string;
  owner: string;
}

/**
 * The keys are also the names of the form's inputs: `field` looks them up by these names, so both
 * have to change together.
 */
interface StayForm {
  requestId: string;
  start: string;
  end: string;
}

/**
 * Checks what was kept on the device. A record without a request id gets a new one; anything that
 * isn't a record is refused.
 */
function readForm(value: unknown): StayForm {
  if (!isRecord(value)) throw new Error("Сохранённые даты требуют проверки");
  return { requestId: textOf(value.requestId) || uuid(), start: textOf(value.start), end: textOf(value.end) };
}

const perNight = ({ nightly, price }: RentalAvailability): string =>
  nightly ? `${money(price)} за ночь` : "Стоимость согласовывается отдельно; цена объявления не умножается на ночи.";

function costOf({ price }: RentalAvailability, stay: StayForm): string {
  const nights = nightsOf(stay);
  // `nightsOf` gives NaN while a day is missing, and NaN > 0 is false, so an unfinished period
  // gets the prompt just like a departure on or before the arrival. From the 10th to the 13th at
  // 2000 a night makes 3 nights and 6000 rubles.
  return nights > 0
    ? `${counted(nights, ["ночь", "ночи", "ночей"])} · ${money(stayPrice(price, nights))}`
    : "Выберите период";
}

/**
 * Only the owner sees the guest's name, and only he can confirm, while the request is pending.
 * Either side can cancel until the booking is cancelled. The buttons read alike on each card, so
 * `aria-describedby` ties them to its days.
 */
const bookingEntry = (
  { id, listing, start, end, status, guest_name, total }: RentalBooking,
  isOwner: boolean,
): Markup => html`<article class="stay" data-stay="${id}"><b id="period-${id}">${dayName(start)} → ${dayName(end)}</b>
  <small class="state" data-state="${status}">${rentalStates[status]}${isOwner && ` · ${guest_name}`}</small>
  ${total !== null && status !== "blocked" && html`<p>${money(total)} · без оплаты через Quilba</p>`}
  ${
    status !== "cancelled" &&
    html`<div class="card-actions">${
      isOwner &&
      status === "pending" &&
      html`<button class="secondary" type="button" data-rental-action="confirm" data-booking="${id}" data-object="${listing}" aria-describedby="period-${id}">Подтвердить</button>`
    }<button class="secondary" type="button" data-rental-action="cancel" data-booking="${id}" data-object="${listing}" aria-describedby="period-${id}">Отменить / открыть даты</button></div>`
  }</article>`;

/**
 * The hint about an empty list has to stay right behind `.stays`, because `showAvailability` hides
 * it as the next sibling. The submit button starts disabled until the form can handle a
 * submission.
 */
const calendar = (title: string, isOwner: boolean): Markup => html`<p class="description" dir="auto">${title}</p>
  <div class="month-head"><button class="icon-only" type="button" data-icon="back" data-months="-1" aria-label="Предыдущий месяц">‹</button><b aria-live="polite"></b><button class="icon-only" type="button" data-icon="next" data-months="1" aria-label="Следующий месяц">›</button></div>
  <div class="month"></div>
  <p class="hint">× — ночь занята. Дата выезда не занимает следующую ночь. Даты относятся к объекту; время заезда согласуйте в переписке.</p>
  <form id="rentalForm" data-draft><input type="hidden" name="requestId" value="${uuid()}">
    <div class="halves"><label>Заезд / начало<input name="start" type="date" required autocomplete="off"></label><label>Выезд / конец<input name="end" type="date" required autocomplete="off"></label></div>
    <p role="status"></p>
    <p class="hint">${
      isOwner
        ? "Закрыть даты для ремонта, личного проживания или внешнего бронирования."
        : "Заявка не гарантирует бронь до подтверждения владельцем. Оплата и возвраты ещё не подключены."
    }</p><p class="form-error" role="alert"></p>
    <button type="submit" disabled>${isOwner ? "Закрыть даты" : "Отправить заявку на бронь"}</button></form>
  <h3 class="stays-title">${isOwner ? "Заявки и блокировки" : "Мои заявки"}</h3>
  <div class="stays"></div><p class="hint">Заявок пока нет</p>`;

export interface RentalCalendarOptions {
  /**
   * The account that is reading, not necessarily the owner of the object. The two are compared to
   * choose the owner's view.
   */
  owner: string;
  id: string;
  findObject: () => Promise<RentalObject>;
  /**
   * YYYY-MM, the same form as the first seven characters of a day.
   */
  month?: string;
  /** Called after a booking, for other screens that show it. */
  onBooked: () => void;
}

/** Opens the calendar. Null when the reader has closed it before it was drawn, or has opened something else. */
export async function rentalCalendar(
  app: App,
  { owner, id, findObject, month = thisMonth(), onBooked }: RentalCalendarOptions,
) {
  const path = `rental-bookings?${new URLSearchParams({ listing: id })}`;
  const loadAvailability = async () => readAvailability(await app.api(path, undefined, owner));
  const opened = await openLoadedPanel(app, { title: "Календарь аренды", owner }, () =>
    Promise.all([findObject(), loadAvailability()]),
  );
  if (!opened) return null;
  const { panel } = opened;
  const [object, first] = opened.data;
  const isOwner = object.owner === owner;
  fill(panel.root, calendar(object.title, isOwner));
  const part = partsOf(panel.root);
  const [form, total, stays] = [part<HTMLFormElement>("form"), part("form > [role=status]"), part(".stays")];
  const field = (name: keyof StayForm) => form.elements.namedItem(name) as HTMLInputElement;
  const valuesOf = (): StayForm => ({
    requestId: field("requestId").value,
    start: field("start").value,
    end: field("end").value,
  });
  // The latest reading. The month, the cost and the price that is sent along with a request are
  // all taken from it.
  let availability = first;
  // Until a day is chosen, the price of one night stands where the cost of the stay will be.
  let hasChosen = false;

  const list = mountNearCards<RentalBooking>({
    root: stays,
    scroller: panel.dialog,
    life: panel.life,
    attribute: "data-stay",
    blockName: "stay-block",
    key: (booking) => booking.id,
    card: (booking) => bookingEntry(booking, isOwner),
  });

  /** The same words again would be read aloud again. */
  function write(line: HTMLElement, text: string): void {
    if (line.textContent !== text) line.textContent = text;
  }

  function drawMonth(): void {
    write(part(".month-head > b"), monthName(month));
    fill(part(".month"), monthCells(month, availability.busy));
  }

  // A total appears only for objects priced by the night; for the others the line keeps saying
  // that the price is a matter of agreement.
  function tellCost(): void {
    total.className = availability.nightly ? "total" : "hint";
    write(total, availability.nightly && hasChosen ? costOf(availability, valuesOf()) : perNight(availability));
  }

  // The assignment comes first, since `drawMonth` and `tellCost` read `availability` and not the
  // argument.
  function showAvailability(fresh: RentalAvailability): void {
    availability = fresh;
    drawMonth();
    tellCost();
    list.set(fresh.bookings);
    (stays.nextElementSibling as HTMLElement).hidden = fresh.bookings.length > 0;
  }
  showAvailability(first);

  const refresh = createRounds(async () => {
    const fresh = await loadAvailability();
    // The panel may have closed, or the account changed, while the answer was on its way.
    if (panel.isCurrent()) showAvailability(fresh);
  });

  panel.life.listen(part(".month-head"), "click", ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>("[data-months]") : null;
    if (!button) return;
    month = monthAfter(month, Number(button.dataset.months));
    // the nights of all months are there already; only new bookings have to be read
    drawMonth();
    refresh().catch((error: unknown) => panel.isCurrent() && app.notice(messageOf(error)));
  });

  // Values set by code fire no "input" event, so the cost has to be told here too.
  function chooseDays(values: StayForm, isChosen: boolean): void {
    for (const [name, value] of Object.entries(values)) field(name as keyof StayForm).value = value;
    hasChosen = isChosen;
    tellCost();
  }
  form.addEventListener("input", () => {
    hasChosen = true;
    tellCost();
  });

  const draft = keepRequest<StayForm>(form, {
    owner,
    target: `rental:${id}`,
    answers: true,
    maxLength: 500,
    read: readForm,
    valuesOf,
    fillForm: (_, values) => chooseDays(values, true),
    // the days are also kept when the calendar closes right after the last one was chosen
    isCurrent: () => app.getOwner() === owner,
  });
  // The listener for submission is attached only after this, so that a restored draft can't
  // replace days while they are being sent.
  await draft.opened;

  if (panel.isCurrent()) {
    const { needProfile } = createProfileNeed(app);
    createFormRun(app.notice)("#rentalForm", async () => {
      // the chosen days wait on the device
      if (!needProfile(() => app.press({ rental: id }))) return;
      // Taken before the request: a step to another month may replace `availability` meanwhile,
      // and the server should get the price that stood there when the reader pressed.
      const { price } = availability;
      const days = [field("start"), field("end")];
      // Kept for later as well, because the fields are emptied before the new stay is looked up by
      // its days.
      const { start, end } = valuesOf();
      // the days that are being sent can't be changed
      for (const day of days) day.readOnly = true;
      try {
        await draft.submit((values) => app.api("rental-bookings", { ...values, listing: id, price }, owner));
      } catch (error) {
        // others may have taken these nights, or they cost something else by now
        month = start.slice(0, 7);
        // Not awaited, so the error reaches the reader without waiting for the calendar. The
        // reading redraws the month of the arrival that was asked for, with the nights that are
        // taken now.
        void refresh().catch(unheard);
        throw error;
      } finally {
        // Runs after success and failure alike; otherwise a refused request would leave the days
        // locked.
        for (const day of days) day.readOnly = false;
      }
      // The next request needs an id of its own. With `hasChosen` false the line returns to the
      // price of a night.
      chooseDays({ requestId: uuid(), start: "", end: "" }, false);
      say(isOwner ? "Даты закрыты" : "Заявка отправлена");
      onBooked();
      // the request has arrived, even if the calendar can't be read now
      await refresh().catch(unheard);
      // Nothing is found when the reading failed and the old bookings are still there; then the
      // list just stays where it is.
      const stay = availability.bookings.find((one) => one.start === start && one.end === end);
      if (stay && panel.isCurrent()) list.reveal(stay);
    });
    // From here on a press reaches the handler above.
    part<HTMLButtonElement>("[type=submit]").disabled = false;
  }
  return { isCurrent: panel.isCurrent, refresh };
}

export type RentalCalendar = NonNullable<Awaited<ReturnType<typeof rentalCalendar>>>;
