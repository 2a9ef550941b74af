/*
 * Draws three sections: clients with their visit counts, promotions, and a fixed page about
 * messaging. The first two work alike: `draw` takes records of one kind from the view, turns each
 * into a table row with its actions, and puts the form for that kind below. The field names in a
 * form are the payload keys that the rows read back, so the two must change together. Nothing is
 * kept between draws, and the sections bind no events of their own.
 */
import { html } from "../kit/html";
import { textOf } from "../kit/records";
import { promotionStatuses } from "./crm-choices";
import { actions, choice, deeds, fact, input, longTable, mainForms, row, state, table, what } from "./crm-parts";
import type { CrmRecord } from "./crm-records";
import type { CrmPart } from "./crm-sections";

/** The sections for the clients of a salon, its promotions and its messages. */

export const clients: CrmPart = {
  draw(view) {
    // Counted once before the rows are drawn, so that no row has to search the visits again.
    // Status is not looked at: a client with two completed visits and one cancelled shows 3. A
    // client without visits has no entry here and shows 0.
    const visits = new Map<unknown, number>();
    for (const { payload } of view.ofKind("appointment"))
      visits.set(payload.client, (visits.get(payload.client) ?? 0) + 1);
    // Consent must be exactly `true` to count as given; a missing value, 1 or "true" shows as
    // "Нет".
    const clientRow = (client: CrmRecord) =>
      row(view, client, [
        what(textOf(client.payload.name), client.id),
        fact(textOf(client.payload.phone)),
        html`<td class="sum" data-head="Визиты">${visits.get(client.id) ?? 0}</td>`,
        fact(client.payload.marketingConsent === true ? "Получено" : "Нет", "Рекламное согласие"),
        deeds(actions(client)),
      ]);
    return html`
      ${longTable("clients", ["Клиент", "Телефон", ">Визиты", "Рекламное согласие", ""], view.ofKind("client"), clientRow)}
      ${mainForms(view, {
        kind: "client",
        fields: html`${input("name", "Имя", "text", html`required maxlength="120"`)}
          ${input("phone", "Телефон", "tel", html`maxlength="40"`)}
          <label>Заметка<textarea name="note" rows="3" maxlength="1000" autocomplete="off" placeholder="Организационная информация, без медицинских данных"></textarea></label>
          <label><input name="marketingConsent" type="checkbox" autocomplete="off"><span>Получено согласие на рекламу</span></label>`,
      })}`;
  },
};

/** The `state` that lends a status its colour. */
const promotionStates: Record<string, string> = { active: "confirmed" };

export const promotion: CrmPart = {
  draw(view) {
    const rows = view.ofKind("promotion").map((one) => {
      const status = textOf(one.payload.status);
      // The raw status serves as its own fallback twice, for the colour and for the words:
      // "active" is coloured as "confirmed" and reads "Действует", "draft" keeps its own name as
      // the colour, and an unknown status is printed as it came.
      return row(view, one, [
        what(textOf(one.payload.title), one.id),
        fact(textOf(one.payload.body)),
        fact(state(promotionStates[status] ?? status, promotionStatuses.find(([id]) => id === status)?.[1] ?? status)),
        deeds(actions(one)),
      ]);
    });
    return html`
      <p class="banner">Здесь хранятся ваши акции. Рассылка клиентам и публикация на внешних площадках ещё не подключены.</p>
      ${table(["Акция", "Содержание", "Статус", ""], rows)}
      ${mainForms(view, {
        kind: "promotion",
        fields: html`${input("title", "Название", "text", html`required maxlength="120"`)}
          <label>Условия<textarea name="body" rows="4" required maxlength="2000" autocomplete="off"></textarea></label>
          ${choice("status", "Статус", promotionStatuses)}`,
      })}`;
  },
};

/**
 * Takes no view: the two cards are the same for whatever records the salon has.
 */
export const messages: CrmPart = {
  draw: () => html`
    <section class="card"><h2>Общение с клиентами и сотрудниками</h2>
      <p>Переписка доступна в мессенджере QUILBA. Автоматическая связь клиента CRM с профилем мессенджера пока не подключена.</p>
      <a class="text-button" href="/#chats">Открыть мессенджер →</a></section>
    <section class="card"><h2>Каналы уведомлений</h2>
      <p>Плановые цены вынесены в «Тарифный план». Реальные отправки через SMS и мессенджеры включаются после подключения провайдера.</p></section>`,
};
