/*
 * Builds the dialog in which the user picks what to attach, and turns a contact into text for a
 * message. One constant table gives the buttons their data attributes, icons and labels, and also
 * the type of the item names, so a new row changes both.
 */
import { html, type Markup } from "../kit/html";

const items = [
  ["gallery", "photo", "Галерея"],
  ["photo", "camera", "Камера"],
  ["video", "video", "Видео"],
  ["doc", "doc", "Документ"],
  ["location", "place", "Местоположение"],
  ["contact", "person", "Контакт"],
  ["emoji", "smile", "Эмодзи"],
  ["poll", "poll", "Опрос"],
  ["event", "calendar", "Мероприятие"],
] as const;

export type AttachmentItem = (typeof items)[number][0];

/** `data-view` is the place for the camera, the contacts or the map. */
export const attachmentMenuMarkup = (): Markup => html`<dialog class="sheet attach" aria-label="Прикрепить">
  <h2>Прикрепить</h2>
  <div class="attach-items">${items.map(
    ([name, icon, label]) => html`<button type="button" data-${name} data-icon="${icon}">${label}</button>`,
  )}</div>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button>
  <div data-view></div>
  <p role="status"></p>
</dialog>`;

const textOf = (value: unknown): string => (typeof value === "string" ? value.trim() : "");

/** A contact as the text of a message. */
export function contactDraft(contact: Record<string, unknown>): string {
  // Anything but a string becomes empty here, so a numeric phone counts as missing.
  const [name, phone, email] = [contact.name, contact.phone, contact.email].map(textOf) as [string, string, string];
  // Lengths are measured after trimming, and either a phone or an email is enough. The name "Анна"
  // with the phone " 123 " gives two lines, "Контакт: Анна" and "Телефон: 123".
  const isValid = name && name.length <= 100 && phone.length <= 40 && email.length <= 254 && (phone || email);
  if (!isValid) throw new Error("Контакт не содержит корректного телефона или почты");
  return [`Контакт: ${name}`, phone && `Телефон: ${phone}`, email && `Почта: ${email}`].filter(Boolean).join("\n");
}
