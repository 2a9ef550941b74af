/*
 * Shows one Moscow day of statistics, starting with today, and loads another whenever the form is
 * submitted. Each load takes a ticket, fetches and checks the summary, then replaces the tables.
 * Without permission just a refusal is drawn and nothing is requested.
 */
import { fill, html } from "../kit/html";
import { moscowDay } from "../kit/moscow-day";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { StatisticsRequest } from "./statistics-requests";
import { readSummary } from "./statistics-summary";
import { summaryTables, timeInMoscow } from "./statistics-tables";

/** The owner's page: he chooses a day and sees its numbers. */
export async function openDashboard(root: Element, request: StatisticsRequest, isAllowed: boolean): Promise<void> {
  if (!isAllowed) {
    fill(root, html`<p class="form-error error" role="alert">Статистика доступна только владельцу QUILBA</p>`);
    return;
  }
  // Today in Moscow, not on the device, is both the first choice and the latest one the field
  // accepts.
  const today = moscowDay(Date.now());
  fill(
    root,
    html`<form class="choose-day"><label>Дата по Москве <input type="date" autocomplete="off" required value="${today}" max="${today}"></label>
        <button class="primary" type="submit">Показать</button></form>
      <p class="hint" role="status"></p>
      <div class="results"></div>`,
  );
  const form = root.querySelector("form") as HTMLFormElement;
  const date = form.querySelector("input") as HTMLInputElement;
  const status = root.querySelector("[role=status]") as HTMLElement;
  const results = root.querySelector(".results") as HTMLElement;
  /** Of two quick choices the later one counts. */
  const choices = createTickets();

  async function loadDay(): Promise<void> {
    const { isCurrent } = choices.take();
    status.textContent = "Загрузка…";
    try {
      const summary = readSummary(await request(`summary?date=${encodeURIComponent(date.value)}`));
      // If a slow answer for the 3rd arrives after the 5th was chosen, it is dropped here;
      // otherwise it would overwrite the newer tables.
      if (!isCurrent()) return;
      status.textContent = `Период: ${timeInMoscow(summary.from)} — ${timeInMoscow(summary.to)}`;
      fill(results, summaryTables(summary));
    } catch (error) {
      // A failed load changes just the status line, so the tables of the previous day stay below
      // it.
      if (isCurrent()) status.textContent = messageOf(error, "Статистика недоступна");
    }
  }

  form.onsubmit = (event) => {
    event.preventDefault();
    void loadDay();
  };
  // `loadDay` handles a failed request itself, so such a failure doesn't reject `openDashboard`.
  await loadDay();
}
