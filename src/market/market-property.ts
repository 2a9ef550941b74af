import { choiceField } from "../forms/choice-field";
import type { Markup } from "../kit/html";
import type { Listing } from "../model/listing";

/** Rules for listings of flats and houses: who places them, and that nobody is turned away for his origin. */

export const propertyRoles = [
  ["unspecified", "Не указано"],
  ["owner", "Собственник"],
  ["agent", "Риелтор"],
  ["representative", "Представитель"],
] as const;

export const propertyRoleField = (value = "unspecified"): Markup =>
  choiceField("Кто размещает объект", "property_role", propertyRoles, value);

const origin = `(?:${[
  "русск",
  "славян",
  "кавказ",
  "таджик",
  "узбек",
  "армян",
  "азербайджан",
  "кыргыз",
  "киргиз",
  "казах",
  "китайц",
  "евре",
  "украин",
  "белорус",
  "цыган",
  "африкан",
  "араб",
  "индийц",
  "грузин",
  "молдаван",
  "татар",
  "башкир",
  "чечен",
  "дагестан",
  "иностранц",
].join("|")})`;

const refusals = [
  `(?:только|исключительно|лишь|строго) (?:для |людям |лицам |гражданам )?${origin}`,
  `без ${origin}`,
  `${origin}[^ ]* (?:не беспокоить|не звонить|не рассматриваем|не заселяем)`,
  "лиц славянской внешности",
].map((pattern) => new RegExp(pattern));

/** Searched within one phrase: "Сдаю дом. Татарстан, Лаишево" only names a place. */
const letting = new RegExp(`(?:не сда(?:ем|вать)|сда(?:м|ю|ется)) (?:жилье |квартиру |дом )?${origin}`);

/** Words with one blank between them, and "|" where a phrase ends. */
const phrasesOf = (text: string): string =>
  text
    .normalize("NFKC")
    .toLocaleLowerCase("ru")
    .replace(/ё/g, "е")
    .replace(/[\u200b-\u200f\ufeff]/g, "")
    .replace(/[^\p{L}\p{N}]+/gu, (between) => (/[.,\n\r]/.test(between) ? "|" : " "));

export type HousingText = Pick<Listing, "category"> & Partial<Pick<Listing, "title" | "body" | "promotion_text">>;

/** The sentence about a text that turns people away for their origin; empty when it doesn't. */
export function housingTextIssue({ category, title = "", body = "", promotion_text = "" }: HousingText): string {
  if (category !== "Недвижимость") return "";
  const phrases = phrasesOf([title, body, promotion_text].join("\n"));
  const words = phrases.replace(/\|/g, " ");
  return letting.test(phrases) || refusals.some((pattern) => pattern.test(words))
    ? "Уберите ограничения по национальности или происхождению. Опишите объект, число гостей, сроки, залог и правила проживания."
    : "";
}
