/** Writes what was said about days and hours in digits: "в половине девятого" is "в 8:30", "десятого" is "10-го". */

const cardinals =
  "ноль один два три четыре пять шесть семь восемь девять десять одиннадцать двенадцать тринадцать четырнадцать пятнадцать шестнадцать семнадцать восемнадцать девятнадцать".split(
    " ",
  );
const tens = ["двадцать", "тридцать", "сорок", "пятьдесят"];
/** Other forms of the small ones: "через две недели", "к трем". */
const forms = {
  1: ["одну"],
  2: ["две", "двух", "двум"],
  3: ["трех", "трем"],
  4: ["четырех", "четырем"],
  8: ["восьми"],
};
/** In the form of a day: "десятого марта". */
const ordinals =
  "нулевого первого второго третьего четвертого пятого шестого седьмого восьмого девятого десятого одиннадцатого двенадцатого тринадцатого четырнадцатого пятнадцатого шестнадцатого семнадцатого восемнадцатого девятнадцатого двадцатого".split(
    " ",
  );

const digits = new Map<string, string>();
for (const [value, word] of [...cardinals.entries(), ...tens.map((word, index) => [10 * (index + 2), word] as const)]) {
  digits.set(word, String(value));
  // "без пяти девять", "к семи"
  digits.set(word.replace(/ь$/, "и"), String(value));
}
for (const [value, words] of Object.entries(forms)) for (const word of words) digits.set(word, value);
for (const [value, word] of [...ordinals.entries(), [30, "тридцатого"] as const]) {
  digits.set(word, `${value}-го`);
  digits.set(word.replace(/го$/, "му"), `${value}-му`);
  digits.set(word.replace(/ого$/, "ое").replace(/его$/, "е"), `${value}-е`);
}

const whole = (words: Iterable<string>) => `(?<!\\p{L})(${[...words].join("|")})(?!\\p{L})`;
const numberWord = new RegExp(whole(digits.keys()), "gu");
/** "двадцать пятого", "без двадцати пяти". */
const twoWords = new RegExp(`${whole([...tens, "двадцати"])}\\s+${whole(digits.keys())}`, "gu");

const inDigits = (word: string): string => digits.get(word) ?? word;

function joinTens(all: string, ten: string, one: string): string {
  // "без двадцати семь" is 6:40
  if (ten === "двадцати" && cardinals.includes(one)) return all;
  const ending = inDigits(one);
  const value = Number.parseInt(ending, 10);
  return value > 0 && value < 10 ? `${Number(inDigits(ten)) + value}${ending.slice(1)}` : all;
}

/** Half past eight is half of the ninth hour, and the first hour begins at 12. */
const inHour = (hour: string, minutes: number): string =>
  `${Number(hour) - 1 || 12}:${String(minutes).padStart(2, "0")}`;

const clockForms: [said: RegExp, written: (all: string, ...parts: string[]) => string][] = [
  [/(?<!\d)0\s+(\d)(?!\d)/g, (_, digit = "") => `0${digit}`],
  [/(?<!\p{L})четверть часа(?!\p{L})/gu, () => "15 минут"],
  // "минут через 20" is "через 20 минут", but "на час через 2 дня" stays
  [
    /(?<!\p{L})(минут[уы]?|час(?:а|ов|ика|иков)?|дня|дней|недел[иь]|месяц(?:а|ев))\s+через\s+(\d{1,3}|полтор[аы]|пару)(?![\p{L}\d]|[-.,]\d|\s+(?:минут|час|д[ен]|недел|месяц))/gu,
    (_, unit, amount) => `через ${amount} ${unit}`,
  ],
  // no length: "через 1 час 30 минут"
  [
    /(?<=(?:^|\s)(?:[вкс]|до|после)\s+)(\d{1,2})\s*(?:ч|час(?:а|ов)?)\.?\s*(\d{1,2})\s*(?:м|мин|минут[аы]?)(?!\p{L})/gu,
    (_, hour = "", minutes = "") => `${hour}:${minutes.padStart(2, "0")}`,
  ],
  // "в 18-15", but no "в 10-15 минутах"
  [/(?<=(?:^|\s)в\s+)(\d{1,2})-([0-5][05])(?![\d-]|\s*(?:час|мин))/g, (_, hour, minutes) => `${hour}:${minutes}`],
  [/(?<!\p{L})пол(?:овин[аеу]\s+|\s*)(\d{1,2})-го/gu, (_, hour = "") => inHour(hour, 30)],
  [/(?<!\p{L})четверть\s+(\d{1,2})-го/gu, (_, hour = "") => inHour(hour, 15)],
  [/(?<!\d)(\d{1,2})\s+минут[аы]?\s+(\d{1,2})-го/g, (_, minutes = "", hour = "") => inHour(hour, Number(minutes))],
  [
    /(?<!\p{L})(?:в\s+)?без\s+(\d{1,2}|четверти)\s+(?:минут[ы]?\s+)?(\d{1,2}|час(?!\p{L}))(?!\d)/gu,
    (_, minutes = "", hour = "") =>
      `в ${inHour(hour === "час" ? "1" : hour, 60 - (minutes === "четверти" ? 15 : Number(minutes)))}`,
  ],
  [/(?<!\d)(\d{1,2}) с половиной(?!\p{L}|\s+(?:час|д[ен]|недел|месяц|год|лет))/gu, (_, hour = "") => `${hour}:30`],
  // but "после полудня" is any time then
  [/(?<!\p{L})(?:полдень|(?<=(?:к|до|около) )полудн[юя])(?!\p{L})/gu, () => "12:00"],
  [/(?<!\p{L})(?:полночь|(?<=(?:к|до|около) )полуночи)(?!\p{L})/gu, () => "24:00"],
  // the number isn't said: "в час дня", "завтра в час". But "раз в час", "60 км в час", "в час пик"
  [/(?<!\p{L}|\d\s*)(?:в\s+)?час(?=\s+(?:дня|ночи)(?!\p{L}))/gu, () => "в 1 час"],
  [
    /(?<=(?:^|(?:завтра|сегодня|числа|днем|напомни|ровно|ник|среду|четверг|пятницу|субботу|воскресенье)\s+)в\s+)час(?:\s+([0-5]\d)(?!\d|\s+мин))?(?!\s+пик|\p{L})/gu,
    (_, minutes) => (minutes ? `1:${minutes}` : "1 час"),
  ],
  [/(?<!\p{L})к часу(?!\p{L})/gu, () => "к 1 часу"],
];

/** Takes a sentence in small letters, without "ё". */
export function withDigits(text: string): string {
  const numbers = text
    .replace(/(?<=(?<!\p{L})пол)-?(?=\p{L}+[ое]го(?!\p{L}))/gu, " ")
    .replace(twoWords, joinTens)
    .replace(numberWord, inDigits);
  return clockForms.reduce((said, [form, written]) => said.replace(form, written), numbers);
}
