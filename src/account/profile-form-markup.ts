/*
 * Turns a profile, which may be partial, the public identity and the contacts into the markup of
 * the profile form. The small helpers draw the pieces that repeat, and profileForm sets them
 * together in the order in which the reader meets them. Names, ids and data attributes are the
 * contract with profile-form.ts, which finds its fields by them, fills the empty box for
 * territories and brings the form to life. Values are put in through the html template, so a
 * contact's name with tags in it stays text.
 */
import type { OwnProfile } from "../app/app";
import { contactFields } from "../forms/contact-fields";
import { fold } from "../forms/fold";
import { html, type Markup } from "../kit/html";
import { allRoles, courierWays, type invitePolicies, type phoneVisibilities } from "../model/profile-fields";
import { readInvited, readRoles } from "./own-profile";
import { countryList } from "./territory-rows";

export interface PublicIdentity {
  /** Without "@". */
  nickname: string;
  /**
   * A key of visibilityNames. With another value no option is marked, and the browser shows the
   * first one, «Никому — только ник».
   */
  phone_visibility: string;
  /** The confirmed number, or empty. */
  phone: string;
}

export interface Contact {
  /**
   * Sent as the value of this person's box in invite_allow, and compared with the stored ids as a
   * string.
   */
  id: string;
  name: string;
}

type Choices = readonly (readonly [value: string, label: string])[];

/**
 * The order of the keys is the order of the options in the list.
 */
const visibilityNames: Record<(typeof phoneVisibilities)[number], string> = {
  none: "Никому — только ник",
  contacts: "Моим контактам",
  all: "Всем участникам QUILBA",
};
const policyNames: Record<(typeof invitePolicies)[number], string> = {
  contacts: "Только мои контакты",
  all: "Все пользователи",
  selected: "Только выбранные люди",
  none: "Никто",
};
/**
 * The empty value stands first, so a profile without a way of delivery shows «Не выбран» and sends
 * an empty string.
 */
const couriers: Choices = [["", "Не выбран"], ...courierWays.map((way) => [way, way] as const)];

/**
 * A current value that isn't among the choices marks nothing; the browser then falls back on the
 * first option.
 */
const optionsOf = (choices: Choices, current = ""): Markup =>
  html`${choices.map(([value, label]) => html`<option value="${value}"${value === current && html` selected`}>${label}</option>`)}`;

/**
 * Boxes of one group share a name and differ in value, so whoever reads the form has to collect
 * the checked ones.
 */
const box = (name: string, value: string, label: string, isChecked: boolean): Markup =>
  html`<label><input name="${name}" type="checkbox" value="${value}"${isChecked && html` checked`}><span>${label}</span></label>`;

/**
 * The pattern takes one letter and 2 to 29 further signs, so 3 to 30; an "@" in front makes 31,
 * which is the maxlength. The "@" is added to a stored nickname only, so without one the field is
 * empty and shows its placeholder.
 */
const identityFields = ({ nickname, phone_visibility, phone }: PublicIdentity): Markup => html`
  <label>Уникальный ник<input name="nickname" autocomplete="off" required pattern="@?[A-Za-z][A-Za-z0-9_]{2,29}" maxlength="31" autocapitalize="none" spellcheck="false" title="Ник: 3–30 латинских букв, цифр или _. Первая — буква. Можно вводить с @ или без него." placeholder="например, @anna_k" value="${nickname && `@${nickname}`}"></label>
  ${fold(
    "Ник и видимость телефона",
    html`<p class="hint">Вас можно найти по @нику при входе по почте или телефону. Ник виден участникам QUILBA. Почта для входа не публикуется.</p>
  <label>Кому показывать подтверждённый телефон<select name="phone_visibility">${optionsOf(Object.entries(visibilityNames), phone_visibility)}</select></label>
  <p class="hint">${phone ? `Подтверждённый телефон: ${phone}` : "Телефон не подтверждён. Добавьте его в разделе «Вход и безопасность», если хотите делиться номером."}</p>
  <button class="secondary" type="button" data-share-my-nick>Скопировать мой ник</button>`,
  )}`;

/**
 * The boxes are drawn whatever the policy is, and a missing or empty policy counts as «contacts».
 */
const inviteFields = (p: Partial<OwnProfile>, contacts: Contact[]): Markup => {
  const invited = readInvited(p);
  return html`<fieldset><legend>Кто может приглашать меня в группы и сообщества</legend>
  <label>Кто может приглашать<select name="invite_policy" aria-label="Кто может приглашать">${optionsOf(Object.entries(policyNames), p.invite_policy || "contacts")}</select></label>
  <div id="inviteChoices">${
    contacts.length > 0
      ? contacts.map(({ id, name }) => box("invite_allow", id, name, invited.includes(id)))
      : html`<p class="hint">Добавьте людей в контакты через раздел «Люди», затем выберите их здесь.</p>`
  }</div>
  <p class="hint">Даже разрешённое приглашение требует вашего принятия. Самостоятельно подавать заявки можно при любом выборе.</p></fieldset>`;
};

/**
 * The form of the reader's own profile. Photo and caption are added on top, the territories into their rows. A part that is
 * null couldn't be read, and is left out. Whoever is new sees what he needs without a search: photo, nickname, name, city.
 */
export const profileForm = (
  p: Partial<OwnProfile>,
  identity: PublicIdentity | null,
  contacts: Contact[] | null,
): Markup => {
  // Without stored roles «Клиент» comes ticked, so a newcomer can save without opening this fold.
  const chosen = readRoles(p);
  const roleFields = html`
    <p class="hint">Один аккаунт — несколько занятий и городов. Почта для входа и резервные контакты — в разделе «Вход и безопасность».</p>
    ${allRoles.map((role) => box("roles", role, role, chosen.includes(role)))}
    <p class="hint">«Компания» — категория профиля. Проверка ИНН и доступы сотрудников пока не подключены.</p>`;
  // An empty list of contacts still draws the invitations, with a hint in place of the boxes; null
  // leaves the whole part out.
  const reachFields = html`${contactFields(p)}
    <button class="secondary" type="button" data-communication-peer="*">Звонки и голосовые — общие настройки</button>
    ${contacts && inviteFields(p, contacts)}`;
  const workFields = html`
    <label>Способ доставки для роли «Курьер»<select name="courier">${optionsOf(couriers, p.courier)}</select></label>
    <label>О себе / какую работу беру<textarea name="bio" autocomplete="off" maxlength="1000" rows="4">${p.bio}</textarea></label>`;
  // The dating part starts hidden and disabled, and a disabled fieldset keeps its box out of what
  // is sent. That box is drawn unticked whatever the profile says.
  return html`<form id="profileForm">
  ${identity && identityFields(identity)}
  <label>Имя / название<input name="name" required maxlength="100" autocomplete="name" value="${p.name}"></label>
  ${fold("Мои роли — можно выбрать несколько", roleFields)}
  <fieldset id="datingConsent" hidden disabled><legend>Знакомства · 18+</legend>
    ${box("dating_consent", "on", "Создать пустую отдельную анкету знакомств", false)}
    <p class="hint">Не переносим имя, телефон, фото и другие сведения. Вход — по отдельному PIN. Анкета пока не публикуется.</p></fieldset>
  <div id="territoryRows"></div>${countryList()}
  <button id="addTerritory" class="secondary" type="button"><span class="glyph">＋ </span>Добавить город / территорию</button>
  <p class="hint">Территории работы необязательны. Можно оставить все выключенными или убрать их. До 20 территорий; первая активная — основная. Пустой список районов означает весь город. Координаты не показываются другим участникам.</p>
  ${fold("Связь и приглашения", reachFields)}
  ${fold("О себе и доставка", workFields)}
  <p class="form-error" role="alert"></p>
  <button type="submit">Сохранить профиль</button></form>`;
};
