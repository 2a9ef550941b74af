import { signsOf } from "../kit/signs";
import { accountTypes, longestInformation, mostRawLength, type ProfileAccountType } from "../model/profile-fields";

/** The line of information under a name: short for people, longer for a business. Its length is counted as people see it. */

const refusal = (text: string, more: { limit?: number } = {}) =>
  Object.assign(new Error(text), { status: 400, ...more });

export function profileAccountType(value: unknown): ProfileAccountType {
  const type = accountTypes.find((one) => one === value);
  if (type) return type;
  throw refusal("Выберите личный или бизнес-аккаунт");
}

export const profileInformationLimit = (type: unknown): number => longestInformation[profileAccountType(type)];

export const profileInformationLength = (value: unknown): number => signsOf(String(value ?? "")).length;

export function validateProfileInformation(value: unknown, type: unknown): string {
  const limit = profileInformationLimit(type);
  if (typeof value === "string" && value.length <= mostRawLength && profileInformationLength(value) <= limit) {
    return value.trim();
  }
  throw refusal(`Сведения — до ${limit} символов`, { limit });
}
