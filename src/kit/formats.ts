/**
 * Times, numbers and names as texts. Times are built by hand, because the first use of `Intl.DateTimeFormat` takes 40
 * ms, on a cheap phone 150, and the chat list would wait for it at every start.
 */

const weekdays = ["воскресенье", "понедельник", "вторник", "среда", "четверг", "пятница", "суббота"];
const shortWeekdays = ["вс", "пн", "вт", "ср", "чт", "пт", "сб"];
/** In the form that follows a day: "3 января". */
export const months = "января февраля марта апреля мая июня июля августа сентября октября ноября декабря".split(" ");
const shortMonths = "янв. февр. мар. апр. мая июн. июл. авг. сент. окт. нояб. дек.".split(" ");

const twoDigits = (value: number) => String(value).padStart(2, "0");

/** "чт" */
export const weekday = (ms: number): string => shortWeekdays[new Date(ms).getDay()] ?? "";

/** "четверг" */
export const weekdayName = (ms: number): string => weekdays[new Date(ms).getDay()] ?? "";

/** "09:05" */
export function clock(ms: number): string {
  const time = new Date(ms);
  return `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
}

/** "03.01.2025" */
export function shortDate(ms: number): string {
  const day = new Date(ms);
  return `${twoDigits(day.getDate())}.${twoDigits(day.getMonth() + 1)}.${day.getFullYear()}`;
}

/** "03.01.2025, 09:05" */
export const shortDateTime = (ms: number): string => `${shortDate(ms)}, ${clock(ms)}`;

/** "3 янв., 09:05" */
export function date(ms: number): string {
  const day = new Date(ms);
  return `${day.getDate()} ${shortMonths[day.getMonth()]}, ${clock(ms)}`;
}

/** "3 янв. 2025 г., 09:05" */
export function dateWithYear(ms: number): string {
  const day = new Date(ms);
  return `${day.getDate()} ${shortMonths[day.getMonth()]} ${day.getFullYear()} г., ${clock(ms)}`;
}

/** "3 янв." for "2025-01-03", with the year unless it is this one. */
export function dayName(day: string): string {
  const ms = Date.parse(`${day}T00:00`);
  const isThisYear = new Date(ms).getFullYear() === new Date().getFullYear();
  return (isThisYear ? date(ms) : dateWithYear(ms)).split(",")[0] ?? "";
}

/** "пятница, 3 января 2025 г. в 09:05" */
export function fullDate(ms: number): string {
  const day = new Date(ms);
  const [name, month] = [weekdays[day.getDay()], months[day.getMonth()]];
  return `${name}, ${day.getDate()} ${month} ${day.getFullYear()} г. в ${clock(ms)}`;
}

/** The forms of a noun after 1, after 2 to 4, and after 5 or more. */
export type CountForms = readonly [one: string, few: string, many: string];

/** "3 сообщения" */
export function counted(count: number, [one, few, many]: CountForms): string {
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = { one, few };
  return `${count} ${forms[new Intl.PluralRules("ru-RU").select(count)] ?? many}`;
}

/** How long to wait, after "через": "41 секунду" */
export const inSeconds = (seconds: number): string => counted(seconds, ["секунду", "секунды", "секунд"]);

/** "1,5" */
export const decimal = (value: number, digits = 1): string => value.toFixed(digits).replace(".", ",");

/** The first letters of the first two words. */
export function initials(name: string): string {
  // skips quotation marks: «Колос» gives К
  const letters = name.match(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu) ?? ["?"];
  return letters.slice(0, 2).join("").toLocaleUpperCase("ru");
}

/** "20,0 МиБ" */
export const mebibytes = (bytes: number): string => `${decimal(bytes / 1024 / 1024)} МиБ`;
