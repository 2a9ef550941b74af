import { type CountryCallingCode, parsePhoneNumberWithError } from "libphonenumber-js/min";
import { isPhoneNumber } from "../kit/phone-number";

const separators = /[\s().\u00a0\u2010-\u2015-]/g;
const needsCountry = "Введите полный номер с кодом страны";

/** Reads a number without a plus sign as people of that country write it. */
function readNational(text: string, code: string): string {
  try {
    // the metadata's own check of lengths: the smallest set of it is enough
    const number = parsePhoneNumberWithError(text, { defaultCallingCode: code as CountryCallingCode, extract: false });
    if (!number.ext && number.isPossible()) return number.number;
  } catch {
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
  let text = String(value ?? "").replace(separators, "");
  if (/^00[1-9]\d{7,14}$/.test(text)) text = `+${text.slice(2)}`;
  if (code === "" || code === "7") {
    if (/^8\d{10}$/.test(text)) text = `+7${text.slice(1)}`;
    else if (/^7\d{10}$/.test(text)) text = `+${text}`;
  }
  if (text.startsWith("+") || code === "") {
    if (isPhoneNumber(text)) return text;
    throw new Error(needsCountry);
  }
  if (!/^[1-9]\d{0,2}$/.test(code)) throw new Error("Выберите код страны");
  return readNational(text, code);
}
