/** How the app writes times and names. */

const dateFormat = new Intl.DateTimeFormat("ru-RU", {
  day: "numeric",
  month: "short",
  hour: "2-digit",
  minute: "2-digit",
});

export const date = (ms: number): string => dateFormat.format(ms);

/** The first letters of the first two words. */
export function initials(name: string): string {
  // a quotation mark is no letter: «Колос» gives К
  const letters = name.match(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu) ?? ["?"];
  return letters.slice(0, 2).join("").toLocaleUpperCase("ru");
}
