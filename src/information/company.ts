/*
 * Draws two screens of fixed text: who runs the service, and what it is planned to cost. The
 * tariffs screen appears at once with a loading note in one section, which is filled when the code
 * with the Beauty prices has arrived. If that fails, the section offers a reload and tries again
 * by itself when the connection returns.
 */
import type { App } from "../app/app";
import { reportFault } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { head, loading } from "../kit/screen-parts";

/** The company behind the service, and the planned prices. Nothing is sold here. */

const prices: [title: string, text: string][] = [
  ["Видеостатус", "Один ролик до 60 секунд — 100 ₽ за 24 часа."],
  ["Пост, фото, ссылка или голосовое", "Одно размещение — 60 ₽ за 24 часа."],
  [
    "Lumessa: 20 откликов",
    "4 500 ₽ за 20 откликов, 30 дней с активации. Списание после успешной отправки. Покупка пока недоступна.",
  ],
  ["Бронь клиента", "350 ₽. Получатель, зачёт и условия возврата уточняются; оплата пока недоступна."],
];

/**
 * Has no listener of its own: the button only names its route in data-route.
 */
const wayTo = (route: string, words: string): Markup =>
  html`<button class="secondary" type="button" data-route="${route}">${words}</button>`;

/** Loads the prices of the CRM when they are shown: their code is larger than that of the screen. */
async function fillBeautyPrices(place: Element, life: Lifetime): Promise<void> {
  try {
    // The import is inside the try because a missing connection makes it fail like any request.
    const { beautyPricingSummary } = await import("../forms/beauty-pricing-summary");
    // The screen may have been left while the module was loading.
    if (!life.ended) fill(place, beautyPricingSummary());
  } catch (error) {
    // Reported before the check below, so a failure is known even if the user has already left.
    reportFault(error);
    if (life.ended) return;
    fill(
      place,
      html`<p class="lead" role="alert">Не удалось загрузить тарифы Beauty. Проверьте интернет и повторите.</p>
        <div class="card-actions"><button class="secondary" type="button">Повторить загрузку тарифов</button></div>`,
    );
    // some browsers never ask twice for a module that failed to load: only a reload helps them
    place.querySelector("button")?.addEventListener("click", () => location.reload());
    // Each failed attempt listens for one event only. If the next attempt fails too, it comes
    // through here and listens again, so there is never more than one waiting for this place.
    life.listen(window, "quilba-online", () => void fillBeautyPrices(place, life), { once: true });
  } finally {
    // Runs after success, after failure and also after the early return, so the section never
    // stays marked as awaited once an attempt has ended.
    place.removeAttribute("data-awaited");
  }
}

export const openSection = ({ main }: App) => ({
  screens: {
    // Needs no request: the company's details come from the __OPERATOR__ constant, so there is
    // nothing to wait for and no lifetime to check.
    about(): void {
      fill(
        main,
        html`${head("О нас и реквизиты")}
            <section class="card about-us">
              <h2>QUILBA — объединяет нас</h2>
              <p>Общение, объявления и инструменты для мастеров и бизнеса.</p>
              <h3>${__OPERATOR__.company}</h3>
              <p>ИНН ${__OPERATOR__.taxNumber} · КПП ${__OPERATOR__.taxCode}<br>ОГРН ${__OPERATOR__.registrationNumber}</p>
              <p>Юридический адрес: ${__OPERATOR__.address}.</p>
              <p class="links"><a class="text-button" href="/legal.html">Полные реквизиты, оплата и условия возврата</a>
                <a class="text-button" href="mailto:${__OPERATOR__.supportMail}">${__OPERATOR__.supportMail}</a>
                <a class="text-button" href="tel:${__OPERATOR__.supportPhone}">${__OPERATOR__.supportPhone}</a></p></section>
            <div class="card-actions">${wayTo("suggestions", "Предложить улучшение")}${wayTo("more", "Назад в разделы")}</div>`,
      );
    },

    // Everything but the Beauty section is drawn in one step, so the other prices can be read even
    // if that module never loads.
    tariffs(life: Lifetime): void {
      fill(
        main,
        html`${head("Тарифы и оплата")}
            <p class="banner">Приём оплаты ещё не открыт.</p>
            <section class="price-list" aria-label="Прайс Beauty" data-awaited>${loading("Загружаем тарифы Beauty…")}</section>
            <h2 class="section-title">Каталог услуг QUILBA</h2>
            <p class="lead">QUILBA Plus: планируемый тариф 700 ₽ / месяц, 5 объявлений и 50 ГБ. Требует проверки экономики; продажа не открыта.</p>
            <div class="cards joined">${prices.map(([title, text]) => html`<article class="card"><h3>${title}</h3><p>${text}</p></article>`)}</div>
            <nav class="document-links" aria-label="Подробнее"><a href="/catalog.html">Полный каталог: состав услуг, сроки и калькулятор</a>
              <a href="/legal.html">Реквизиты и поддержка</a></nav>
            <div class="card-actions">${wayTo("chats", "Вернуться к общению")}</div>`,
      );
      // Looked up after fill, which has just created it. The loading isn't awaited, and its
      // failures are handled inside fillBeautyPrices.
      const place = main.querySelector(".price-list");
      if (place) void fillBeautyPrices(place, life);
    },
  },
});
