/*
 * Finds out whose account is open, builds one request function and one usage report for it, and
 * shares the request function with the dashboard and the message form. The question about access
 * comes before the links and the forms, because its answer decides what they show. Regular ticks
 * begin last, and a failure on the way there ends in the error text at the bottom.
 */
import { readFresh } from "../kit/fresh-read";
import { elementOf, fill, html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";
import { sectionOf } from "./section-names";
import { createStatisticsRequest } from "./statistics-requests";
import { createUsageReport } from "./usage-report";

/**
 * Runs on the pages of people who are signed in. It reports how the pages are used, and links to the form for messages to
 * the owner and to his dashboard, which it also opens.
 */

const statisticsPage = "/statistics";
const feedbackPage = "/feedback";

const dashboard = document.querySelector("[data-project-statistics]");
const feedback = document.querySelector("[data-project-feedback]");

/** A page needs no link to itself. */
const link = (page: string, words: string): Markup | false =>
  location.pathname !== page && html`<a class="text-button" href="${page}">${words}</a>`;

function addLinks(isAllowed: boolean): void {
  // A page without the menu gets the links in its header; one that has neither gets none there.
  const menu = document.querySelector(".header-menu") ?? document.querySelector("header");
  const links = html`${isAllowed && link(statisticsPage, "Статистика QUILBA")}${link(feedbackPage, "Обратная связь")}`;
  menu?.append(elementOf(html`<nav class="service-links" aria-label="Владельцу">${links}</nav>`));
  if (location.pathname !== "/account") return;
  document.querySelector("main")?.append(
    elementOf(html`<section><h2>Обратная связь и статистика</h2>
      <a class="auth-other" href="${feedbackPage}">Сообщить об ошибке или предложить улучшение</a>
      ${isAllowed && html`<a class="auth-other" href="${statisticsPage}">Открыть статистику QUILBA</a>`}</section>`),
  );
}

async function start(): Promise<void> {
  const me = await readFresh("me", null);
  const owner = isRecord(me) && typeof me.id === "string" ? me.id : "";
  // Stops everything that follows, since requests carry the account's id. The handler below shows
  // this only on a page with one of the two roots.
  if (!owner) throw new Error("nobody is signed in");
  const request = createStatisticsRequest(owner);
  const report = createUsageReport({
    request,
    getSection: () => sectionOf(location),
    isVisible: () => !document.hidden,
  });
  // Registered before the next `await`, so that faults during loading are reported too.
  window.addEventListener("error", () => report.fail("script"));
  window.addEventListener("unhandledrejection", () => report.fail("unhandled"));

  // The dynamic imports load these modules only on a page that has a place for them.
  if (dashboard ?? feedback) (await import("../forms/by-ear")).serveByEar();
  const access = await request("access");
  const isAllowed = isRecord(access) && access.allowed === true;
  addLinks(isAllowed);
  if (dashboard) await (await import("./statistics-dashboard")).openDashboard(dashboard, request, isAllowed);
  if (feedback) (await import("./owner-message")).openOwnerMessage(feedback, request);

  // `capture` is needed because scrolling inside an element doesn't bubble up to the window;
  // `passive` keeps the listeners from delaying it.
  for (const type of ["pointerdown", "keydown", "touchstart", "scroll"])
    window.addEventListener(type, report.touch, { passive: true, capture: true });
  // The first tick reports the visit at once instead of after 2 s.
  report.tick();
  setInterval(report.tick, 2000);
}

start().catch(() => {
  const root = dashboard ?? feedback;
  if (!root) return;
  fill(
    root,
    html`<p class="form-error error" role="alert">Не удалось загрузить данные. Проверьте вход и обновите страницу.</p>`,
  );
});
