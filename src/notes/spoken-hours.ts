import { months } from "../kit/formats";

/** Finds the hour in a sentence that has its numbers in digits: "в 8 вечера", "с 9 до 18", "в 10 позвонить". */

export interface ClockTime {
  /** From 0 to 24, or more if there is no such hour. */
  hour: number;
  minutes: number;
  /** It may have been meant otherwise, such as "в 3", which is rarely at night. */
  isUnsure: boolean;
}

/** An hour as it was said, and the sentence around it. */
interface SaidTime {
  /** In digits: "9", but also "09". */
  said: string;
  minutes?: string | undefined;
  /** "в 5-6" */
  isRange?: boolean;
  before: string;
  after: string;
}

const formsOf = (ending: string, stems: string) => stems.split(" ").map((stem) => stem + ending);
/** What people count after "в", as it stands after 2 and after 5: "в 2 школы", but "в 18 школа". */
const afterTwo = new Set([
  ...formsOf("а", "магазин кабинет подъезд вагон офис корпус ряд зал этап прием подход раз мест стакан"),
  ...formsOf("а", "литр метр километр грамм килограмм миллион процент градус человек"),
  ...formsOf("ы", "школ групп комнат палат квартир тонн страниц минут"),
  ...formsOf("и", "аптек тысяч штук бутылк чашк пачк ложк точк таблетк упаковк порци"),
  ...formsOf("я", "рубл сло"),
]);
const afterFive = new Set([
  ...formsOf("ов", "магазин кабинет подъезд вагон офис корпус ряд зал этап прием подход стакан"),
  ...formsOf("ов", "литр метр километр грамм килограмм миллион процент градус доллар"),
  ...formsOf("", "евро раз мест человек грамм школ групп комнат палат квартир тонн страниц минут аптек тысяч штук"),
  ...formsOf("", "бутылок чашек пачек ложек точек таблеток упаковок порций рублей слоев домов"),
]);
const year = /^\s*г(?:оду?)?(?!\p{L})/u;
const measures = /^\s*(?:[%₽]|(?:[гм](?!\.)|гр|кг|л|мл|см|мм|км|шт|тыс|млн|р|руб)(?!\p{L}))/u;

/** Whether the words behind the number say what it counts: "1.50 литра", "в 5 аптек", "в 2 магазинах", "в 2027 году". */
export function isCounting(number: string, after: string): boolean {
  const word = /^\s*(\p{L}+)/u.exec(after)?.[1] ?? "";
  if (/^\d{4}$/.test(number) && year.test(after)) return true;
  if (measures.test(after) || /^\p{L}{3,}[ая]х$/u.test(word)) return true;
  if (/\D/.test(number)) return afterTwo.has(word) || afterFive.has(word);
  return (/(?:^|[^1])[234]$/.test(number) ? afterTwo : afterFive).has(word);
}

/** "в 5 кабинет" may be a room or an hour, and "в 5 школе" is a school. */
const room =
  "(?:(?:кабинет|корпус|подъезд|вагон|класс|этаж|дом)е?|ряду?|офисе|зале|отделе|отделении|веке|(?:школ|групп|квартир|палат|комнат|поликлиник|больниц)[уе]|аудитори[ию])(?!\\p{L})";
const isRoom = new RegExp(`^\\s*${room}`, "u");

const isMonth = new RegExp(`^\\s+(?:числа|${months.join("|")})(?!\\p{L})`, "u");
const spokenHour =
  /(?:^|[\s,(])(?:(в|к|до|после|около|с|на|за|через)\s+)?(\d{1,2})(?:-(\d{1,2})|(\s*)([0-5]\d))?(?!\d|[:/.]\d|-[\p{L}\d])(?:\s*(ч|час(?:а|ов|ам|у)?)(?!\p{L})\.?|(?!\p{L})|(?=утра|дня|вечера|ночи))/gu;

/** Whether it goes from one day or amount to another: "с 10 до 12 мая", "с 5 до 10 человек". */
function isOtherRange(after: string): boolean {
  const [all = "", end = ""] = /^\s+до\s+(\d+)(?:-\p{L}+)?/u.exec(after) ?? [];
  const rest = after.slice(all.length);
  return isMonth.test(rest) || isCounting(end, rest);
}

/** Whether "в 8" and the like is an hour, by the word before the number and by what follows it. */
function isHour(link: string, said: string, unit: string, after: string, isDated: boolean): boolean {
  const [, part = ""] = /^\s*(утра|дня|вечера|ночи)(?!\p{L})/u.exec(after) ?? [];
  // "на 3 дня" and "2 ночи в отеле" are no hours
  if (part) return unit !== "" || /^[ув]/.test(part) || /^(?:[вкс]|до|после|около)$/.test(link);
  // "до 1500" is a price
  if (said.length > 2 && !/^[вк]$/.test(link)) return false;
  if (unit) return /^(?:[вкс]|до)$/.test(link);
  if (/^\s*(?:$|[,;.!?)](?!\d))/.test(after)) return /^(?:[вкс]|до|после|около)$/.test(link);
  if (link === "с") return /^\s+до\s+\d/.test(after) && !isOtherRange(after);
  // "в 209 номер", "в 300 слов"
  if (/^[1-5]\d\d$/.test(said)) return false;
  return link === "в" && isDated && !isCounting(said, after) && !isRoom.test(after);
}

/** `isDated`: the sentence names a day or asks for a reminder, so that a mere "в 10" is an hour as well. */
export function findHour(text: string, isDated: boolean): SaidTime | undefined {
  for (const match of text.matchAll(spokenHour)) {
    const [all, link = "", said = "", end, gap, second, unit = ""] = match;
    const rest = text.slice(match.index + all.length);
    // "в 9 25 декабря", "в 9 15 человек"
    const isApart = gap && second && (isMonth.test(rest) || isCounting(second, rest));
    const [minutes, after] = isApart ? [undefined, ` ${second}${rest}`] : [second, rest];
    // "в 1830", "в 1500 рублей"
    const number = gap === "" ? `${said}${second}` : said;
    if (isHour(link, number, unit, after, isDated))
      return { said, minutes, isRange: end !== undefined, before: text.slice(0, match.index), after };
  }
  return undefined;
}

const adverb = "(?<!\\p{L})(?:с утра|после обеда|утром|(?<!с )днем|вечером|ночью)(?!\\p{L})";
const lastAdverb = new RegExp(`^[^]*(${adverb})`, "u");
/** In the same part of the sentence: "в 9 врач, вечером кино" has its hour in the morning. */
const nextAdverb = new RegExp(`^[^,.;!?]*?(?<!(?:^|\\s)[аи] )(${adverb})`, "u");
/** "в 8 вечера", "с 7 до 9 вечера". */
const ownPart =
  /^\s*(?:(?:-|до\s|или\s)\s*(\d{1,2})(?::\d\d)?)?\s*(?:ч\.?|час\p{L}*)?\s*(утра|дня|вечера|ночи)(?!\p{L})/u;

const vague = new RegExp(
  `${adverb}|(?:^|\\s)(?:(?:к обеду|в обед|без четверти|половин[аеу] дня)(?!\\p{L})|в\\s+\\d{1,2}\\s+${room})`,
  "u",
);
/** Whether the sentence speaks of the time without an exact one: "в пятницу утром", "в 5 кабинет". */
export const isVague = (text: string): boolean => vague.test(text);

/** The hours to which 12 are added, by the first letter: "3 дня", "после обеда в 3", "8 вечера", "11 ночи". */
const lateHours: Record<string, [from: number, to: number]> = { д: [1, 6], п: [1, 6], в: [1, 12], н: [8, 12] };

/**
 * The part of the day that stands behind the hour decides; else the nearest one before it or in the same clause.
 * Midnight belongs to two days, so its hour is 24: the user says which.
 */
export function clockTime({ said, minutes = "0", isRange = false, before, after }: SaidTime): ClockTime {
  const hour = Number(said);
  const [, end, own] = ownPart.exec(after) ?? [];
  // "с 9 до 6 вечера" begins in the morning
  const isShared = own !== undefined && (end === undefined || Number(end) > hour);
  const part = isShared ? own : (lastAdverb.exec(before) ?? nextAdverb.exec(after))?.[1];
  const [from, to] = lateHours[part?.charAt(0) ?? ""] ?? [24, 0];
  return {
    hour: hour >= from && hour <= to ? hour + 12 : hour,
    minutes: Number(minutes),
    isUnsure: isRange || (!part && /^[1-6]$/.test(said)) || /^\s+или\s+\d/.test(after),
  };
}
