/*
 * Builds the buttons and links of one contact's menu as markup. The row's data decide the groups:
 * a phone number brings the call and SMS links, a match brings the member actions, and without a
 * match the membership state picks a single button. Buttons carry their action in `data-do` and
 * aren't wired to handlers here.
 */
import { html, type Markup } from "../kit/html";
import type { AddressBookContact, AddressBookMatch } from "./address-book";

/** The menu of an entry with its actions. Actions without a handler are left out. */

export type ContactAction =
  "edit" | "share" | "delete" | "invite" | "recheck" | "write" | "audioCall" | "videoCall" | "sendVideo";

/** `match` is set for actions that only members have. */
export type ContactActions = Partial<
  Record<ContactAction, (contact: AddressBookContact, match: AddressBookMatch | undefined) => unknown>
>;

/** Whether it is already known which entries are members. */
export type Membership = "checking" | "checked" | "unknown";

export interface ContactRow {
  contact: AddressBookContact;
  match: AddressBookMatch | undefined;
}

/**
 * Keeps digits and plus signs alone: "+7 (916) 123-45-67" gives "+79161234567" for the `tel:` and
 * `sms:` links.
 */
const dialled = (phone: string): string => phone.replace(/[^+\d]/g, "");

export function contactMenu({ contact, match }: ContactRow, membership: Membership, actions: ContactActions): Markup {
  const { name, phone } = contact;
  const entry = (action: ContactAction, icon: string, words: string, more?: Markup) =>
    actions[action] &&
    html`<button class="choice${action === "delete" && html` danger`}" data-icon="${icon}" type="button" data-do="${action}"${more}>${words}</button>`;
  // Functions, so that only the button for the current state is built. The "checking" one is
  // disabled and has no `data-do`, as there is nothing to run yet.
  const stranger = {
    checked: () => entry("invite", "contact", "Пригласить в QUILBA"),
    checking: () => html`<button class="choice" data-icon="contact" type="button" disabled>Проверяем QUILBA…</button>`,
    unknown: () => entry("recheck", "refresh", "Проверить QUILBA"),
  };
  // A match outweighs `membership`: a member already known keeps the member actions while a new
  // check runs.
  return html`${entry("edit", "edit", "Изменить")}
    ${entry("share", "share", "Поделиться")}
    ${entry("delete", "trash", "Удалить")}
    ${!match && stranger[membership]()}
    ${
      phone &&
      html`<a class="choice" data-icon="sim" href="tel:${dialled(phone)}">Позвонить</a>
        <a class="choice" data-icon="sms" href="sms:${dialled(phone)}">Написать SMS</a>`
    }
    ${
      match &&
      html`${entry("write", "chats", "QUILBA · Написать", html` aria-label="QUILBA · Написать участнику ${name}"`)}
        ${entry("audioCall", "call", "Аудиозвонок")}
        ${entry("videoCall", "video", "Видеозвонок")}
        ${entry("sendVideo", "photo", "Отправить видео")}`
    }`;
}
