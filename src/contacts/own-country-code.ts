import { parsePhoneNumberFromString } from "libphonenumber-js/min";
import type { PageAccount } from "../frame/page-account";
import { isRecord } from "../kit/records";

/** People write the numbers around them without a country: it is that of their own number. */
export async function readOwnCountryCode({ api }: Pick<PageAccount, "api">): Promise<string> {
  const identity = await api("public-identity");
  const phone = isRecord(identity) && typeof identity.phone === "string" ? identity.phone : "";
  return `+${parsePhoneNumberFromString(phone)?.countryCallingCode ?? "7"}`;
}
