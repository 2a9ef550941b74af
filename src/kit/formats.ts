/** How the app writes numbers, times and names. */

const moneyFormat = new Intl.NumberFormat("ru-RU");
const dateFormat = new Intl.DateTimeFormat("ru-RU", {
  day: "numeric",
  month: "short",
  hour: "2-digit",
  minute: "2-digit",
});

export const money = (rubles: number): string => `${moneyFormat.format(rubles)} ₽`;

export const date = (ms: number): string => dateFormat.format(ms);

/** The first letters of the first two words. */
export function initials(name: string): string {
  // a quotation mark is no letter: «Колос» gives К
  const letters = name.match(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu) ?? ["?"];
  return letters.slice(0, 2).join("").toLocaleUpperCase("ru");
}

/** The value of a date-time field: local wall-clock time. */
export function localDateInput(ms: number | null | undefined): string {
  if (!ms) return "";
  const local = ms - new Date(ms).getTimezoneOffset() * 60_000;
  return new Date(local).toISOString().slice(0, 16);
}
