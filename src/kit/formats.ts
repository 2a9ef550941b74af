/** How the app writes times, numbers and names. */

const dateFormat = new Intl.DateTimeFormat("ru-RU", {
  day: "numeric",
  month: "short",
  hour: "2-digit",
  minute: "2-digit",
});

export const date = (ms: number): string => dateFormat.format(ms);

/** After 1, after 2 to 4, after 5 and more. */
export type CountForms = readonly [one: string, few: string, many: string];

const plurals = new Intl.PluralRules("ru-RU");

/** "3 сообщения" */
export function counted(count: number, [one, few, many]: CountForms): string {
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = { one, few };
  return `${count} ${forms[plurals.select(count)] ?? many}`;
}

/** The first letters of the first two words. */
export function initials(name: string): string {
  // a quotation mark is no letter: «Колос» gives К
  const letters = name.match(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu) ?? ["?"];
  return letters.slice(0, 2).join("").toLocaleUpperCase("ru");
}
