import { type CountryCallingCode, parsePhoneNumberWithError } from "libphonenumber-js/min";
import { reportFault } from "../kit/faults";
import { readFullPhone, tidyPhone } from "../kit/phone-number";

/** Reads a number without a plus sign by the rules of this country. */
function readNational(text: string, code: string): string {
  try {
    // only lengths are checked, so the smallest set of metadata is enough
    const number = parsePhoneNumberWithError(text, { defaultCallingCode: code as CountryCallingCode, extract: false });
    if (!number.ext && number.isPossible()) return number.number;
  } catch (error) {
    reportFault(error);
    // not a number at all
  }
  throw new Error("Проверьте номер и выбранный код страны");
}

/**
 * Normalises a number that was typed. A number with a plus sign isn't changed, so that new metadata never change a
 * stored number.
 */
export function formatPhoneInput(value: unknown, countryCode?: string): string {
  const code = (countryCode ?? "").replace(/^\+/, "");
  const text = tidyPhone(value, { isRussian: code === "" || code === "7" });
  if (text.startsWith("+") || code === "") return readFullPhone(text);
  if (!/^[1-9]\d{0,2}$/.test(code)) throw new Error("Выберите код страны");
  return readNational(text, code);
}
