/*
 * Opens a form for a discount, has the server price it and draws the answer as a preview of the
 * message with its total. A submit sends the mode and the value, `isQuote` checks the reply and
 * `preview` fills the output. A counter of edits, shared by the input handler and the submit
 * handler, keeps a sum from standing beside numbers that it wasn't made for.
 */
import type { PageApp } from "../app/app";
import { createFormRun } from "../forms/form-run";
import { openDialog } from "../kit/dialogs";
import { counted } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { loadStyle } from "../kit/load-style";
import { priceOf } from "../kit/money";
import { onDemand } from "../kit/on-demand";
import { isRecord } from "../kit/records";
import { failureText, readFailed } from "../kit/request-json";
import { type Listing, recipientKopeks } from "../model/listing";
import type { DiscountQuote } from "./discount-quote";

/** «Предложить скидку»: what it would cost to tell everybody who saved a listing about a discount. Nothing is sent yet. */

export const audienceLabel = (count: number): string => counted(count, ["получатель", "получателя", "получателей"]);

const preview = (title: string, quote: DiscountQuote): Markup => html`<h3>Предпросмотр уведомления</h3>
  <p class="preview">Продавец предлагает скидку на «${title}»: было ${priceOf(quote.priceKopeks)}, стало <b>${priceOf(quote.newPriceKopeks)}</b>. Экономия ${priceOf(quote.discountKopeks)}. Откройте объявление и напишите продавцу в QUILBA.</p>
  <b class="total">${audienceLabel(quote.recipients)} × ${priceOf(quote.unitKopeks)} = ${priceOf(quote.totalKopeks)}</b>
  <p>${
    quote.recipients > 0
      ? "Расчёт готов. Оплата рассылок пока не подключена; уведомления не отправлены."
      : "Пока нет доступных получателей. Платить не за кого."
  }</p>
  <small>Перед оплатой количество и итог нужно подтвердить повторно. Предложение не изменяет общую цену объявления.</small>`;

/**
 * `Number.isFinite` converts nothing, so a number sent as a string, a `null` and an absent field
 * all fail. Without this a malformed reply would reach `priceOf` and the preview.
 */
const isQuote = (reply: unknown): reply is DiscountQuote =>
  isRecord(reply) &&
  ["priceKopeks", "newPriceKopeks", "discountKopeks", "recipients", "unitKopeks", "totalKopeks"].every((name) =>
    Number.isFinite(reply[name]),
  );

export interface DiscountOptions {
  listing: Pick<Listing, "id" | "title">;
  owner: string;
}

export async function openDiscountCampaign(
  { api, notice }: Pick<PageApp, "api" | "notice">,
  { listing: { id, title }, owner }: DiscountOptions,
): Promise<void> {
  // The style is awaited before the dialog opens, so the dialog doesn't appear unstyled first.
  await onDemand(loadStyle("market-prices"));
  const dialog =
    openDialog(html`<dialog class="discount" aria-label="Предложить скидку"><form id="discountQuote" data-draft>
    <div class="modal-head"><button type="button" data-close aria-label="Закрыть предложение скидки">×</button><h2>Предложить скидку</h2></div>
    <b dir="auto">${title}</b>
    <p class="hint">Уведомление всем доступным участникам, сохранившим это объявление в избранное. Имена и контакты получателей не раскрываются.</p>
    <div class="halves"><label>Вид скидки<select name="mode" autocomplete="off"><option value="percent">Проценты</option><option value="rubles">Рубли</option></select></label>
      <label>Размер скидки<input name="value" type="number" required min="0.01" step="0.01" inputmode="decimal" autocomplete="off" placeholder="Например, 10"></label></div>
    <p class="hint">${priceOf(recipientKopeks)} за одного получателя.</p>
    <p class="form-error" role="alert"></p>
    <button type="submit">Рассчитать рассылку</button>
    <output aria-live="polite"></output></form></dialog>`);
  const form = dialog.querySelector("form") as HTMLFormElement;
  const output = form.querySelector("output") as HTMLOutputElement;
  let edits = 0;
  // An edit, a change of the mode included, clears the old sum at once and marks a request still
  // under way as outdated.
  form.oninput = () => {
    edits += 1;
    output.replaceChildren();
  };
  createFormRun(notice)("#discountQuote", async ({ mode, value }) => {
    // Has to be taken before the request. After one edit `edit` is 1; typing during the wait makes
    // `edits` 2, and the reply is then dropped silently.
    const edit = edits;
    const quote = await api("listings/discount-quote", { id, mode, value: Number(value) }, owner).catch(
      (error: unknown) => {
        // The message thrown here ends up in `.form-error`, so the raw failure is first turned
        // into a text for the user.
        throw new Error(failureText(error));
      },
    );
    if (!isQuote(quote)) throw new Error(readFailed);
    // the form was changed meanwhile: the sum belongs to other numbers
    if (edit === edits) fill(output, preview(title, quote));
  });
}
