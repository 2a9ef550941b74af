import type { FormFields } from "../forms/form-fields";
import { localDateInput } from "../kit/local-time";
import { sameData } from "../kit/same-data";
import type { CrmPayload } from "./crm-records";

/** Turns the fields of a form into a record and back. Forms hold rubles and local time, records kopecks and ms. */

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

/** Whether the record says all that this payload does. The server may know more of it. */
export const hasPayload = (record: { payload: CrmPayload }, payload: CrmPayload): boolean =>
  Object.entries(payload).every(([name, value]) => sameData(record.payload[name], value));
