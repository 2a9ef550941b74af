/** The rule for the options of a poll, which the form and the service both check. */
export const pollOptionsRule = "Укажите от 2 до 12 разных непустых вариантов, не длиннее 100 символов каждый";

/** The options as they are stored; null when they break the rule. Letters that only look alike are different. */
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
