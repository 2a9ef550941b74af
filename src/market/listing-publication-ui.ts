/*
 * Supplies the field for the term of a listing, the request for publishing it again, and the
 * dialog shown for that. The new-listing form and the dialog share the same field markup and
 * differ in the terms on offer. The request maker is a closure that remembers its id and the first
 * valid term between calls.
 */
import { openDialog } from "../kit/dialogs";
import { counted } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { type Listing, listingDays } from "../model/listing";

export { listingStatus } from "../worker/listing-rows";

/** How long a listing is published, and how it will be published again once payments work. */

/** `renewal`: for a listing whose term has ended. */
export const publicationFields = ({ renewal = false } = {}): Markup => {
  // The terms for a renewal are the two that createRepublishRequest accepts; 30 days is
  // preselected whenever it is on offer.
  const terms = renewal ? [15, 30] : listingDays;
  return html`<label>Срок размещения<select name="publication_days" autocomplete="off">${terms.map((days) => html`<option value="${days}"${days === 30 && html` selected`}>${counted(days, ["день", "дня", "дней"])}</option>`)}</select></label>
  <p class="hint">По окончании срока объявление останется в разделе «Мои → Истёк срок». Повторное размещение требует новой подтверждённой оплаты.</p>`;
};

export interface RepublishRequest {
  id: string;
  days: number;
  requestId: string;
  /**
   * Status and end of term as they were when the request maker was created, so they don't follow
   * later changes of the listing.
   */
  expectedStatus: Listing["status"];
  expectedUntil: number | null;
}

/** Makes the request of one opened form. It has one id, so the server recognises a repeat. */
export function createRepublishRequest(
  { id, status: expectedStatus, published_until: expectedUntil }: Pick<Listing, "id" | "status" | "published_until">,
  { uuid: newId = uuid }: { uuid?: () => string } = {},
): (days: number) => RepublishRequest {
  // Drawn once per maker, outside the returned function; inside it, every call would get a new id.
  const requestId = newId();
  let chosen: number | undefined;
  return (days) => {
    if (days !== 15 && days !== 30) throw new Error("Выберите оплаченный срок 15 или 30 дней");
    // Stored after the check above, so a refused value never becomes the chosen one. After 30,
    // another 30 gives an equal request and 15 is refused, so one id can't stand for two terms.
    chosen ??= days;
    if (days !== chosen) throw new Error("Для изменения срока откройте форму повторно");
    return { id, days, requestId, expectedStatus, expectedUntil };
  };
}

export function showRepublish({ listing }: { listing: Pick<Listing, "title"> }): HTMLDialogElement {
  const dialog = openDialog(html`<dialog aria-label="Опубликовать повторно"><form data-draft>
    <div class="modal-head"><button type="button" data-close aria-label="Закрыть">×</button><h2>Опубликовать повторно</h2></div>
    <b dir="auto">${listing.title}</b>
    ${publicationFields({ renewal: true })}
    <p role="status">Новый срок размещения — только после подтверждения оплаты. Приём оплаты пока не подключён.</p>
    <button type="submit" disabled>Оплата пока недоступна</button>
    <button class="secondary" type="button" data-close>Отмена</button></form></dialog>`);
  // Keeps a submit from loading a new page, whatever sets it off; the submit button itself is
  // disabled.
  (dialog.querySelector("form") as HTMLFormElement).onsubmit = (event) => event.preventDefault();
  return dialog;
}
