import { simPhoneUri } from "../calls/sim-phone";
import { html, type Markup } from "../kit/html";

/** The number as the phone's dialler takes it; null when nobody could dial it. */
export const phonebookDialNumber = (phone: string): string | null => simPhoneUri(phone)?.slice("tel:".length) ?? null;

/** They open the phone's dialler and its messages with this number. Nothing is dialled or sent before the person does it. */
export function phonebookSimActions(phone: string): Markup | null {
  const number = phonebookDialNumber(phone);
  if (!number) return null;
  return html`<a data-icon="sim" href="tel:${number}" aria-label="Позвонить по номеру ${number}">Позвонить по SIM</a><a data-icon="sms" href="sms:${number}" aria-label="Написать SMS на номер ${number}">SMS</a>`;
}
