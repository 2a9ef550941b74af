import { months } from "../kit/formats";
import { foldText } from "../kit/search-text";
import { withDigits } from "./spoken-numbers";

/** Reads out of a Russian sentence whether it asks for the calendar, and for which day and time. */

export interface DictationResult {
  /** The unchanged sentence. */
  text: string;
  /** The sentence, or the user, asks for the calendar or a reminder. */
  calendar: boolean;
  /** In ms, whole minutes. A day or time that the sentence doesn't name is that of now. */
  due: number;
  /** Asks the user to check a date or time that was guessed, is over or doesn't exist. Else empty. */
  warning: string;
  /** Whether the named day or time doesn't exist. */
  isImpossible: boolean;
}

/** 10:30, 10.30, 5.06, 5/6/2027, 10.03.26. The word "в" before it tells a time from a date. */
const numbers = /(?:^|\s)(в\s+)?(\d{1,2})([:./])(\d{1,2})(?:[./](\d{4}|\d\d)г?)?(?![\p{L}\d]|[:./]\d)/gu;
const shortMonths = months.map((name) => name.slice(0, 3));
/** "25 декабря", "10-го марта", "12 числа". */
const namedDay = new RegExp(
  `(?:^|\\s)(\\d{1,2})(?:-?(?:го|е))?\\s+(числа|${[...months, ...shortMonths].join("|")})(?:\\s+(\\d{4}))?(?![\\p{L}\\d])`,
  "u",
);
/** "10-го в 9", "десятого позвонить", but no "учебник пятого класса". */
const dayAlone =
  /(?:^|\s)(\d{1,2})-?го(?=\s*(?:$|[,.;!?])|\s+(?:[вкс]|до|после|утром|днем|вечером|\p{L}+(?:ть|ти|чь)(?:ся)?)(?!\p{L}))/u;
/** The weekdays in the form that follows "в", from Sunday on. */
const weekdays = ["воскресенье", "понедельник", "вторник", "среду", "четверг", "пятницу", "субботу"];
const namedWeekday = new RegExp(
  `(?:^|\\s)во?\\s+(?:(следующ|эт|ближайш)\\p{L}+\\s+)?(${weekdays.join("|")})(?!\\p{L})`,
  "u",
);
/** "через неделю", "через 3 дня", "через полчаса". */
const later =
  /(?:^|\s)через\s+(?:(\d{1,3}|пару|пол|полтора)\s*)?(минут[уы]?|час(?:а|ов)?|день|дня|дней|недел[юиь]|месяц(?:а|ев)?)(?!\p{L})/u;
const amounts: Record<string, number> = { пару: 2, пол: 0.5, полтора: 1.5 };
/** "в 7 утра", "в 9 30 вечера", "в 10" before a stop. */
const hours =
  /(?:^|\s)[вк]\s+(\d{1,2})(?:\s*(\d\d))?(?=\s*(?:(?:ч|час(?:а|ов)?|утра|вечера|вечером|дня)(?!\p{L})|$|[,;.!?)](?!\d)))/u;
/** "в 10 позвонить": an hour only where the sentence speaks of a day or a reminder. */
const bareHours = /(?:^|\s)в\s+(\d{1,2})(?:\s+(\d\d))?(?![\p{L}\d]|[:./]\d|-[\p{L}\d])/u;
const partOfDay = /^\s*(?:ч\.?\s+|час(?:а|ов)?\s+)?(утра|дня|вечера|вечером|ночи)(?!\p{L})/u;

/** What follows a number that counts or names something: "1.5 литра", "в 2 магазинах", "в 5 кабинет". */
const counted = new RegExp(
  `^\\s*(?:[%₽]|(?:${[
    "г|гр|кг|л|мл|м|см|мм|км|шт|тыс|млн|руб|грамм|кило|килограмм|литр|метр|километр|штук|тысяч|миллион|рубл|процент|градус|раз",
    "стакан|ложк|чашк|пачк|бутылк|упаковк|таблетк|порци|человек|мест|магазин|аптек|кабинет|квартир|дом|подъезд|этаж|школ|садик",
    "комнат|палат|групп|вагон|офис|корпус|ряд|зал",
  ].join("|")})(?:[аеиоуыюяьй]|ов|ев|ей|ах|ях|ам|ям)?(?!\\p{L})|\\p{L}{3,}[ая]х(?!\\p{L}))`,
  "u",
);
/** "1.5 часа" is no day. */
const duration = /^\s*(?:час|минут|сут)/;
/** "Ленина 5/2", "дом 12/1", "график 2/2". */
const beforeHouse =
  /(?:^|[\s.,])(?:ул|улиц\p{L}|просп\p{L}*|пер|переул\p{L}*|шоссе|бульвар\p{L}?|д|дом\p{L}?|кв|квартир\p{L}|корп\p{L}*|график\p{L}?|смен\p{L}|мира|\p{L}+(?:[ео]ва|ина|ая|ой|ого))[.,]?$/u;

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
    const rest = text.slice(match.index + all.length);
    // nobody writes a house as 5/02
    const isHouse = sign === "/" && !year && !second.startsWith("0") && beforeHouse.test(text.slice(0, match.index));
    if (isHouse || counted.test(rest)) continue;
    // numbers with a point between them may be a day or a time: 12.05 is a day, 15.30 can only be a time
    const canBeDay = sign !== ":" && left >= 1 && left <= 31 && right >= 1 && right <= 12;
    const canBeTime = sign !== "/" && !year && second.length === 2;
    if (canBeTime && (isAfterIn || !canBeDay)) time ??= { hour: left, minutes: right, rest };
    else if (sign !== ":" && !duration.test(rest))
      day ??= { day: left, month: right, ...(year && { year: Number(year.padStart(4, "20")) }) };
  }
  return { ...(day && { day }), ...(time && { time }) };
}

/** A day without a year or a month is the next one: "5 января" in December is in the next year. */
function readNamedDay(text: string, today: Date): Day | undefined {
  const [, day, name = "числа", year] = namedDay.exec(text) ?? dayAlone.exec(text) ?? [];
  if (!day) return undefined;
  const [thisMonth, thisDay, thisYear] = [today.getMonth() + 1, today.getDate(), today.getFullYear()];
  if (name === "числа") {
    const next = new Date(thisYear, today.getMonth() + Number(Number(day) < thisDay));
    return { day: Number(day), month: next.getMonth() + 1, year: next.getFullYear() };
  }
  const month = shortMonths.indexOf(name.slice(0, 3)) + 1;
  const isOver = month * 100 + Number(day) < thisMonth * 100 + thisDay;
  return { day: Number(day), month, year: year ? Number(year) : thisYear + Number(isOver) };
}

/** In how many days the named weekday comes: for the same day people say "today", and "next" is one of next week. */
function daysToWeekday(text: string, today: number): number {
  const [, which, name = ""] = namedWeekday.exec(text) ?? [];
  if (!name) return 0;
  const day = weekdays.indexOf(name);
  // a week begins with Monday
  return which === "следующ" ? 7 - ((today + 6) % 7) + ((day + 6) % 7) : ((day - today + 6) % 7) + 1;
}

/** Moves the date by what "через" names, and tells what is known by that. */
function goOn(date: Date, text: string): "day" | "time" | undefined {
  const [, count = "1", unit = ""] = later.exec(text) ?? [];
  if (!unit) return undefined;
  const amount = amounts[count] ?? Number(count);
  if (/^[мч](?:ин|ас)/.test(unit)) {
    date.setMinutes(date.getMinutes() + amount * (unit.startsWith("ч") ? 60 : 1));
    return "time";
  }
  if (unit.startsWith("месяц")) date.setMonth(date.getMonth() + amount);
  else date.setDate(date.getDate() + amount * (unit.startsWith("недел") ? 7 : 1));
  return "day";
}

function readHour(text: string, pattern: RegExp): Time | undefined {
  const match = pattern.exec(text);
  if (!match) return undefined;
  const [all, hour, minutes = 0] = match;
  const rest = text.slice(match.index + all.length);
  return counted.test(rest) ? undefined : { hour: Number(hour), minutes: Number(minutes), rest };
}

/** The hour from 0 to 24. The part of the day behind it decides, else an evening anywhere in the sentence. */
function fullHour({ hour, rest }: Time, words: Set<string>): number {
  const own = partOfDay.exec(rest)?.[1];
  // midnight belongs to two days: the user says which
  if (own === "ночи" && hour === 12) return 24;
  const isLate = own ? /^[дв]/.test(own) : words.has("вечера") || words.has("вечером");
  return isLate && hour < 12 ? hour + 12 : hour;
}

/** `isPlanned`: the user has chosen the calendar, whatever the sentence says. */
export function parseDictation(text: string, now: number = Date.now(), isPlanned = false): DictationResult {
  const said = withDigits(foldText(text));
  // whole words: breakfast is not tomorrow
  const words = new Set(said.match(/\p{L}+/gu));
  const calendar = isPlanned || /календар|напомни|напоминание/.test(said);
  const date = new Date(now);
  date.setSeconds(0, 0);
  const thisMinute = date.getTime();
  const daysLeft = daysToWeekday(said, date.getDay());
  let warning = "";

  const moved = goOn(date, said);
  if (words.has("послезавтра")) date.setDate(date.getDate() + 2);
  else if (words.has("завтра")) date.setDate(date.getDate() + 1);
  else if (!words.has("сегодня")) date.setDate(date.getDate() + (moved ? daysLeft % 7 : daysLeft));

  const found = readNumbers(said);
  const named = found.day ?? readNamedDay(said, date);
  if (named) {
    const { day, month, year = date.getFullYear() } = named;
    date.setFullYear(year, month - 1, day);
    if (date.getDate() !== day || date.getMonth() !== month - 1) warning = "Проверьте дату: такой день не найден.";
  }

  const isDayNamed =
    Boolean(named || moved || daysLeft) || ["сегодня", "завтра", "послезавтра"].some((word) => words.has(word));
  const time = found.time ?? readHour(said, hours) ?? (calendar || isDayNamed ? readHour(said, bareHours) : undefined);
  if (time) {
    const hour = fullHour(time, words);
    if (hour > 23 || time.minutes > 59) warning = "Проверьте время.";
    else date.setHours(hour, time.minutes);
  }

  const isImpossible = warning !== "";
  if (calendar && !warning) {
    if (!isDayNamed) warning = "Дата не названа: выбран сегодня. Проверьте время.";
    else if (date.getTime() < thisMinute) warning = "Названное время уже прошло. Проверьте дату и время.";
    else if (!time && moved !== "time") warning = "Время не названо. Проверьте время.";
  }
  return { text, calendar, due: date.getTime(), warning, isImpossible };
}
