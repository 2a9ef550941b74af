/*
 * Shows a person's visits as coming and past ones, and lets either side end them or write about
 * them. The account decides the role for each visit, so one person can be the master in one card
 * and the client in the next. Cards are drawn from `visits`, which changes only through the list:
 * by a refresh, or by `settle` once the server has accepted an action. Review forms live outside
 * the drawn markup, in `forms`, and are put back after each drawing, so a refresh doesn't cost the
 * text being typed.
 */
import { createChanges } from "../forms/changes";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { elementOf, html, type Markup } from "../kit/html";
import { money } from "../kit/money";
import { keepSame } from "../kit/same-data";
import { serverNow } from "../kit/server-time";
import { type BookedVisit, readVisits, type VisitStatus } from "./booking-records";
import { type BookingPage, type BookingScreen, createCardList } from "./booking-screen";
import { moment, state } from "./crm-parts";
import { readPhoto } from "./photo-in-form";

/** The visits of a person, as client and as master: to cancel, to complete and to review. */

const statuses: Record<VisitStatus, string> = {
  confirmed: "Подтверждена",
  cancelled: "Отменена",
  completed: "Завершена",
};

/**
 * `drawVisits` finds its places by position: the coming section first, then the past one, and in
 * each a heading, the hint for an empty list and the element for the cards. Changing this order
 * means changing that method too.
 */
const frame: Markup = html`
  <header class="intro"><h2>Мои записи</h2><p>Отзывы и фото в этом архиве доступны клиенту и мастеру. Одна запись — один редактируемый отзыв.</p></header>
  <section><h2>Предстоящие</h2><p class="hint">Предстоящих записей нет</p><div></div></section>
  <section><h2>Архив: состоявшиеся, отменённые и прошедшие</h2><p class="hint">Архив пуст</p><div></div></section>
  <div id="reviewEditor"></div>`;

const photo = (address: string, alt: string) =>
  address && html`<img class="photo" src="${address}" alt="${alt}" loading="lazy">`;

/** The button below a completed visit: the client writes a review, the master answers it. */
function reviewWord({ status, review, reply }: BookedVisit, isMaster: boolean): string {
  // A master has nothing to answer until there is a review, and a visit that isn't completed has
  // no button for either side. An empty word leaves the button out in `visitCard`.
  if (status !== "completed" || (isMaster && !review)) return "";
  if (isMaster) return reply ? "Изменить ответ" : "Ответить на отзыв";
  return review ? "Изменить отзыв" : "Оставить отзыв";
}

function visitCard(visit: BookedVisit, account: string, now = serverNow()): Markup {
  const { id, title, start, end, price, masterName, clientName, status, rating, review, reply } = visit;
  const isMaster = visit.master === account;
  const word = reviewWord(visit, isMaster);
  // A locked visit offers neither completing nor cancelling, though its conversation stays within
  // reach.
  const isOpen = status === "confirmed" && !visit.isLocked;
  // Many cards carry buttons with the same words, so each button points to the title and time of
  // its own visit.
  const about = html`aria-describedby="visit-${id} when-${id}"`;
  return html`<article class="card booking" data-visit="${id}"><h3 id="visit-${id}">${title}</h3><p id="when-${id}">${moment(start)} · ${money(price)}</p>
    <p>Мастер: ${masterName} · Клиент: ${clientName}<i> · </i>${state(status, statuses[status])}</p>
    ${review && html`<p>Оценка: ${rating}/5 · ${review}</p>${photo(visit.reviewPhoto, "Фото к отзыву")}`}
    ${reply && html`<p>Ответ мастера: ${reply}</p>${photo(visit.replyPhoto, "Фото мастера")}`}
    <div class="text-actions"><button class="text-button" type="button" data-talk="${id}" ${about}>Переписка по записи</button>
      ${isOpen && isMaster && end <= now && html`<button class="text-button" type="button" data-complete="${id}" ${about}>Визит завершён</button>`}
      ${word && html`<button class="text-button" type="button" data-review="${id}" ${about}>${word}</button>`}
      ${isOpen && html`<button class="text-button danger" type="button" data-revoke="${id}" ${about}>Отменить</button>`}</div></article>`;
}

/** What the form of a review can change, with the names of its call. Only a client rates; not everybody chooses a photo. */
interface Opinion {
  body: string;
  photo?: string;
  rating?: number;
  published?: boolean;
}

const opinionOf = (visit: BookedVisit, isMaster: boolean): Opinion =>
  isMaster
    ? { body: visit.reply, photo: visit.replyPhoto }
    : { body: visit.review, photo: visit.reviewPhoto, rating: visit.rating, published: visit.isPublished };

/** Puts what stands in the form of a review over the newest one. */
function createOpinionChanges(shown: Opinion) {
  // The opinion as it stood when the form was opened is the base for comparison. It tells what the
  // person has changed from what has changed elsewhere since.
  const changes = createChanges(shown);
  return (newest: Opinion, typed: Opinion): Opinion => {
    // A form without a chosen file has no photo in `typed`. The photo shown at the start takes its
    // place, so that an empty file field doesn't count as a wish to remove it.
    const next = changes(newest, { ...typed, photo: typed.photo ?? shown.photo });
    // one that is no longer chosen may have arrived: it isn't wanted, and the one that it has replaced is gone
    return typed.photo || next.photo === newest.photo ? next : { ...next, photo: "" };
  };
}

const ratings = [5, 4, 3, 2, 1];

function reviewForm(visit: BookedVisit, isMaster: boolean): Markup {
  const { id, rating, review, reply, isPublished } = visit;
  // A visit without a rating carries 0, which is none of the options, so 5 is preselected. A saved
  // 3 selects 3.
  const option = (value: number) => html`<option${value === (rating || 5) && html` selected`}>${value}</option>`;
  return html`<form id="reviewForm" class="card" data-visit="${id}"><h3>${isMaster ? "Ответ мастера" : "Отзыв"}</h3><p>${visit.title}, ${moment(visit.start)}</p>
    ${!isMaster && html`<label>Оценка<select name="rating" autocomplete="off">${ratings.map(option)}</select></label>`}
    <label>Текст<textarea name="body" rows="3" required maxlength="2000" autocomplete="off">${isMaster ? reply : review}</textarea></label>
    <label>Фотоотчёт (одно фото)<input name="photo" type="file" accept="image/jpeg,image/png,image/webp"></label>
    ${!isMaster && html`<label><input name="published" type="checkbox" autocomplete="off"${isPublished && html` checked`}><span>Публиковать оценку в рейтинге специалиста</span></label>`}
    <button type="submit">Сохранить</button></form>`;
}

export function createVisits(page: BookingPage): BookingScreen {
  const { api, owner, content } = page;
  let visits: BookedVisit[] | undefined;
  /** The review forms that were opened, by visit: they keep their text until it is saved. */
  const forms = new Map<string, HTMLFormElement>();
  // Tied to the form element itself, so the base for comparison goes away with a form that is
  // dropped after saving.
  const changesIn = new WeakMap<HTMLFormElement, ReturnType<typeof createOpinionChanges>>();
  /** The visit whose review form is on the screen. */
  let edited = "";
  const card = (visit: BookedVisit) => visitCard(visit, owner);
  // Each list remembers the one element it is mounted in. A single list for both sections would
  // end and mount again at every change between them.
  const showComing = createCardList<BookedVisit>({ attribute: "data-visit", card });
  const showPast = createCardList<BookedVisit>({ attribute: "data-visit", card });

  const findVisit = (id: string): BookedVisit => {
    // The list may not have loaded yet, or a refresh may have dropped the visit while its button
    // was still on the screen. The error stops the action before anything is sent.
    const visit = visits?.find((one) => one.id === id);
    if (!visit) throw new Error("Запись не найдена. Обновите страницу.");
    return visit;
  };

  function drawVisits(): boolean {
    if (!visits) return false;
    page.draw(frame, "visits");
    // One moment serves the whole division, so a visit can't fall into both lists or into neither.
    const now = serverNow();
    // A confirmed visit that ended an hour ago belongs to the past ones, where its master can
    // still complete it. A cancelled visit goes there at once, even when its time is yet to come.
    const isComing = ({ status, end }: BookedVisit) => status === "confirmed" && end > now;
    // The nearest visit comes first here, the latest first in the archive. `filter` has made a new
    // array, so sorting leaves the order of `visits` alone.
    const coming = visits.filter(isComing).sort((a, b) => a.start - b.start);
    const past = visits.filter((visit) => !isComing(visit)).sort((a, b) => b.start - a.start);
    for (const [index, [show, rows]] of (
      [
        [showComing, coming],
        [showPast, past],
      ] as const
    ).entries()) {
      // The first child, the heading, is skipped. If the section isn't there, both names are
      // undefined and the next line passes over it.
      const [, none, cards] = content.querySelectorAll<HTMLElement>("section")[index]?.children ?? [];
      if (!(none instanceof HTMLElement) || !(cards instanceof HTMLElement)) continue;
      none.hidden = rows.length > 0;
      show(cards, rows);
    }
    // Comes last, because the frame holds only an empty place for the form.
    drawEditor();
    return true;
  }

  function drawEditor(): void {
    const place = content.querySelector("#reviewEditor");
    const form = forms.get(edited);
    // Replaced only when something else stands there: putting the same form in again would take
    // the focus out of its text field. Without a form both sides are null, and nothing happens.
    if (place && place.firstChild !== (form ?? null)) place.replaceChildren(...(form ? [form] : []));
  }

  const list = page.list<BookedVisit[]>({
    path: () => "beauty/visits",
    read: (reply) => keepSame(visits ?? [], readVisits(reply)),
    isCurrent: () => page.isOpen("visits"),
    show(next) {
      visits = next;
      drawVisits();
    },
  });

  /** Shows what the server has confirmed; an older answer that is still on its way can't undo it. */
  const settle = (id: string, change: Partial<BookedVisit>) =>
    list.change(
      (all) => all.map((visit) => (visit.id === id ? { ...visit, ...change } : visit)),
      async () => undefined,
    );

  async function endVisit(id: string, action: "cancel" | "complete", status: VisitStatus): Promise<void> {
    await api("beauty/visit-action", { id, action });
    // Runs only after the server has accepted the action, so a failed call leaves the card as it
    // was.
    await settle(id, { status });
    // renews the copy on the device: read without a network, it would still send somebody to a cancelled visit
    list.refresh().catch(unheard);
  }

  page.buttons({
    async talk(id) {
      const { master, client } = findVisit(id);
      // The conversation goes to the other side: a master writes to the client, a client to the
      // master.
      await page.write(master === owner ? client : master, `Beauty: ${id}`);
      return "";
    },
    async revoke(id) {
      const { title, start } = findVisit(id);
      const isSure = await ask({
        title: "Отменить запись?",
        text: `${title} · ${moment(start)}`,
        yes: "Отменить запись",
        no: "Оставить",
        isHarmful: true,
      });
      if (isSure) await endVisit(id, "cancel", "cancelled");
    },
    complete: (id) => endVisit(id, "complete", "completed"),
    async review(id) {
      const visit = findVisit(id);
      const isMaster = visit.master === owner;
      const form = forms.get(id) ?? (elementOf(reviewForm(visit, isMaster)) as HTMLFormElement);
      // Has to come before `forms.set`, which makes `has` true. A form that is opened again keeps
      // its first base, since its text was typed against that one.
      if (!forms.has(id)) changesIn.set(form, createOpinionChanges(opinionOf(visit, isMaster)));
      forms.set(id, form);
      edited = id;
      drawEditor();
      // Scrolling is done here, and the focus that follows is told not to scroll, so that it can't
      // move the form away from the middle.
      form.scrollIntoView({ block: "center" });
      form.querySelector("textarea")?.focus({ preventScroll: true });
    },
  });

  page.forms({
    async reviewForm({ form, fields }) {
      // Taken from the form and not from `edited`, which may name another visit by the time this
      // one is saved.
      const id = form.dataset.visit ?? "";
      const isMaster = findVisit(id).master === owner;
      const file = (form.elements.namedItem("photo") as HTMLInputElement).files?.[0];
      // A checkbox that isn't ticked is absent from the fields, so undefined means that the rating
      // isn't to be published. A master's form has neither field, and both values are left out
      // below.
      const [rating, published] = [Number(fields.rating), fields.published !== undefined];
      const typed: Opinion = {
        body: fields.body ?? "",
        ...(file && { photo: await readPhoto(file) }),
        ...(!isMaster && { rating, published }),
      };
      // another device may have changed the rest of it
      const newest = readVisits(await readFresh("beauty/visits", owner)).find((visit) => visit.id === id);
      // If the visit isn't in the fresh answer, or no base is kept for the form, what was typed is
      // sent as it is.
      const next = (newest && changesIn.get(form)?.(opinionOf(newest, isMaster), typed)) ?? typed;
      await api(isMaster ? "beauty/review-reply" : "beauty/review", { id, ...next });
      // Reached only after a successful call, so a failure keeps the form and its text. `edited`
      // still names this visit, but without a form for it `drawEditor` empties the place.
      forms.delete(id);
      drawEditor();
      const { body } = next;
      await settle(
        id,
        isMaster ? { reply: body } : { review: body, rating: next.rating ?? 0, isPublished: next.published === true },
      );
      return "Сохранено";
    },
  });

  return { draw: drawVisits, refresh: list.refresh };
}
