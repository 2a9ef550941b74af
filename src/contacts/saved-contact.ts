/*
 * Shows one contact row as a dialog: the name, the details that are filled in, and a button for
 * the public profile if the row has a match.
 */
import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import type { ContactRow } from "./contact-menu";

/**
 * The order here is the order on the card. `as const` keeps the field names as literal types, so
 * that `contact[field]` is type-checked.
 */
const lines = [
  ["phone", "Телефон"],
  ["email", "Почта"],
  ["comment", "Комментарий"],
  ["info", "Дополнительная информация"],
] as const;

/**
 * Shows all details of an entry. `openProfile` gets the member's id, and a function that tells whether the card is
 * still open.
 */
export function openSavedContact(
  { contact, match }: ContactRow,
  openProfile: (member: string, isCurrent: () => boolean) => void,
): void {
  const dialog = openDialog(html`<dialog class="sheet saved-contact" aria-label="Карточка сохранённого контакта">
    <h2 dir="auto" tabindex="-1" autofocus>${contact.name || "Контакт"}</h2>
    ${lines.map(([field, label]) => contact[field] && html`<p dir="auto">${label}: ${contact[field]}</p>`)}
    <p class="hint">Это сведения из вашей адресной книги. Они не публикуются в профиле контакта.</p>
    ${match && html`<button class="secondary" type="button" data-profile>Публичный профиль QUILBA</button>`}
    <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  const button = dialog.querySelector<HTMLButtonElement>("[data-profile]");
  // The function is asked later, when the profile is on its way: it returns false once the card is
  // closed or removed from the page, so a late result can be dropped.
  if (button && match) button.onclick = () => openProfile(match.member, () => dialog.isConnected && dialog.open);
}
