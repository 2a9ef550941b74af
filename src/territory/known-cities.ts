import { foldText } from "../kit/search-text";
import type { CountryCode } from "./location-countries";

/** Cities that can be chosen without a map or a network, by country. */
const cities: Partial<Record<CountryCode, string>> = {
  ru: "Москва, Санкт-Петербург, Казань, Екатеринбург, Новосибирск, Краснодар, Сочи, Уфа, Самара, Нижний Новгород, Ростов-на-Дону, Пермь",
  by: "Минск",
  kz: "Алматы, Астана",
  kg: "Бишкек",
  uz: "Ташкент",
  am: "Ереван",
  ge: "Тбилиси",
  az: "Баку",
  tr: "Стамбул",
  ae: "Дубай",
  de: "Берлин",
  fr: "Париж",
  gb: "Лондон",
  us: "Нью-Йорк",
};

const knownCities = new Map(
  Object.entries(cities).flatMap(([code, names]) => names.split(", ").map((name) => [name, code])),
);

/** The known cities whose names begin with this text. */
export const cityPrefixes = (text: string): string[] =>
  [...knownCities.keys()].filter((name) => foldText(name).startsWith(foldText(text.trim())));

/** The code of the country of a known city. */
export const countryOfCity = (name: string): string =>
  [...knownCities].find(([known]) => foldText(known) === foldText(name.trim()))?.[1] ?? "";
