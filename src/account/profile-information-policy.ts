import { signsOf } from "../kit/signs";

/** The line of information under a name: short for people, longer for a business. Its length is counted as people see it. */

export type ProfileAccountType = "personal" | "business";

const limits: Record<ProfileAccountType, number> = { personal: 50, business: 300 };
/** One visible sign can consist of any number of code units. */
export const mostRawLength = 12_000;

const refusal = (text: string, more: { limit?: number } = {}) =>
  Object.assign(new Error(text), { status: 400, ...more });

export function profileAccountType(value: unknown): ProfileAccountType {
  if (value === "personal" || value === "business") return value;
  throw refusal("Выберите личный или бизнес-аккаунт");
}

export const profileInformationLimit = (type: unknown): number => limits[profileAccountType(type)];

export const profileInformationLength = (value: unknown): number => signsOf(String(value ?? "")).length;

export function validateProfileInformation(value: unknown, type: unknown): string {
  const limit = profileInformationLimit(type);
  if (typeof value === "string" && value.length <= mostRawLength && profileInformationLength(value) <= limit) {
    return value.trim();
  }
  throw refusal(`Сведения — до ${limit} символов`, { limit });
}
