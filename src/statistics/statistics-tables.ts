/*
 * Turns a finished summary into the markup of the dashboard. `summaryTables` lays out the page and
 * hands each section, event and message to a small function that draws one piece. Keys from the
 * server are translated through the name tables, and numbers and times pass through shared Russian
 * formatters. Nothing here fetches or stores data.
 */
import { html, type Markup } from "../kit/html";
import { feedbackKinds } from "../model/feedback-kinds";
import type { SectionUsage, StatisticsSummary } from "./statistics-summary";

/** A day of the service in numbers and in words. */

const moscowTime = new Intl.DateTimeFormat("ru-RU", {
  timeZone: "Europe/Moscow",
  dateStyle: "short",
  timeStyle: "medium",
});
/**
 * Groups thousands in the Russian way: 12345 becomes "12 345", with a space that doesn't break.
 */
const inWhole = new Intl.NumberFormat("ru-RU");
/**
 * Keeps exactly one decimal, so 2 is shown as "2,0" and the column of minutes stays even.
 */
const inTenths = new Intl.NumberFormat("ru-RU", { minimumFractionDigits: 1, maximumFractionDigits: 1 });

/** "19.12.2025, 18:42:10" */
export const timeInMoscow = (ms: number): string => moscowTime.format(ms);

const eventNames: Record<string, string> = {
  auth_request: "Запрос кода",
  code_dispatched: "Код принят к отправке",
  auth_failure: "Неудачная проверка кода / PIN",
  login_success: "Успешный вход",
  registration: "Новый аккаунт",
  logout: "Выход из аккаунта",
  unfollow: "Отписка от автора",
  follow: "Подписка на автора",
  complaint: "Жалоба",
  server_error: "Ошибка сервера",
  client_error: "Ошибка на устройстве",
  api_rejected: "Запрос пользо\u00ADвателя отклонён",
  apk_response: "Ответ с APK (включает технические проверки)",
  call_start: "Начало звонка",
  call_accept: "Принятый звонок",
  call_end: "Завершение звонка",
  call_reject: "Отклонение звонка",
};

/**
 * Reasons missing here also appear by their raw key, so a new one from the server stays readable.
 */
const reasonNames: Record<string, string> = {
  accepted: "Принят",
  rate_limit: "Ограни\u00ADчение частоты",
  delivery_unavailable: "Отправка кода недоступна",
  invalid_input_or_consent: "Данные или согласия не прошли проверку",
  request_rejected: "Запрос отклонён",
  invalid_or_expired_code_or_pin: "Неверный / истёкший код либо PIN",
  verification_rejected: "Подтверж\u00ADдение отклонено",
};

const channelNames: Record<string, string> = { email: "Почта", phone: "Телефон", unknown: "Канал неизвестен" };
/**
 * Looked up by the event's `section`, not by its `channel`: for calls that field tells video from
 * audio.
 */
const callNames: Record<string, string> = { video: "Видео", audio: "Аудио" };
/**
 * Widened to string keys because a message's `kind` arrives as plain text.
 */
const messageNames: Record<string, string> = feedbackKinds;

const figure = (value: number, words: string): Markup => html`<p><b>${inWhole.format(value)}</b> ${words}</p>`;

/** The line below a name shows how the section compares with the most used one. */
function sectionRow({ name, users, visits, seconds }: SectionUsage, most: number): Markup {
  // With 5 users where the top section has 20, `--part` is 25%; the value is left for the style
  // sheet to draw. The check for users also prevents a division by zero: `most` is 0 only when no
  // section has any.
  const part = users > 0 && html` style="--part:${Math.round((100 * users) / most)}%"`;
  // Seconds become minutes here, so 90 s is shown as "1,5".
  return html`<tr${part}><th scope="row">${name}</th><td>${inWhole.format(users)}</td><td>${inWhole.format(visits)}</td><td>${inTenths.format(seconds / 60)}</td></tr>`;
}

/**
 * A known channel comes first, then the kind of call, then a dash: an empty channel with the
 * section "video" gives "Видео". For the reason `||` is needed, because an empty one is "", which
 * `??` would let through as a blank cell.
 */
const eventRow = ({ kind, channel, section, reason, count }: StatisticsSummary["events"][number]): Markup =>
  html`<tr><th scope="row">${eventNames[kind] ?? kind}</th><td>${channelNames[channel] ?? callNames[section] ?? "—"}</td>
    <td>${(reasonNames[reason] ?? reason) || "—"}</td><td>${inWhole.format(count)}</td></tr>`;

function unfinishedInWords({ unfinished }: StatisticsSummary): string {
  const parts = unfinished.map(({ channel, count }) => `${channel === "email" ? "почта" : "телефон"}: ${count}`);
  // An empty list joins to "", which becomes "0"; an entry for email with a count of 3 gives
  // "почта: 3".
  return parts.join(", ") || "0";
}

const message = ({ kind, at, body }: StatisticsSummary["feedback"][number]): Markup =>
  html`<article class="card"><h3>${messageNames[kind]}</h3><small>${timeInMoscow(at)}</small><p>${body}</p></article>`;

export function summaryTables(summary: StatisticsSummary): Markup {
  const { totals, sections, events, feedback, complaints, recordingFailures } = summary;
  // Relies on `readSummary` having sorted the sections by users. An empty list gives 0, and then
  // no row is drawn that could use it.
  const most = sections[0]?.users ?? 0;
  // The warning about lost records appears only above 0 failures. Without events one cell spans
  // all four columns, so that number must follow the table head. Complaints use `??`, so a counted
  // 0 is shown as 0 and just null reads as not measured.
  return html`
    <p class="hint">Учёт событий включён ${timeInMoscow(summary.started)} МСК. За более раннее время посещения и ошибки регистрации не восстановлены. Аккаунты до начала учёта включены только в общий итог.</p>
    ${recordingFailures > 0 && html`<p class="banner">Есть ошибки записи статистики: ${recordingFailures}. Данные могут быть неполными.</p>`}
    <div class="figures joined">
      ${figure(totals.users, "Всего аккаунтов")}${figure(totals.email, "С подтверждённой почтой")}
      ${figure(totals.phone, "С подтверждённым телефоном")}${figure(totals.both, "Оба контакта в одном аккаунте")}
      ${figure(summary.newUsers, "Новые аккаунты за период")}${figure(summary.activeUsers, "Пользовались за период")}</div>
    <div class="columns">
      <section>
        <h2>Какими разделами пользуются</h2>
        <p class="hint">Уникальные аккаунты, открытия и приблизительное время на видимой странице при недавнем взаимодействии. Один аккаунт может посетить несколько разделов. Фоновые API-опросы не считаются посещениями.</p>
        <table class="numbers"><thead><tr><th scope="col">Раздел</th><th scope="col">Аккаунты</th><th scope="col">Открытия</th><th scope="col">Активные минуты</th></tr></thead>
          <tbody>${sections.map((section) => sectionRow(section, most))}</tbody></table></section>
      <section>
        <h2>Регистрации, ошибки и отписки</h2>
        <table class="numbers events"><thead><tr><th scope="col">Событие</th><th scope="col">Канал</th><th scope="col">Результат</th><th scope="col">Коли\u00ADчество</th></tr></thead>
          <tbody>${events.length > 0 ? events.map(eventRow) : html`<tr><td colspan="4">За период событий ещё нет</td></tr>`}</tbody></table>
        <p class="hint">Запросы новых контактов без подтверждения более 5 минут: ${unfinishedInWords(summary)}. Это попытки, а не доказанные случаи недоставки или уникальные люди. Проверка кода не различает неверный и истёкший код.</p>
        <p class="hint">«Выход» не означает удаление аккаунта. Удаления аккаунтов и реальные установки приложения пока не измеряются. Нет событий — не доказательство отсутствия ошибок вне охвата учёта. Аккаунтов без измеренного посещения за последние 7 дней: ${summary.inactive7days}; пока не прошло 7 дней с включения, это неполный показатель.</p>
        <h2>Обратная связь и жалобы</h2>
        <p class="hint">Жалоб на сообщения за период: ${complaints ?? "не измерено"}. Жалобы не являются подтверждёнными нарушениями; автоматического решения о нарушении нет.</p>
        ${feedback.length > 0 ? feedback.map(message) : html`<p>Новых обращений через форму нет. Письма и сообщения из других каналов сюда автоматически не поступают.</p>`}</section></div>`;
}
