/*
 * Draws the screen of contacts and blocked people and carries out changes to both lists. Reading
 * and changing go through the same "privacy" call: without a body it brings the lists, with one it
 * sets `active` for a person on the list named by `kind`. After a removal the screen is read and
 * drawn anew instead of being patched. Tickets keep a late answer from drawing over a screen that
 * was opened meanwhile.
 */
import type { App } from "../app/app";
import { announce } from "../kit/announce";
import { subject, wordsOf } from "../kit/dialogs";
import { fill, html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";
import { failureText } from "../kit/request-json";
import { head } from "../kit/screen-parts";

/** The reader's contacts, who see what he publishes for them, and the people he has blocked. */

interface Member {
  id: string;
  name: string;
  city: string;
}

/**
 * Tolerates a malformed answer: anything but an array gives an empty list, and a field that isn't
 * a string becomes "". So `{ id: "boris", name: 5 }` is shown as boris with an empty name and
 * city.
 */
function readMembers(value: unknown): Member[] {
  if (!Array.isArray(value)) return [];
  const text = (field: unknown) => (typeof field === "string" ? field : "");
  return value.filter(isRecord).map((row) => ({ id: text(row.id), name: text(row.name), city: text(row.city) }));
}

/**
 * The buttons read the same on every card, so `aria-describedby` points to the heading to tell
 * whom they concern. The id has another prefix than in `blockCard`, which keeps the two apart when
 * one person is in both lists.
 */
const contactCard = ({
  id,
  name,
  city,
}: Member): Markup => html`<article class="card"><h3 id="member-${id}">${name}</h3><p>${city}</p>
  <div class="text-actions"><button class="text-button" type="button" data-privacy-remove="contacts" data-user="${id}" aria-describedby="member-${id}">Убрать из контактов</button>
    <button class="text-button danger" type="button" data-block="${id}" aria-describedby="member-${id}">Заблокировать</button></div></article>`;

const blockCard = ({ id, name }: Member): Markup => html`<article class="card"><h3 id="blocked-${id}">${name}</h3>
  <div class="text-actions"><button class="text-button" type="button" data-privacy-remove="blocks" data-user="${id}" aria-describedby="blocked-${id}">Разблокировать</button></div></article>`;

const section = (title: string, cards: Markup[], nobody: string): Markup =>
  html`<h2 class="section-title">${title}</h2>${cards.length > 0 ? html`<div class="cards">${cards}</div>` : html`<p class="lead">${nobody}</p>`}`;

export function openSection(app: App) {
  async function privacy(): Promise<void> {
    // Taken before the request: a ticket taken after the answer couldn't tell that the reader has
    // gone elsewhere meanwhile.
    const ticket = app.takeTicket();
    const lists = await app.api("privacy");
    if (!ticket.isCurrent()) return;
    if (!isRecord(lists)) throw new Error("Не удалось загрузить данные");
    fill(
      app.main,
      html`${head("Конфиденци\u00ADальность")}
        <p class="lead">Публикации «Мои контакты» увидят только люди, которых вы добавили ниже. Блокировка действует в обе стороны: профиль, публикации, объявления и личный чат скрываются.</p>
        ${section("Мои контакты", readMembers(lists.contacts).map(contactCard), "Пока нет контактов. Добавьте их через раздел «Люди».")}
        ${section("Заблокированные", readMembers(lists.blocks).map(blockCard), "Нет заблокированных")}
        <button class="primary" type="button" data-route="people">Найти людей</button>`,
    );
  }

  /** Takes somebody off one of the lists. */
  async function removeMember(kind: string, { dataset }: HTMLButtonElement): Promise<void> {
    // Covers only the change; `privacy` takes a ticket of its own for reading the lists again.
    // When the change fails, the error goes to the caller and the screen stays as it was.
    const ticket = app.takeTicket();
    await app.api("privacy", { kind, peer: dataset.user, active: false });
    if (ticket.isCurrent()) await privacy();
  }

  // Draws nothing, so it needs no ticket: the notice appears on whatever screen the reader is by
  // then.
  async function addContact(peer: string): Promise<void> {
    await app.api("privacy", { kind: "contacts", peer, active: true });
    app.notice("Участник добавлен в ваши контакты");
  }

  /** Asks first: a block hides much, in both directions. */
  function blockPerson(peer: string, button: HTMLButtonElement): void {
    const { chats, messages } = app.state;
    // A name for the dialog when the button yields no words: first from the chat with this person,
    // then from a loaded message of his. Without one the dialog asks with no name in it.
    const known = chats.find((row) => row.peer === peer)?.name ?? messages.find(({ sender }) => sender === peer)?.name;
    const name = wordsOf(button) || known;
    const dialog = app.modal(
      "Заблокировать пользователя?",
      html`${name && subject(name)}<p>Пользователь перестанет видеть ваши объявления и публикации, а личная переписка станет недоступна. Ранее сделанные снимки экрана и полученные копии это не удалит.</p>
        <div class="dialog-actions"><button id="confirmBlock" class="primary danger" type="button">Заблокировать</button></div>`,
    );
    const confirm = dialog.querySelector<HTMLButtonElement>("#confirmBlock");
    if (!confirm) return;
    // The block is sent only from here, so closing the dialog changes nothing.
    confirm.onclick = async () => {
      try {
        await app.api("privacy", { kind: "blocks", peer, active: true });
        // The dialog may have been closed or replaced while the request ran.
        if (confirm.isConnected) dialog.close();
        // Read again after the answer, since the reader may have moved on while the dialog was
        // open. With chat "c1" open and the row `{ id: "c1", peer: "boris" }`, blocking boris
        // gives `openList` true; a group row without that peer gives false.
        const { route, chat, chats } = app.state;
        // the private chat with him is closed now and makes room for the list; a common group stays open
        const openList = chats.some((row) => row.id === chat && row.peer === peer);
        await app.route(route, { openList });
        app.notice("Пользователь заблокирован");
        // the next preparation deletes what the device has of him: it runs at once, before the connection may break
        announce(window, "quilba-offline-prepare", { owner: app.getOwner() });
      } catch (error) {
        // A refused request gets here before `close`, so the dialog stays open and the button can
        // be pressed again.
        app.notice(failureText(error));
      }
    };
  }

  return { screens: { privacy }, actions: { contact: addContact, block: blockPerson, privacyRemove: removeMember } };
}
