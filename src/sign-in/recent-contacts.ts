import { reportFault } from "../kit/faults";
import { elementsOf, fill, html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";

/**
 * The contacts that were confirmed on this device, the newest first. They only save typing; the contact still has to
 * be confirmed.
 */

export interface RecentAccount {
  channel: string;
  contact: string;
}

const storageKey = "quilba-recent-accounts";
const most = 10;
const channels = ["email", "phone", "call", "callcheck", "telegram"];

const isRecentAccount = (value: unknown): value is RecentAccount =>
  isRecord(value) &&
  typeof value.channel === "string" &&
  channels.includes(value.channel) &&
  typeof value.contact === "string" &&
  value.contact !== "" &&
  value.contact.length <= 254 &&
  value.contact === value.contact.trim().toLowerCase();

export function recentAccounts(): RecentAccount[] {
  try {
    const list: unknown = JSON.parse(localStorage.getItem(storageKey) ?? "[]");
    return Array.isArray(list) ? list.filter(isRecentAccount).slice(0, most) : [];
  } catch (error) {
    reportFault(error);
    return [];
  }
}

function saveAccounts(list: RecentAccount[]): void {
  try {
    localStorage.setItem(storageKey, JSON.stringify(list.slice(0, most)));
  } catch (error) {
    reportFault(error);
    // without storage, the user types the contact again
  }
}

const allBut = (contact: string) => recentAccounts().filter((entry) => entry.contact !== contact);

export function rememberAccount(channel: string, typed: string): void {
  const contact = typed.trim().toLowerCase();
  saveAccounts([{ channel, contact }, ...allBut(contact)]);
}

const contactRow = ({ contact }: RecentAccount, index: number): Markup => html`<div class="recent-contact">
  <button type="button" data-choose="${index}">${contact}</button>
  <button type="button" data-forget="${contact}" aria-label="Убрать из списка: ${contact}">Убрать из списка</button></div>`;

export interface RecentContactsOptions {
  /** The contact form; the list is inserted above it. */
  start: HTMLElement;
  /** During a registration, earlier contacts aren't offered. */
  isNew: boolean;
  onChoose: (entry: RecentAccount) => void;
}

/** Returns the section with the list. */
export function mountRecentContacts({ start, isNew, onChoose }: RecentContactsOptions): HTMLElement {
  const [help, section, link] = elementsOf(html`
    <p class="hint auth-help">Сохранённый аккаунт выбирайте в списке. Для добавления другого аккаунта подтвердите его номер или почту один раз.</p>
    <section class="recent-contacts" aria-label="Контакты для входа"></section>
    <a class="auth-other" href="${isNew ? "/login?switch=1" : "/login?new=1"}">${isNew ? "Войти в существующий аккаунт" : "Создать новый аккаунт"}</a>`);
  if (!help || !section || !link) throw new Error("no place for the contacts");
  start.before(help, section, link);

  /** The list as it is shown, because another tab may have changed the stored one. */
  let list: RecentAccount[] = [];

  function drawContacts(): void {
    list = isNew ? [] : recentAccounts();
    if (!section) return;
    fill(section, list.length > 0 ? html`<h2>Ранее использованные контакты</h2>${list.map(contactRow)}` : html``);
  }

  section.onclick = ({ target }) => {
    const { choose, forget } = (target instanceof Element && target.closest("button")?.dataset) || {};
    const entry = choose === undefined ? undefined : list[Number(choose)];
    if (entry) onChoose(entry);
    if (forget === undefined) return;
    saveAccounts(allBut(forget));
    drawContacts();
  };
  drawContacts();
  return section;
}
