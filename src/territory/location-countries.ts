import { textOf } from "../kit/records";
import { foldText } from "../kit/search-text";

/** The countries that place fields suggest, by their codes. Any other country can be typed. */
const countries = {
  ru: "Россия",
  by: "Беларусь",
  kz: "Казахстан",
  kg: "Кыргызстан",
  am: "Армения",
  az: "Азербайджан",
  ge: "Грузия",
  uz: "Узбекистан",
  tj: "Таджикистан",
  tr: "Турция",
  ae: "ОАЭ",
  cn: "Китай",
  in: "Индия",
  th: "Таиланд",
  de: "Германия",
  fr: "Франция",
  it: "Италия",
  es: "Испания",
  gb: "Великобритания",
  us: "США",
  ca: "Канада",
  ua: "Украина",
  md: "Молдова",
  il: "Израиль",
};

export type CountryCode = keyof typeof countries;

export const countryNames: readonly string[] = Object.values(countries);

/** A name for comparison: case doesn't matter, and "ё" equals "е". */
export const plainName = (name: unknown): string => foldText(textOf(name)).trim();

const codes = new Map([
  ...Object.entries(countries).map(([code, name]) => [plainName(name), code] as const),
  ...([
    ["russia", "ru"],
    ["russian federation", "ru"],
    ["belarus", "by"],
    ["kazakhstan", "kz"],
  ] as const),
]);

/** The code of a country by its name, or "" when it is unknown. */
export const countryCode = (name: unknown): string => codes.get(plainName(name)) ?? "";

const namesInRussian = new Intl.DisplayNames("ru", { type: "region", fallback: "none" });

/** The name that the fields use for a country. Everybody stores the same name, so a search finds all entries. */
export function countryName(code: string, itsOwn = ""): string {
  const known = code.toLowerCase();
  if (known in countries) return countries[known as CountryCode];
  return (/^[a-z]{2}$/.test(known) && namesInRussian.of(known.toUpperCase())) || itsOwn;
}

/** The country that limits a search; "весь мир" limits nothing. */
export const limitingCountry = (country: string): string => (plainName(country) === "весь мир" ? "" : country.trim());
