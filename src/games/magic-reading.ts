/**
 * The readings of the fortune box. Nothing is left to chance: the same birth date, period and question give the same reading
 * on every device, so the hash and the order of the lists must never change.
 */

type Named = readonly [name: string, meaning: string];
/**
 * A list that cannot be empty, so its first item exists for the compiler as well and can serve as
 * a fallback.
 */
type List<Item> = readonly [Item, ...Item[]];

/**
 * The place in the list decides which card a seed gives, and so does the length: a seventh card
 * would change the remainder and with it most readings.
 */
const cards: List<Named> = [
  ["Звезда", "надежда и маленькие шаги"],
  ["Умеренность", "баланс и спокойный темп"],
  ["Маг", "инициатива и доступные инструменты"],
  ["Солнце", "ясность и простые радости"],
  ["Отшельник", "пауза и собственное мнение"],
  ["Колесница", "направление и последовательность"],
];
const runes: List<Named> = [
  ["ᚠ Феху", "бережное отношение к ресурсам"],
  ["ᚱ Райдо", "дорога и выбор направления"],
  ["ᚷ Гебо", "взаимность и обмен"],
  ["ᛃ Йера", "постепенный результат"],
  ["ᛋ Соулу", "ясность намерения"],
  ["ᛗ Манназ", "поддержка и человеческие связи"],
];
/**
 * Unlike the themes of cards and runes, the second text here is a whole sentence, which the
 * reading prints as it stands.
 */
const images: List<Named> = [
  ["Компас", "Выберите ориентир, по которому можно проверить следующий шаг."],
  ["Сад", "Оставьте время для роста, заботы и отдыха."],
  ["Мост", "Ищите связь через простые слова и добровольное сотрудничество."],
  ["Фонарь", "Отделите известные факты от собственных предположений."],
];
/**
 * For the numbers 1 to 9 in order, so number 4 is found at index 3.
 */
const numberThemes: List<string> = [
  "начало",
  "взаимность",
  "творчество",
  "порядок",
  "любопытство",
  "забота",
  "размышление",
  "ресурсы",
  "завершение",
];
/** The sign that each month begins in, and the day on which the next one takes over. */
const signs: List<readonly [sign: string, nextFrom: number]> = [
  ["Козерог", 20],
  ["Водолей", 19],
  ["Рыбы", 21],
  ["Овен", 20],
  ["Телец", 21],
  ["Близнецы", 21],
  ["Рак", 23],
  ["Лев", 23],
  ["Дева", 23],
  ["Весы", 23],
  ["Скорпион", 22],
  ["Стрелец", 22],
];

/**
 * Counts round the list and starts over at its end: turn 12 in a list of twelve is the first item
 * again. The turn should be a whole number from 0 up; a negative one that leaves a remainder finds
 * nothing and falls back to the first item.
 */
const inTurn = <Item>(list: List<Item>, turn: number): Item => list[turn % list.length] ?? list[0];

/** FNV-1a over the first 16-bit unit of each character. */
function hash(text: string): number {
  // An empty text returns this starting value unchanged.
  let sum = 2166136261;
  // Math.imul keeps the low 32 bits of the product exactly, where a plain multiplication would
  // round large results. The loop goes by whole characters, so an emoji made of two units is one
  // step. Units are mixed in whole and not byte by byte, so a bytewise FNV-1a gives other numbers
  // for Cyrillic text.
  for (const character of text) sum = Math.imul(sum ^ character.charCodeAt(0), 16777619);
  // Math.imul answers with a signed number. This makes it 0 or more, as the remainders that pick
  // from the lists need.
  return sum >>> 0;
}

/**
 * Expects a date that was already checked. For 2000-12-22 the entry of December says 22, the day
 * is not before it, and turn 12 wraps round to "Козерог"; on the 21st it is still "Стрелец".
 */
function signOf(birth: string): string {
  // The year is skipped, and Number drops the leading zeros: "06" is 6.
  const [, month = 1, day = 1] = birth.split("-").map(Number);
  const [, nextFrom] = inTurn(signs, month - 1);
  return inTurn(signs, day < nextFrom ? month - 1 : month)[0];
}

/** The digits added up until one is left. */
function numberOf(birth: string): number {
  // The hyphens have to go first, since Number("-") is NaN and would spoil the sum.
  const sum = [...birth.replaceAll("-", "")].reduce((total, digit) => total + Number(digit), 0);
  // Gives the final digit without a loop: 31 becomes 1 + 30 % 9 = 4. Taking 1 off before the
  // remainder and adding it afterwards keeps 9 as 9 instead of 0. The sum must be at least 1,
  // which holds for a real date because its month is never zero.
  return 1 + ((sum - 1) % 9);
}

export interface MagicQuestion {
  /** The birth date as "2000-01-31". */
  birth: string;
  /** The day, the month or the days that are asked about. */
  period: string;
  /** May be empty. */
  question: string;
  /**
   * Changes only the first heading. It has no part in the draw, so the symbols are the same with
   * it or without.
   */
  isMonth: boolean;
}

/**
 * Sign and number follow from the birth date alone and stay the same for a person; card, rune and
 * image also change with the period and the question.
 */
export function drawSymbols({ birth, period, question }: Omit<MagicQuestion, "isMonth">) {
  // The bars and the order of the parts belong to the seed: another layout would give everyone
  // other symbols. The question counts to the last space, so a caller has to trim it the same way
  // each time.
  const seed = hash(`${birth}|${period}|${question}`);
  return {
    sign: signOf(birth),
    number: numberOf(birth),
    card: inTurn(cards, seed),
    rune: inTurn(runes, Math.floor(seed / 7)),
    image: inTurn(images, Math.floor(seed / 31)),
  };
}

/** The reading, paragraph by paragraph. It plays and never foretells. */
export function readMagic(asked: MagicQuestion): (readonly [heading: string, text: string])[] {
  const { sign, number, card, rune, image } = drawSymbols(asked);
  const [[cardName, cardTheme], [runeName, runeTheme], [imageName, hint]] = [card, rune, image];
  const { question } = asked;
  // A question that ends in its own mark gets no second one: "Ехать?" stays, "Ехать" gets a full
  // stop. A space at the end would hide the mark, so the question should arrive trimmed.
  const stop = /[.!?…]$/.test(question) ? "" : ".";
  const topic = question ? `Ваш вопрос: ${question}${stop}` : "Общая тема для размышления.";
  return [
    [
      asked.isMonth ? "Игровой гороскоп на месяц" : "Символический ответ",
      `Период: ${asked.period}. ${topic} Шкатулка связывает символы в историю, а не вычисляет будущие события. Те же данные в том же периоде дают ту же историю, новая дата меняет тему.`,
    ],
    [
      `Знак зодиака · ${sign}`,
      `Знак здесь — символический фон, без натальной карты и положения планет. Тема периода — ${cardTheme}. Выберите одно небольшое дело, которое зависит только от вас, и судите о его итоге по фактам, а не по совпадениям.`,
    ],
    [
      `Таро · ${cardName}`,
      `Посмотрите на вопрос через тему карты: ${cardTheme}. Карта — игровой выбор символа, она не доказывает ни чужих чувств, ни будущих событий. Запишите, чего хотите, что уже известно и чего ещё не хватает. Не делайте выводов о другом человеке, не поговорив с ним.`,
    ],
    [
      `Руна · ${runeName}`,
      `Тема руны — ${runeTheme}. Вместе с картой она спрашивает: что сохранить, что изменить и где нужна помощь? Если вопрос кажется слишком большим, разбейте его на три простых шага. Каждый можно пересмотреть, когда обстоятельства изменятся.`,
    ],
    [
      `Нумерология · ${number}`,
      `Это число получается, если складывать цифры даты рождения, пока не останется одна. Тема числа ${number} — ${inTurn(numberThemes, number - 1)}. Это не научная черта характера. Заметьте, какие привычки помогают, а какие утомляют, и проведите в выбранный период небольшой безопасный опыт.`,
    ],
    [
      `Интуиция и образ · ${imageName}`,
      `Это упражнение на внимание к себе, а не чтение мыслей. ${hint} Какой ответ пришёл первым? Какие факты его подтверждают, а какие ему противоречат? Отделите друг от друга желание, страх и наблюдение.`,
    ],
    [
      "Итог шкатулки",
      `Направление для размышлений — «${cardName} — ${runeName} — ${imageName}»: ${cardTheme}, ${runeTheme}. Выберите один шаг, итог которого можно проверить, и время, когда вернётесь к вопросу. Шкатулка не обещает удачи, прибыли, здоровья или точного будущего. Окончательные решения остаются за вами.`,
    ],
  ];
}
