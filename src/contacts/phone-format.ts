import { type CountryCallingCode, parsePhoneNumberWithError } from "libphonenumber-js/min";
import { reportFault } from "../kit/faults";
import { readFullPhone, tidyPhone } from "../kit/phone-number";

/** Reads a number without a plus sign as people of that country write it. */
function readNational(text: string, code: string): string {
  try {
    // the metadata's own check of lengths: the smallest set of it is enough
    const number = parsePhoneNumberWithError(text, { defaultCallingCode: code as CountryCallingCode, extract: false });
    if (!number.ext && number.isPossible()) return number.number;
  } catch (error) {
    reportFault(error);
    // no number at all
  }
  throw new Error("Проверьте номер и выбранный код страны");
}

/**
 * What somebody typed as the number that identifies a person. A number with a plus sign stays as it is: new metadata
 * must never change a stored one.
 */
export function formatPhoneInput(value: unknown, countryCode?: string): string {
  const code = (countryCode ?? "").replace(/^\+/, "");
  const text = tidyPhone(value, { isRussian: code === "" || code === "7" });
  if (text.startsWith("+") || code === "") return readFullPhone(text);
  if (!/^[1-9]\d{0,2}$/.test(code)) throw new Error("Выберите код страны");
  return readNational(text, code);
}
