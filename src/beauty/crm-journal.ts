/*
 * Draws the visits of a month with their totals, and the shifts and resources of the salon.
 * `journal` sorts the visits by start, and `visitsTable` depends on that order to find where each
 * day begins. A row is either a record of the salon's own or an online booking, whose `record` is
 * null; the two get their names and buttons from different places. The only state is in
 * `journal.bind`, which remembers for each form the end it last worked out, so that it can tell
 * its own value from a typed one.
 */
import { shortDate } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { localDateInput } from "../kit/local-time";
import { textOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { resourceKinds, visitStatuses } from "./crm-choices";
import {
  about,
  actions,
  choice,
  deeds,
  fact,
  figures,
  input,
  kopecks,
  longTable,
  mainForms,
  moment,
  moreForms,
  noRecords,
  row,
  state,
  sum,
  table,
  what,
} from "./crm-parts";
import type { CrmRecord } from "./crm-records";
import type { CrmPart } from "./crm-sections";
import {
  type CrmView,
  isInMonth,
  type JournalRow,
  monthVisits,
  priceOf,
  recordOptions,
  staffOptions,
  sumOf,
} from "./crm-view";

/** The visits of a month, and who works when. */

/** A visit can be completed once it has begun. */
const onlineActions = (id: string, start: number): Markup =>
  html`${start <= serverNow() && html`<button class="text-button" type="button" data-icon="check" data-online="${id}" ${about(id)} data-action="complete" title="Завершить">Завершить</button>`}<button class="text-button danger" type="button" data-icon="close" data-online="${id}" ${about(id)} data-action="cancel" title="Отменить">Отменить</button>`;

/**
 * Records of the salon use the common actions. An online visit can be completed or cancelled only
 * while it is confirmed; after that the cell stays empty.
 */
function buttonsOf({ id, payload, record }: JournalRow): Markup | string {
  if (record) return actions(record);
  return payload.status === "confirmed" ? onlineActions(id, Number(payload.start)) : "";
}

/**
 * `day` is set only for the first visit of a day and is null for the rest, so the "day" class and
 * the mark of the current date fall on one row per day.
 */
function visitRow(view: CrmView, { payload, record, id }: JournalRow, day: string | null): Markup {
  const status = visitStatuses.find(([known]) => known === payload.status)?.[1] ?? textOf(payload.status);
  // The null check matters for online visits: their `record` is null, and would equal an `editing`
  // that is null because nothing is being edited.
  const isSelected = record !== null && record === view.editing;
  const isToday = day === shortDate(Date.now());
  // A record stores ids, which the view turns into names. An online visit brings the names
  // themselves.
  const [client, service, staff] = record
    ? [view.name(payload.client), view.name(payload.service), view.name(payload.staff)]
    : [textOf(payload.clientName), textOf(payload.title), textOf(payload.staffName)];
  return html`<tr data-row="${id}" class="${day && "day"}${isSelected && " selected"}"${isToday && html` aria-current="date"`}>${fact(moment(payload.start), "", id)}${what(client, id)}${fact(
    html`${service}<small>${staff}</small>`,
  )}${sum(kopecks(Number(payload.price)))}${fact(
    html`${state(payload.status, status)}${!record && html`<span class="badge">Онлайн</span>`}`,
  )}${deeds(buttonsOf({ id, payload, record }))}</tr>`;
}

/** Visits and shifts belong to one branch: a new one needs a chosen branch, an existing one has its own. */
const hasBranch = ({ place, editing }: CrmView, kind: string) => place.branch !== "" || editing?.kind === kind;

function visitsTable(view: CrmView, visits: readonly JournalRow[]): Markup {
  /** The first visits of each day. */
  const days = new Map<JournalRow, string>();
  // Each day is compared only with the one before it, so the visits must come sorted by start. For
  // visits on the 3rd, 3rd and 5th, the first and the third enter the map. The empty string
  // differs from a real date, which makes the first visit open a day.
  let last = "";
  for (const visit of visits) {
    const day = shortDate(Number(visit.payload.start));
    if (day !== last) days.set(visit, day);
    last = day;
  }
  // The first visit of today, passed to the table as its `start`; undefined when the month shown
  // has no visit today.
  const today = [...days].find(([, day]) => day === shortDate(Date.now()))?.[0];
  const heads = ["Дата", "Клиент", "Услуга / сотрудник", ">Цена", "Статус", ""];
  const nothing = hasBranch(view, "appointment") ? undefined : noRecords;
  return longTable("visits", heads, visits, (visit) => visitRow(view, visit, days.get(visit) ?? null), {
    start: today,
    nothing,
  });
}

/**
 * The branch of the visit being edited comes before the chosen one, as a price may depend on the
 * branch. Kopecks become rubles for the field: 150000 gives 1500.
 */
const priceInRubles = (view: CrmView, service: CrmRecord): number =>
  priceOf(view, service, view.editing?.branch || view.place.branch).kopecks / 100;

function appointmentFields(view: CrmView): Markup {
  const services = recordOptions(view, "catalog", "service");
  // the first service is chosen from the start: no event brings its price
  const first = view.find(services[0]?.[0]);
  // Without any service `first` is missing, and the price field is left without a value instead of
  // showing 0.
  return html`
  ${choice("client", "Клиент", recordOptions(view, "client"))}
  ${choice("service", "Услуга", services)}
  ${choice("staff", "Сотрудник", staffOptions(view))}
  <p class="hint">Кабинет определяется выбранной услугой и филиалом. Настройка — в карточке услуги.</p>
  ${input("start", "Начало", "datetime-local", "required")}
  ${input("end", "Окончание", "datetime-local", "required")}
  ${input("price", "Цена визита, ₽", "number", html`required min="0" step="0.01"${first && html` value="${priceInRubles(view, first)}"`}`, true)}
  ${choice("status", "Статус", visitStatuses, true)}`;
}

const busyCard = (view: CrmView): Markup => html`<section class="card"><h2>Занятость в другом месте</h2>
  <p>Показано только занятое время общих сотрудников. Клиенты и услуги другого места работы скрыты. Доступность времени проверяется при сохранении записи.</p>
  ${table(
    ["Сотрудник", "Начало", "Окончание"],
    view.state.busyElsewhere.map(
      ({ staff, start, end }) => html`<tr>${what(view.name(staff))}${fact(moment(start))}${fact(moment(end))}</tr>`,
    ),
    noRecords,
  )}</section>`;

export const journal: CrmPart = {
  draw(view) {
    // Rows of the table and the marks of the days both rely on this order.
    const visits = monthVisits(view).sort((a, b) => Number(a.payload.start) - Number(b.payload.start));
    const done = visits.filter(({ payload }) => payload.status === "done");
    // The first figure counts visits of every status, cancelled ones included. The money is summed
    // over the completed visits alone.
    return html`
      ${figures([
        [visits.length, "Записи за месяц"],
        [done.length, "Выполнено"],
        [kopecks(sumOf(done)), "Стоимость выполненных услуг"],
      ])}
      ${visitsTable(view, visits)}
      ${
        hasBranch(view, "appointment")
          ? mainForms(view, { kind: "appointment", fields: appointmentFields(view) })
          : html`<p class="banner">Для добавления записи выберите конкретный объект слева. Сначала добавьте клиента и услугу в разделах «Клиенты» и «Настройки».</p>`
      }
      ${busyCard(view)}`;
  },

  /**
   * Fills in the price of the chosen service, and the end of the visit from its start. A visit that is moved stays as long
   * as it was.
   */
  bind(page) {
    /**
     * The ends that were filled in here, and the length of the visit. An end that somebody has typed stays when the start
     * changes.
     */
    const reckoned = new WeakMap<HTMLFormElement, { end: string; ms: number }>();
    page.life.listen(page.content, "change", ({ target }) => {
      if (!(target instanceof HTMLSelectElement || target instanceof HTMLInputElement)) return;
      const { form, name } = target;
      // One listener serves the whole content, so changes from other forms and fields have to be
      // turned away here. Only the service and the start affect the price or the end.
      if (form?.dataset.kind !== "appointment" || (name !== "service" && name !== "start")) return;
      const view = page.getView();
      const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
      const service = view.find(field("service").value);
      if (!service) return;
      // A new service replaces the price even if somebody has typed one; a new start leaves the
      // price alone.
      if (name === "service") field("price").value = String(priceInRubles(view, service));
      const [start, end] = [field("start"), field("end")];
      // The default values are those the form was drawn with, so this is the visit as stored. In a
      // form for a new visit both are empty and `ms` is NaN, but then the end is empty too and the
      // duration of the service is used below.
      const stored = { end: end.defaultValue, ms: Date.parse(end.defaultValue) - Date.parse(start.defaultValue) };
      // An end equal to the drawn one has not been touched, so the stored length applies.
      // Otherwise the end may be one that was worked out earlier for this form.
      const last = end.value === stored.end ? stored : reckoned.get(form);
      // Stops when there is no start to count from, or when the start has changed but the end is
      // neither the stored nor the reckoned one, which means that it was typed. A change of
      // service passes this check and sets the end anew.
      if (!start.value || (name === "start" && end.value && end.value !== last?.end)) return;
      // A stored visit from 10:00 to 11:30 moved to 14:00 keeps its 90 minutes and ends at 15:30.
      // With a new service, or with no end yet, the service's duration in minutes counts: 60
      // becomes 3,600,000 ms.
      const ms = name === "start" && end.value && last ? last.ms : Number(service.payload.duration) * 60_000;
      end.value = localDateInput(new Date(start.value).getTime() + ms);
      // Remembered so that the next change of start recognises this end as its own and moves it
      // again. The weak map lets go of a form once the page has dropped it.
      reckoned.set(form, { end: end.value, ms });
    });
  },
};

export const schedule: CrmPart = {
  draw(view) {
    // A shift belongs to the month in which it starts, so one that runs past midnight on the last
    // day is listed once.
    const shifts = view.ofKind("schedule").filter(({ payload }) => isInMonth(payload.start, view.place.month));
    const shiftRow = (shift: CrmRecord) =>
      row(view, shift, [
        what(view.name(shift.payload.staff), shift.id),
        fact(moment(shift.payload.start), "", shift.id),
        fact(moment(shift.payload.end)),
        deeds(actions(shift)),
      ]);
    const resourceRows = view
      .ofKind("resource")
      .map((resource) =>
        row(view, resource, [
          what(textOf(resource.payload.title), resource.id),
          fact(resourceKinds.find(([id]) => id === resource.payload.type)?.[1] ?? ""),
          deeds(actions(resource)),
        ]),
      );
    // Decides both the note for an empty table and whether the form or the request to choose a
    // branch is shown. Resources below do not depend on it.
    const canAdd = hasBranch(view, "schedule");
    return html`
      ${longTable("shifts", ["Сотрудник", "Начало", "Окончание", ""], shifts, shiftRow, { nothing: canAdd ? undefined : noRecords })}
      ${
        canAdd
          ? mainForms(view, {
              kind: "schedule",
              adds: "смену",
              fields: html`${choice("staff", "Сотрудник", staffOptions(view))}
                ${input("start", "Начало смены", "datetime-local", "required")}
                ${input("end", "Конец смены", "datetime-local", "required")}`,
            })
          : html`<p class="banner">Выберите объект для графика.</p>`
      }
      <section class="card"><h2>Ресурсы</h2>${table(["Ресурсы", "Вид", ""], resourceRows)}</section>
      ${moreForms(view, {
        kind: "resource",
        adds: "ресурс",
        fields: html`${input("title", "Название", "text", html`required maxlength="120"`)}
          ${choice("type", "Вид", resourceKinds)}`,
      })}
      ${busyCard(view)}`;
  },
};
