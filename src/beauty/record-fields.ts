import type { FormFields } from "../forms/form-fields";
import type { CrmPayload } from "./crm-records";

/** A record in its form and on the server: there money is in kopecks and a time in ms, here both are as people write them. */

const moneyFields = ["price", "amount", "fixed"];
const numberFields = ["duration", "percent"];
const timeFields = ["start", "end"];

/** "2026-12-24T09:05", as a field of the device's own time has it. */
export function localTime(ms: number): string {
  const offset = new Date(ms).getTimezoneOffset() * 60_000;
  return new Date(ms - offset).toISOString().slice(0, 16);
}

export const payloadOf = (fields: FormFields): CrmPayload =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => {
      if (moneyFields.includes(name)) return [name, Math.round(Number(value) * 100)];
      if (numberFields.includes(name)) return [name, Number(value)];
      if (timeFields.includes(name)) return [name, new Date(String(value)).getTime()];
      return [name, value];
    }),
  );

export const fieldsOfPayload = (payload: CrmPayload): FormFields =>
  Object.fromEntries(
    Object.entries(payload).map(([name, value]) => {
      if (moneyFields.includes(name)) return [name, String(Number(value) / 100)];
      if (timeFields.includes(name)) return [name, localTime(Number(value))];
      return [name, typeof value === "boolean" ? value : String(value ?? "")];
    }),
  );
