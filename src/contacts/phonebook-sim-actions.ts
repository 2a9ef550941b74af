import { simPhoneUri } from "../calls/sim-phone";
import { html, type Markup } from "../kit/html";

/** The number for the phone's dialler; null when it can't be dialled. */
export const phonebookDialNumber = (phone: string): string | null => simPhoneUri(phone)?.slice("tel:".length) ?? null;

/**
 * Buttons that open the phone's dialler or its SMS app with this number. The user makes the call or sends the
 * message there.
 */
export function phonebookSimActions(phone: string): Markup | null {
  const number = phonebookDialNumber(phone);
  if (!number) return null;
  return html`<a data-icon="sim" href="tel:${number}" aria-label="Позвонить по SIM на номер ${number}">Позвонить по SIM</a><a data-icon="sms" href="sms:${number}" aria-label="Написать SMS на номер ${number}">SMS</a>`;
}
