import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { quilbaInviteUrl } from "./demo-contact-invite";
import { phonebookDialNumber } from "./phonebook-sim-actions";

/** The address of the page, because the address of the package itself changes with every release. */
const body = `Присоединяйтесь к QUILBA! Скачать приложение для Android (APK): ${quilbaInviteUrl}`;

export function smsInvitationLinks({ phones }: { phones: readonly string[] }): { phone: string; href: string }[] {
  const numbers = new Set(phones.flatMap((phone) => phonebookDialNumber(phone) ?? []));
  return [...numbers].map((phone) => ({ phone, href: `sms:${phone}?body=${encodeURIComponent(body)}` }));
}

/** Invites an entry of the phone's address book through the phone's SMS app, where the user sends the message. */
export function openPhonebookSmsInvite(
  entry: { phones: readonly string[] },
  { isCurrent = () => true }: { isCurrent?: () => boolean } = {},
): HTMLDialogElement | undefined {
  if (!isCurrent()) return undefined;
  const links = smsInvitationLinks(entry).map(
    ({ phone, href }) => html`<a class="choice" data-icon="sms" href="${href}">SMS на ${phone}</a>`,
  );
  return openDialog(html`<dialog class="sheet" aria-label="Пригласить в QUILBA по SMS"><h2>Пригласить по SMS</h2>
    <p class="hint">Поиск выполнен только в демоверсии. Если человек уже пользуется QUILBA 2.0, приглашение ему не нужно. Выберите номер: откроется SMS со ссылкой на Android APK QUILBA 2.0. Отправку подтвердите сами; действует тариф вашей SIM-карты.</p>
    ${links.length > 0 ? links : html`<p>У этого контакта нет подходящего номера телефона.</p>`}
    <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
}
