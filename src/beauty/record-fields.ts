import type { FormFields } from "../forms/form-fields";
import { localDateInput } from "../kit/local-time";
import type { CrmPayload } from "./crm-records";

/** A record in its form and on the server: there money is in kopecks and a time in ms, here both are as people write them. */

const moneyFields = ["price", "amount", "fixed"];
const numberFields = ["duration", "percent"];
const timeFields = ["start", "end"];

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
      if (timeFields.includes(name)) return [name, localDateInput(Number(value))];
      return [name, typeof value === "boolean" ? value : String(value ?? "")];
    }),
  );
