import { choiceField } from "../forms/choice-field";
import { html, type Markup } from "../kit/html";
import { listingLengths } from "../model/listing";

/** Fields of an offer of a supplier: whom it is for, its group of goods, and its promotion. */

/** The first ones are `beautyAudienceIds`: offers for them also stand in "Lumessa". */
export const audienceChoices = [
  ["private_beauty", "Частные мастера бьюти-сферы"],
  ["cosmetologists", "Косметологи"],
  ["salons", "Салоны красоты"],
  ["clinics", "Косметологические клиники"],
  ["doctors", "Врачи и медицинские центры"],
  ["hair", "Парикмахеры и барберы"],
  ["nails", "Мастера маникюра и педикюра"],
  ["lashes", "Бровисты и лешмейкеры"],
  ["makeup", "Визажисты"],
  ["spa", "SPA и массажные кабинеты"],
  ["beauty_training", "Обучение в бьюти-сфере"],
  ["photographers", "Фотографы и видеографы"],
  ["education", "Образование и учебные центры"],
  ["horeca", "HoReCa: рестораны, кафе и столовые"],
  ["hotels", "Гостиницы и гостевые дома"],
  ["retail", "Магазины и торговля"],
  ["offices", "Офисы и компании"],
  ["fitness", "Фитнес и спорт"],
  ["construction", "Строительство и ремонт"],
  ["industry", "Производство"],
  ["auto", "Автосервисы и транспорт"],
  ["logistics", "Доставка и логистика"],
  ["realestate", "Недвижимость"],
  ["events", "Мероприятия"],
  ["it", "IT и связь"],
  ["cleaning", "Клининг"],
  ["agriculture", "Сельское хозяйство"],
  ["vets", "Ветеринария и зообизнес"],
  ["households", "Частные покупатели"],
  ["other", "Другая аудитория"],
] as const;

export const productGroups = [
  ["general", "Товары и предложения"],
  ["consumables", "Расходники"],
  ["preparations", "Препараты и косметические средства"],
  ["equipment", "Оборудование"],
  ["rental", "Аренда"],
  ["training", "Обучение"],
] as const;

const isAudience = (id: unknown): id is string => audienceChoices.some(([known]) => known === id);

/** The audiences without doubles, in the order of first appearance. Fails with a sentence. */
export function validatedAudiences(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > audienceChoices.length || !value.every(isAudience))
    throw new Error("Выберите аудиторию из списка");
  return [...new Set(value)];
}

const summary = (count: number): string => `Выбрать аудиторию · ${count}`;

export const audienceFields = (
  audiences: readonly string[] = [],
  productGroup = "general",
  promotionText = "",
): Markup => html`<fieldset><legend>Для кого это предложение?</legend>
    <p class="hint">Можно выбрать несколько. Без отметок — только «Rozo-vozide». Бьюти и клиники дополнительно появятся в Beauty → «Заказать».</p>
    <details class="choices"><summary data-audience-count>${summary(audiences.length)}</summary><div>${audienceChoices.map(
      ([id, title]) =>
        html`<label><input type="checkbox" name="audiences" value="${id}"${audiences.includes(id) && html` checked`}><span>${title}</span></label>`,
    )}</div></details></fieldset>
  ${choiceField("Раздел товара", "product_group", productGroups, productGroup)}
  <label>Акция поставщика (необязательно)<input name="promotion_text" maxlength="${listingLengths.promotion_text}" autocomplete="off" placeholder="Например: скидка на набор расходников до 20 октября" value="${promotionText}"></label>`;

/** Reads the boxes themselves, because a form that is locked has no values. */
export const checkedAudiences = (form: HTMLFormElement): string[] =>
  [...form.querySelectorAll<HTMLInputElement>('[name="audiences"]:checked')].map(({ value }) => value);

/** Keeps the number of ticked boxes in the summary. Answers with a function that counts again after a script has ticked. */
export function bindAudienceFields(form: HTMLFormElement): () => void {
  const line = form.querySelector("[data-audience-count]");
  const countTicked = () => {
    const text = summary(checkedAudiences(form).length);
    if (line && line.textContent !== text) line.textContent = text;
  };
  form.addEventListener("change", countTicked);
  countTicked();
  return countTicked;
}
