import { months } from "../kit/formats";

/** Reads out of a Russian sentence whether it asks for the calendar, and for which day and time. */

export interface DictationResult {
  /** The unchanged sentence. */
  text: string;
  /** The sentence asks for the calendar or a reminder. */
  calendar: boolean;
  /** In ms, whole minutes. A day or time that the sentence doesn't name is that of now. */
  due: number;
  /** Asks the user to check the date or the time, or is empty. */
  warning: string;
}

/** 10:30, 10.30, 5.06, 5/6/2027. The word "в" before it tells a time from a date. */
const numbers = /(?:^|\s)(в\s+)?(\d{1,2})([:./])(\d{1,2})(?:[./](\d{4}))?(?![\p{L}\d]|[:./]\d)/gu;
/** "25 декабря", as a recogniser writes what was said. */
const namedDay = new RegExp(`(?:^|\\s)(\\d{1,2})\\s+(${months.join("|")})(?:\\s+(\\d{4}))?(?![\\p{L}\\d])`, "u");
/** The weekdays in the form that follows "в", from Sunday on. */
const weekdays = ["воскресенье", "понедельник", "вторник", "среду", "четверг", "пятницу", "субботу"];
const namedWeekday = new RegExp(`(?:^|\\s)во?\\s+(${weekdays.join("|")})(?!\\p{L})`, "u");
/** "через неделю", "через 3 дня": a day is meant, but not read. */
const unreadDay = /(?:^|\s)через\s+(?:\S+\s+)?(?:день|дня|дней|недел|месяц|год)/;
/** "в 7 утра", "в 9 30 вечера", "в 10" before a stop. */
const hours =
  /(?:^|\s)в\s+(\d{1,2})(?:\s*(\d\d))?(?=\s*(?:(?:час(?:а|ов)?|утра|вечера|вечером|дня)(?!\p{L})|$|[,;.!?)](?!\d)))/u;
/** "в 10 позвонить": an hour only where the sentence speaks of a day or a reminder. */
const bareHours = /(?:^|\s)в\s+(\d{1,2})(?:\s+(\d\d))?(?![\p{L}\d]|[:./]\d|-\p{L})/u;
const partOfDay = /^\s*(?:час(?:а|ов)?\s+)?(утра|дня|вечера|вечером|ночи)(?!\p{L})/u;

interface Time {
  hour: number;
  minutes: number;
  /** The sentence after the time. */
  rest: string;
}

interface Day {
  day: number;
  month: number;
  year?: number;
}

/** The first day and the first time that are written with a sign between their numbers. */
function readNumbers(text: string): { day?: Day; time?: Time } {
  let day: Day | undefined;
  let time: Time | undefined;
  for (const match of text.matchAll(numbers)) {
    const [all, isAfterIn, first, sign, second = "", year] = match;
    const [left, right] = [Number(first), Number(second)];
    // numbers with a point between them may be a day or a time: 12.05 is a day, 15.30 can only be a time
    const canBeDay = sign !== ":" && left >= 1 && left <= 31 && right >= 1 && right <= 12;
    const canBeTime = sign !== "/" && !year && second.length === 2;
    if (canBeTime && (isAfterIn || !canBeDay))
      time ??= { hour: left, minutes: right, rest: text.slice(match.index + all.length) };
    else if (sign !== ":") day ??= { day: left, month: right, ...(year && { year: Number(year) }) };
  }
  return { ...(day && { day }), ...(time && { time }) };
}

/** A day without a year is the next one: "5 января" in December is in the next year. */
function readNamedDay(text: string, today: Date): Day | undefined {
  const [, day, name = "", year] = namedDay.exec(text) ?? [];
  if (!day) return undefined;
  const month = months.indexOf(name) + 1;
  const isOver = month * 100 + Number(day) < (today.getMonth() + 1) * 100 + today.getDate();
  return { day: Number(day), month, year: year ? Number(year) : today.getFullYear() + Number(isOver) };
}

/** In how many days the named weekday comes, from 1 to 7: for the same day people say "today". */
function daysToWeekday(text: string, today: number): number {
  const day = weekdays.indexOf(namedWeekday.exec(text)?.[1] ?? "");
  return day < 0 ? 0 : ((day - today + 6) % 7) + 1;
}

function readHour(text: string, pattern: RegExp): Time | undefined {
  const match = pattern.exec(text);
  if (!match) return undefined;
  const [all, hour, minutes = 0] = match;
  return { hour: Number(hour), minutes: Number(minutes), rest: text.slice(match.index + all.length) };
}

/** The hour from 0 to 24. The part of the day behind it decides, else an evening anywhere in the sentence. */
function fullHour({ hour, rest }: Time, words: Set<string>): number {
  const own = partOfDay.exec(rest)?.[1];
  // midnight belongs to two days: the user says which
  if (own === "ночи" && hour === 12) return 24;
  const isLate = own ? /^[дв]/.test(own) : words.has("вечера") || words.has("вечером");
  return isLate && hour < 12 ? hour + 12 : hour;
}

export function parseDictation(text: string, now: number = Date.now()): DictationResult {
  // "в час дня" is one o'clock: the number isn't said
  const lower = text.toLocaleLowerCase("ru").replace(/(^|\s)в час(?=\s+(?:дня|ночи)(?!\p{L}))/u, "$1в 1 час");
  // whole words: breakfast is not tomorrow
  const words = new Set(lower.match(/\p{L}+/gu));
  const calendar = /календар|напомни|напоминание/.test(lower);
  const date = new Date(now);
  const daysLeft = daysToWeekday(lower, date.getDay());
  const isDayNamed = daysLeft > 0 || ["сегодня", "завтра", "послезавтра"].some((word) => words.has(word));
  date.setSeconds(0, 0);
  let warning = "";

  if (words.has("послезавтра")) date.setDate(date.getDate() + 2);
  else if (words.has("завтра")) date.setDate(date.getDate() + 1);
  else if (!words.has("сегодня")) date.setDate(date.getDate() + daysLeft);

  const found = readNumbers(lower);
  const named = found.day ?? readNamedDay(lower, date);
  if (named) {
    const { day, month, year = date.getFullYear() } = named;
    date.setFullYear(year, month - 1, day);
    if (date.getDate() !== day || date.getMonth() !== month - 1) warning = "Проверьте дату: такой день не найден.";
  }

  const isPlanned = calendar || isDayNamed || named !== undefined;
  const time = found.time ?? readHour(lower, hours) ?? (isPlanned ? readHour(lower, bareHours) : undefined);
  if (time) {
    const hour = fullHour(time, words);
    if (hour > 23 || time.minutes > 59) warning = "Проверьте время.";
    else date.setHours(hour, time.minutes);
  }

  if (calendar && !named && !isDayNamed && (!time || unreadDay.test(lower)))
    warning = "Дата не названа: выбран сегодня. Проверьте время.";
  return { text, calendar, due: date.getTime(), warning };
}
