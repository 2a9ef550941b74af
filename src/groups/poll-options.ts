/** What a poll asks to choose from: the form and the service hold to the same rule. */
export const pollOptionsRule = "Укажите от 2 до 12 разных непустых вариантов, не длиннее 100 символов каждый";

/** The texts as they are stored; null when they are no choice. A letter that only looks like another one is a different text. */
export function pollOptions(typed: readonly string[]): string[] | null {
  const options = typed.map((text) => text.trim());
  const different = new Set(options.map((text) => text.toLocaleLowerCase("ru")));
  const isValid =
    options.length >= 2 &&
    options.length <= 12 &&
    different.size === options.length &&
    options.every((text) => text !== "" && text.length <= 100);
  return isValid ? options : null;
}
