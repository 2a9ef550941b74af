/** The rule for the options of a poll, which the form and the service both check. */
export const pollOptionsRule = "Укажите от 2 до 12 разных непустых вариантов, не длиннее 100 символов каждый";

const letters = (option: string) => option.trim().toLocaleLowerCase("ru");

/** The place of the first option that is empty, or the same as one above it. */
export function wrongOption(typed: readonly string[]): number {
  const all = typed.map(letters);
  return all.findIndex((option, index) => option === "" || all.indexOf(option) < index);
}

/** The options as they are stored; null when they break the rule. Letters that only look alike are different. */
export function pollOptions(typed: readonly string[]): string[] | null {
  const options = typed.map((text) => text.trim());
  const different = new Set(options.map(letters));
  const isValid =
    options.length >= 2 &&
    options.length <= 12 &&
    different.size === options.length &&
    options.every((text) => text !== "" && text.length <= 100);
  return isValid ? options : null;
}
