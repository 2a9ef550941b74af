/*
 * Turns organisation records into markup, without binding events or sending requests. Buttons and
 * forms carry what they act on in ids and data attributes such as `data-open` or `data-business`,
 * so those names and the field names are a contract with whatever handles them. Small helpers draw
 * single rows and forms; those that need the organisation's id as well take it first and return
 * the function for `map`. The two exported functions put these pieces together, and in the second
 * one the person's role decides which of them appear.
 */
import { html, type Markup } from "../kit/html";
import {
  type BeautyBranch,
  type BeautyOrganisation,
  type BeautyStaffMember,
  labelOf,
  type OrganisationDetails,
  type OrganisationService,
} from "./organisation-records";

/** The two screens of the cabinet: all organisations of a person, and one of them. */

const dot = html`<i> · </i>`;
/**
 * An empty list gives the sentence `none` instead of rows. The form follows in either case, so an
 * owner without branches sees that sentence and, right below it, the form that adds the first one.
 */
const lines = (rows: readonly Markup[], none: string, form: Markup | false = false) => html`
  <div class="lines joined">${rows.length > 0 ? rows : html`<p>${none}</p>`}${form}</div>`;

const organisationLine = ({ id, title, role }: BeautyOrganisation) =>
  html`<p><button type="button" data-open="${id}">${title}</button>${dot}${labelOf(role)}</p>`;

/**
 * The buttons read the same on every card, so `aria-describedby` ties them to the heading with the
 * organisation's title. Declining uses `data-leave`, the same attribute as leaving an organisation
 * that one belongs to.
 */
const invitationCard = ({ id, title, role }: BeautyOrganisation) => html`
  <article class="card"><h3 id="invitation-${id}">${title}</h3><p>${labelOf(role)}</p><div class="card-actions">
    <button class="primary" type="button" data-accept="${id}" aria-describedby="invitation-${id}">Принять</button>
    <button class="secondary" type="button" data-leave="${id}" aria-describedby="invitation-${id}">Отклонить</button></div></article>`;

/**
 * Invitations are cards of their own and go without the frame of `lines`, which is called here
 * with no rows just to show the sentence for an empty list. The form for a new organisation has no
 * `data-business`, since there is no id yet.
 */
export const overview = (
  organisations: readonly BeautyOrganisation[],
  invitations: readonly BeautyOrganisation[],
): Markup => html`
  <section><h2>Мои организации</h2>${lines(organisations.map(organisationLine), "Организаций пока нет.")}</section>
  <section><h2>Приглашения</h2>${invitations.length > 0 ? invitations.map(invitationCard) : lines([], "Приглашений нет.")}</section>
  <section><h2>Создать организацию</h2>
    <form id="create" class="card" data-once>
      <p>Кабинет доступен компании, студии и частному мастеру без ООО или ИП. Укажите название, имя или псевдоним.</p>
      <label>Название<input name="title" required maxlength="120" autocomplete="off"></label>
      <button class="secondary">Создать</button></form></section>`;

const branchLine = ({ title, address }: BeautyBranch) => html`<p><b>${title}</b>${address}</p>`;

const branchForm = (business: string) => html`
  <form id="branch" data-business="${business}" data-once>
    <label>Название филиала<input name="title" required maxlength="120" autocomplete="off"></label>
    <label>Адрес<input name="address" required maxlength="500" autocomplete="off"></label>
    <button class="secondary">Добавить филиал</button></form>`;

/**
 * The button holds all that is needed to open the room: organisation, service and title. A service
 * that isn't active keeps its row and its button; only the wording of its state differs.
 */
const serviceLine =
  (business: string) =>
  ({ id, title, masterName, price, minutes, isActive }: OrganisationService) =>
    html`
  <p><b id="service-${id}">${title}</b>${dot}${masterName} · ${price} ₽ · ${minutes} мин · ${isActive ? "Активна" : "Доступ мастера отозван"}<button class="text-button" type="button" data-room-in="${business}" data-service="${id}" data-title="${title}" aria-describedby="service-${id}">Кабинет услуги</button></p>`;

/**
 * The room select and the submit button start disabled, with a loading text as the only option.
 * Until both are enabled the form can't be submitted, not even with Enter, and a disabled select
 * is left out of the form's data. The branch is required too: with no branches its select has no
 * option and fails the browser's validation, so a branch has to exist before a service. A price of
 * 0 is allowed.
 */
const serviceForm = (business: string, branches: readonly BeautyBranch[]) => html`
  <form id="businessService" data-business="${business}" data-once>
    <label>Название услуги<input name="title" required maxlength="120" autocomplete="off"></label>
    <label class="half">Ник мастера<input name="nickname" required maxlength="31" placeholder="@nickname" autocomplete="off" autocapitalize="none" spellcheck="false"></label>
    <label class="half">Филиал<select name="branch" required autocomplete="off">${branches.map(({ id, title }) => html`<option value="${id}">${title}</option>`)}</select></label>
    <label class="half">Цена, ₽<input name="price" type="number" required min="0" max="10000000" step="1" autocomplete="off"></label>
    <label class="half">Длительность, минут<input name="duration" type="number" required min="5" max="480" step="1" autocomplete="off"></label>
    <label>Кабинет услуги<select name="room" disabled autocomplete="off"><option value="">Загрузка кабинетов…</option></select></label>
    <p class="hint" data-room-state role="status"></p>
    <button class="secondary" disabled>Добавить услугу мастеру</button></form>`;

const memberLine =
  (business: string) =>
  ({ peer, name, nickname, role, status }: BeautyStaffMember) => {
    // Access can be revoked from someone who works here or is still invited. With any other status
    // the row stays, without the button.
    const mayWork = status === "pending" || status === "active";
    // The label falls back from the name to the nickname, then to a general word. The check of
    // `nickname` keeps an empty one from being shown as a bare "@".
    return html`<p><b id="member-${peer}">${name || (nickname && `@${nickname}`) || "Пользователь"}</b>${dot}${labelOf(role)} · ${labelOf(status)}${mayWork && html`<button class="text-button danger" type="button" data-revoke="${peer}" data-business="${business}" aria-describedby="member-${peer}">Отозвать доступ</button>`}</p>`;
  };

const inviteForm = (business: string) => html`
  <form id="invite" data-business="${business}" data-once>
    <label class="half">Ник сотрудника<input name="nickname" required maxlength="31" placeholder="@nickname" autocomplete="off" autocapitalize="none" spellcheck="false"></label>
    <label class="half">Роль<select name="role" autocomplete="off"><option value="master">Мастер</option><option value="manager">Администратор</option></select></label>
    <button class="secondary">Пригласить</button>
    <p class="hint">Сотрудник получит доступ после принятия приглашения. Менять состав сотрудников и филиалы сейчас может только владелец.</p></form>`;

/**
 * An owner gets the forms, the services and the staff; everybody else sees the branches without a
 * form and a button to leave. The CRM link is hidden from masters alone, while the stock link is
 * there for every role.
 */
export function organisation({ id, title, role, branches, services, members }: OrganisationDetails): Markup {
  const isOwner = role === "owner";
  // For the query of the two links only: an id like "a&b" becomes "a%26b" and stays one parameter.
  // Forms and buttons get the plain `id`, so that what is read back from their data attributes
  // needs no decoding.
  const business = encodeURIComponent(id);
  return html`
    <header class="intro"><button class="text-button" type="button" data-icon="back" data-all>Все организации</button>
      <h2 id="organisation">${title}</h2><p>Ваш доступ: ${labelOf(role)}</p>
      ${role !== "master" && html`<a class="text-button" href="/beauty-crm.html?business=${business}">CRM · журнал и клиенты</a>`}
      <a class="text-button" href="/beauty-stock.html?business=${business}">Склад · товары и расходники</a></header>
    <section><h2>Филиалы</h2>${lines(branches.map(branchLine), "Филиалов пока нет.", isOwner && branchForm(id))}</section>
    ${
      isOwner
        ? html`<section id="services"><h2>Услуги организации</h2>${lines(services.map(serviceLine(id)), "Услуг пока нет.", serviceForm(id, branches))}</section>
          <section><h2>Сотрудники</h2>${lines(members.map(memberLine(id)), "Сотрудников пока нет.", inviteForm(id))}</section>`
        : html`<section><button class="secondary danger" type="button" data-leave="${id}" aria-describedby="organisation">Выйти из организации</button></section>`
    }`;
}
