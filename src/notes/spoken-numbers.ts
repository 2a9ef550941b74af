/** Writes what was said about days and hours in digits: "в половине девятого" is "в 8:30", "десятого" is "10-го". */

const cardinals =
  "ноль один два три четыре пять шесть семь восемь девять десять одиннадцать двенадцать тринадцать четырнадцать пятнадцать шестнадцать семнадцать восемнадцать девятнадцать".split(
    " ",
  );
/** In the form of a day: "десятого марта". */
const ordinals =
  "нулевого первого второго третьего четвертого пятого шестого седьмого восьмого девятого десятого одиннадцатого двенадцатого тринадцатого четырнадцатого пятнадцатого шестнадцатого семнадцатого восемнадцатого девятнадцатого".split(
    " ",
  );
const tens = ["двадцать", "тридцать", "сорок", "пятьдесят"];
const ordinalTens = ["двадцатого", "тридцатого"];
/** As they stand in "без десяти девять". */
const missing: Record<string, number> = { пяти: 5, десяти: 10, четверти: 15, пятнадцати: 15, двадцати: 20 };

const numberWords = new RegExp(
  `(?<!\\p{L})(?:(${tens.join("|")})(?:\\s+(${[...cardinals.slice(1, 10), ...ordinals.slice(1, 10)].join("|")}))?|(${[
    ...cardinals,
    ...ordinals,
    ...ordinalTens,
  ].join("|")}))(?!\\p{L})`,
  "gu",
);

function inDigits(word: string): string {
  if (cardinals.includes(word)) return String(cardinals.indexOf(word));
  if (ordinals.includes(word)) return `${ordinals.indexOf(word)}-го`;
  return `${10 * (ordinalTens.indexOf(word) + 2)}-го`;
}

function joinTens(ten: string, one: string | undefined): string {
  const value = 10 * (tens.indexOf(ten) + 2);
  const ending = one && inDigits(one);
  return ending ? String(value + Number.parseInt(ending, 10)) + ending.slice(1) : String(value);
}

/** Half past eight is half of the ninth hour, and the first hour begins at 12. */
const inHour = (hour: string, minutes: number): string =>
  `${Number(hour) - 1 || 12}:${String(minutes).padStart(2, "0")}`;

const clockForms: [said: RegExp, written: (all: string, ...parts: string[]) => string][] = [
  [/(?<!\d)0\s+(\d)(?!\d)/g, (_, digit = "") => `0${digit}`],
  [
    /(\d{1,2})\s*(?:ч|час(?:а|ов)?)\.?\s*(\d{1,2})\s*(?:м|мин|минут[аы]?)(?!\p{L})/gu,
    (_, hour = "", minutes = "") => `${hour}:${minutes.padStart(2, "0")}`,
  ],
  // "в 18-15", but no "в 10-15 минутах"
  [/(?<=(?:^|\s)в\s+)(\d{1,2})-([0-5][05])(?![\d-]|\s*(?:час|мин))/g, (_, hour, minutes) => `${hour}:${minutes}`],
  [/(?<!\p{L})пол(?:овин[еу]\s+|\s*)(\d{1,2})-го/gu, (_, hour = "") => inHour(hour, 30)],
  [/(?<!\p{L})четверть\s+(\d{1,2})-го/gu, (_, hour = "") => inHour(hour, 15)],
  [/(?<!\d)(\d{1,2})\s+минут[аы]?\s+(\d{1,2})-го/g, (_, minutes = "", hour = "") => inHour(hour, Number(minutes))],
  [
    new RegExp(
      `(?<!\\p{L})без\\s+(\\d{1,2}|${Object.keys(missing).join("|")})\\s+(?:минут\\s+)?(\\d{1,2})(?!\\d)`,
      "gu",
    ),
    (_, minutes = "", hour = "") => `в ${inHour(hour, 60 - (missing[minutes] ?? Number(minutes)))}`,
  ],
  [/(?<!\p{L})полдень(?!\p{L})/gu, () => "12:00"],
  [/(?<!\p{L})полночь(?!\p{L})/gu, () => "24:00"],
  // the number isn't said
  [/(?<!\p{L})в час(?=\s+(?:дня|ночи)(?!\p{L}))/gu, () => "в 1 час"],
];

/** Takes a sentence in small letters, without "ё". */
export function withDigits(text: string): string {
  const numbers = text
    .replace(/(?<=(?<!\p{L})пол)(?=\p{L}+[ое]го(?!\p{L}))/gu, " ")
    .replace(numberWords, (_, ten?: string, one?: string, word?: string) =>
      ten ? joinTens(ten, one) : inDigits(word ?? ""),
    );
  return clockForms.reduce((said, [form, written]) => said.replace(form, written), numbers);
}
