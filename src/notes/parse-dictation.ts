import { months } from "../kit/formats";
import { foldText } from "../kit/search-text";
import { type ClockTime, clockTime, findHour, isCounting, isVague } from "./spoken-hours";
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
const ending = "(?:-?(?:го|е|му))?";
/** "25 декабря", "10-го марта", "12 числа", "с 5 по 10 мая". */
const namedDay = new RegExp(
  `(?:^|\\s)(\\d{1,2})${ending}(?:(?:-|\\s+(?:по|до|или)\\s+)\\d{1,2}${ending})?\\s+(числ[аоу]|${[...months, ...shortMonths].join("|")})(?:\\s+(\\d{4}))?(?![\\p{L}\\d])`,
  "u",
);
/** "10-го в 9", "десятого позвонить", but no "учебник пятого класса". */
const dayAlone =
  /(?:^|\s)(\d{1,2})-?го(?=\s*(?:$|[,.;!?])|\s+(?:[вкс]|до|после|утром|днем|вечером|(?:следующего|этого)\s+месяца|\p{L}+(?:ть|ти|чь)(?:ся)?)(?!\p{L}))/u;
/** From Sunday on, in the forms that follow "в", "на", "к", "до" and "с". */
const weekdays = [
  "воскресень[еюя]",
  "понедельник[ау]?",
  "вторник[ау]?",
  "сред[уыа]|(?<!в )среде",
  "четверг[ау]?",
  "пятниц[уыае]",
  "суббот[уыае]",
];
/** "во вторник", "к пятнице"; without such a word only where a sentence begins: "пятница 18:00 врач". */
const namedWeekday = new RegExp(
  `(?:(?<!\\p{L})(?:во?|на|ко?|до|со?)\\s+|(?:^|[,.;]\\s*|напомни\\s+|календарь\\s+))(?:(следующ|эт|ближайш)\\p{L}+\\s+)?(?:${weekdays.map((name) => `(${name})`).join("|")})(?!\\p{L})`,
  "u",
);
const amount = "\\d{1,3}(?:[.,]5)?|пару|полтор[аы]|пол";
/** "через неделю", "через 3 дня", "через полчаса", "через 1 час 30 минут", "через час-полтора". */
const later = new RegExp(
  `(?:^|\\s)через\\s+(?:(${amount})((?:-|\\s+или\\s+)(?:${amount}))?(\\s+с\\s+половиной)?\\s*)?(мин(?:ут[уы]?)?|ч|час(?:а|ов|ик|ика|иков)?|день|дня|дней|сутки|недел(?:[юиь]|ьку)|месяц(?:а|ев)?|год(?:а|ик)?|лет)(?!\\p{L})(?:(-|\\s+или\\s)|\\s+(?:и\\s+)?(\\d{1,2})\\s*мин)?`,
  "u",
);
const amounts: Record<string, number> = { пару: 2, пол: 0.5, полтора: 1.5, полторы: 1.5 };
/** "напомни за час до встречи в 18:00" */
const ahead = /(?:^|\s)за\s+(?:\S+\s+)?(?:полчаса|час|мин)\p{L}*\s+до\s/u;
const vagueDay =
  /(?:следующ|эт|кон|начал|середин)\p{L}+\s+(?:недел|месяц|год)|(?:^|\s)(?:выходны[ех]|на днях|через несколько)(?!\p{L})/u;

/** "1.5 часа" is no day. */
const duration = /^\s*(?:час|минут|сут)/;
/** "Ленина 5/2", "дом 12/1", "график 2/2". */
const beforeHouse =
  /(?:^|[\s.,])(?:ул|улиц\p{L}|просп\p{L}*|пер|переул\p{L}*|шоссе|бульвар\p{L}?|д|дом\p{L}?|кв|квартир\p{L}|корп\p{L}*|график\p{L}?|смен\p{L}|мира|\p{L}+(?:[ео]ва|ина|ая|ой|ого))[.,]?$/u;

interface Day {
  day: number;
  month: number;
  year?: number;
}

/** The first day and the first time that are written with a sign between their numbers. */
function readNumbers(text: string): { day?: Day; time?: ClockTime } {
  let day: Day | undefined;
  let time: ClockTime | undefined;
  for (const match of text.matchAll(numbers)) {
    const [all, isAfterIn, first = "", sign, second = "", year] = match;
    const [left, right] = [Number(first), Number(second)];
    const [before, after] = [text.slice(0, match.index), text.slice(match.index + all.length)];
    // nobody writes a house as 5/02
    const isHouse = sign === "/" && !year && !second.startsWith("0") && beforeHouse.test(before);
    if (isHouse || (sign === "." && isCounting(`${first}.${second}`, after))) continue;
    // numbers with a point between them may be a day or a time: 12.05 is a day, 15.30 can only be a time
    const canBeDay = sign !== ":" && left >= 1 && left <= 31 && right >= 1 && right <= 12;
    const canBeTime = sign !== "/" && !year && second.length === 2;
    if (canBeTime && (isAfterIn || !canBeDay)) time ??= clockTime({ said: first, minutes: second, before, after });
    else if (sign !== ":" && !duration.test(after))
      day ??= { day: left, month: right, ...(year && { year: Number(year.padStart(4, "20")) }) };
  }
  return { ...(day && { day }), ...(time && { time }) };
}

/** A day without a year or a month is the next one: "5 января" in December is in the next year. */
function readNamedDay(text: string, today: Date): Day | undefined {
  const [, day, name = "числа", year] = namedDay.exec(text) ?? dayAlone.exec(text) ?? [];
  if (!day) return undefined;
  const [thisMonth, thisDay, thisYear] = [today.getMonth() + 1, today.getDate(), today.getFullYear()];
  if (name.startsWith("числ")) {
    const [, which] = /(следующ|эт|через )\p{L}*\s*месяц/u.exec(text) ?? [];
    const isNext = which ? which === "следующ" : Number(day) < thisDay;
    const next = new Date(thisYear, today.getMonth() + Number(isNext));
    return { day: Number(day), month: next.getMonth() + 1, year: next.getFullYear() };
  }
  const month = shortMonths.indexOf(name.slice(0, 3)) + 1;
  const isOver = /следующ\p{L}+\s+год/u.test(text) || month * 100 + Number(day) < thisMonth * 100 + thisDay;
  return { day: Number(day), month, year: year ? Number(year) : thisYear + Number(isOver) };
}

/** In how many days the named weekday comes: for the same day people say "today", and "next" is one of next week. */
function daysToWeekday(text: string, today: number): number {
  const [, which, ...names] = namedWeekday.exec(text) ?? [];
  const day = names.findIndex(Boolean);
  if (day < 0) return 0;
  // a week begins with Monday
  return which === "следующ" || /следующ\p{L}+\s+недел/u.test(text)
    ? 7 - ((today + 6) % 7) + ((day + 6) % 7)
    : ((day - today + 6) % 7) + 1;
}

/** Goes on by whole months, at most to the last day of the month. */
function addMonths(date: Date, count: number): void {
  const day = date.getDate();
  date.setMonth(date.getMonth() + count);
  if (date.getDate() !== day) date.setDate(0);
}

/** Moves the date by what "через" names, and tells what is known by that. */
function goOn(date: Date, text: string): { moved?: "day" | "time"; isUnsure?: boolean } {
  const match = later.exec(text);
  if (!match) return {};
  const [, count = "1", range, half, unit = "", longer, minutes = 0] = match;
  const value = (amounts[count] ?? Number(count.replace(",", "."))) + (half ? 0.5 : 0);
  const isRange = Boolean(range || longer);
  if (/^(?:мин|ч)/.test(unit)) {
    // "завтра в 10 напомни, что через час созвон"
    if (/завтра|(?:^|\s)в\s+\d/.test(text.slice(0, match.index))) return {};
    date.setMinutes(date.getMinutes() + value * (unit.startsWith("ч") ? 60 : 1) + Number(minutes));
    return { moved: "time", isUnsure: isRange };
  }
  const months = /^м/.test(unit) ? value : /^[гл]/.test(unit) ? value * 12 : 0;
  const days = months ? (months % 1) * 30 : value * (unit.startsWith("недел") ? 7 : 1);
  addMonths(date, Math.floor(months));
  date.setDate(date.getDate() + Math.round(days));
  return { moved: "day", isUnsure: isRange || value % 1 !== 0 };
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
  const { moved, isUnsure = false } = goOn(date, said);
  let warning = "";
  let isDayNamed = moved !== undefined;
  let time: ClockTime | undefined;

  // "через час" says everything: any other day or hour belongs to what one is reminded of
  if (moved !== "time") {
    const daysLeft = daysToWeekday(said, new Date(now).getDay());
    const near = ["сегодня", "завтра", "послезавтра"].findLastIndex((word) => words.has(word));
    date.setDate(date.getDate() + (near >= 0 ? near : moved ? daysLeft % 7 : daysLeft));

    const found = readNumbers(said);
    const named = found.day ?? readNamedDay(said, date);
    if (named) {
      const { day, month, year = date.getFullYear() } = named;
      date.setFullYear(year, month - 1, day);
      if (date.getDate() !== day || date.getMonth() !== month - 1) warning = "Проверьте дату: такой день не найден.";
    }
    isDayNamed ||= Boolean(named || daysLeft || near >= 0);

    const hour = findHour(said, calendar || isDayNamed);
    time = found.time ?? (hour && clockTime(hour));
    if (time && (time.hour > 23 || time.minutes > 59)) warning = "Проверьте время.";
    else if (time) date.setHours(time.hour, time.minutes);
  }

  const isImpossible = warning !== "";
  if (calendar && !warning) {
    if (!isDayNamed)
      warning = vagueDay.test(said)
        ? "День не распознан: выбран сегодня. Проверьте дату и время."
        : "Дата не названа: выбран сегодня. Проверьте время.";
    else if (date.getTime() < thisMinute) warning = "Названное время уже прошло. Проверьте дату и время.";
    else if (!time && moved !== "time")
      warning = isVague(said) ? "Точное время не распознано. Проверьте время." : "Время не названо. Проверьте время.";
    else if (isUnsure || time?.isUnsure || ahead.test(said)) warning = "Проверьте время.";
  }
  return { text, calendar, due: date.getTime(), warning, isImpossible };
}
