/*
 * Turns the reply about integrations into cards and asks again until one reply has been shown. A
 * read goes from the loading state either to the cards or to a message with a retry button; the
 * start, that button and the `quilba-online` event all run the same function. The reads share one
 * flag, which stops further requests by the event and keeps late results off the list.
 */
import type { App } from "../app/app";
import { reportFault } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { loading } from "../kit/screen-parts";

/** The connections of the service in words: a title and a sentence for each. */
export function integrationCapabilities(reply: unknown): [title: string, text: string][] {
  // A reply that is not a record counts as an empty one, so the services are described as not
  // connected instead of the call failing. The flags must be exactly `true`: a 1 or the string
  // "true" reads as not connected.
  const status = isRecord(reply) ? reply : {};
  // Only the presence of the key matters here; its value does not get into the sentences.
  const hasMaps = typeof status.yandex_key === "string" && status.yandex_key !== "";
  // This text is the same for every reply, as no field is read for it.
  const registers =
    "Медицинские реестры, Госуслуги и «Честный ЗНАК» требуют отдельной настройки и подтверждённой проверки.";
  return [
    [
      "Вход по телефону",
      status.phone_login === true
        ? "Сервис входа по телефону подключён. Код подтверждения запрашивается на экране входа."
        : "Сервис входа по телефону пока не подключён.",
    ],
    [
      "Аудио- и видеозвонки",
      status.calls === true
        ? "Сервер связи подключён. Для разговора нужны интернет и разрешения микрофона и камеры. Фоновый вызов на закрытом телефоне проверяется отдельно."
        : "Сервер связи пока не подключён. Голосовые сообщения — отдельная функция.",
    ],
    [
      "Яндекс Карты",
      hasMaps
        ? "Ключ настроен. Встроенная карта и выбор точки доступны при подключении к интернету."
        : "Ключ карты пока не настроен. Доступны переходы в Яндекс Карты.",
    ],
    [
      "Оплата картой и СБП",
      status.payments === true
        ? "Подключение отмечено сервером. Доступные способы и итоговая сумма показываются перед оплатой."
        : "Интернет-эквайринг пока не подключён. Опубликованные тарифы сами по себе не означают доступность оплаты.",
    ],
    [
      "Уведомления вне приложения",
      status.push === true
        ? "Сервер уведомлений подключён. Нужны разрешение устройства и отдельная проверка доставки при закрытом приложении."
        : "Фоновые уведомления о сообщениях и звонках пока не подключены. Разрешение телефона само по себе не включает доставку.",
    ],
    ["ИИ-помощник", status.ai === true ? "Подключение ИИ отмечено сервером." : "Внешняя модель ИИ пока не подключена."],
    ["Проверка документов и внешние системы", registers],
    [
      "Сквозное шифрование переписки",
      status.e2ee === true
        ? "Включение отмечено сервером. Состав защищённых данных и устройств требует отдельного подтверждения."
        : "Сквозное шифрование переписки не подключено. Шифрование локальных копий на устройстве — отдельный механизм.",
    ],
  ];
}

/** Shows the connections. The answer carries a key, so the device keeps no copy: without a network this list is missing. */
export function followConnections({ api }: App, list: Element, life: Lifetime): void {
  // Stays false after a failure, which is what keeps the retry open.
  let isAnswered = false;

  // Reads can overlap, for example when the network event comes while the first request is
  // pending. The first success wins: a failure that arrives after it does not replace the cards,
  // and nothing is drawn after the screen has ended.
  function showConnections(content: Markup): void {
    if (!life.ended && !isAnswered) fill(list, content);
  }

  async function readConnections(): Promise<void> {
    showConnections(loading());
    try {
      const capabilities = integrationCapabilities(await api("integrations"));
      showConnections(
        html`${capabilities.map(([title, text]) => html`<article class="card"><h3>${title}</h3><p>${text}</p></article>`)}`,
      );
      // Must stay behind the drawing. Set earlier, it would make `showConnections` refuse the very
      // answer it stands for.
      isAnswered = true;
    } catch (error) {
      reportFault(error);
      showConnections(
        html`<article class="card"><p role="status">Что подключено, видно только при связи с сервером.</p>
          <div class="card-actions"><button class="secondary" type="button">Повторить</button></div></article>`,
      );
      // The button is new after each fill, so it is bound each time. If the guard drew nothing,
      // there may be no button to find.
      list.querySelector("button")?.addEventListener("click", readConnections);
    }
  }

  life.listen(window, "quilba-online", () => {
    if (!isAnswered) void readConnections();
  });
  void readConnections();
}
