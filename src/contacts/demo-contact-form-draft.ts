import type { KeptFields } from "../forms/kept-fields";
import { keepToldFields } from "../forms/told-fields";
import { isRecord } from "../kit/records";
import { restoreContactCountry } from "./contact-countries";

/**
 * Stores an unfinished entry on the device, so that it survives a reload, a closed page or saving without a network.
 */

const texts = ["name", "phone", "email", "comment", "info"];
const fieldNames = ["id", "phone_country", ...texts];
const region = "__country_region";

type FormValues = Record<string, string>;

const fieldOf = (form: HTMLFormElement, name: string) =>
  form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement | null;

const countryOf = (form: HTMLFormElement) => fieldOf(form, "phone_country") as HTMLSelectElement | null;

function valuesOf(form: HTMLFormElement): FormValues {
  const values = Object.fromEntries(fieldNames.map((name) => [name, fieldOf(form, name)?.value ?? ""]));
  const base = form.dataset.base ?? "";
  return { ...values, base, [region]: countryOf(form)?.selectedOptions[0]?.dataset.region ?? "" };
}

function readValues(values: unknown): FormValues {
  if (!isRecord(values)) throw new Error("Сохранённый контакт повреждён.");
  return Object.fromEntries(
    Object.entries(values).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
  );
}

function fillForm(form: HTMLFormElement, values: FormValues): void {
  for (const name of ["id", ...texts]) {
    const field = fieldOf(form, name);
    if (field) field.value = values[name] ?? "";
  }
  form.dataset.base = values.base ?? "";
  const country = countryOf(form);
  if (country) restoreContactCountry(country, values.phone_country ?? "", values[region] ?? "");
  form.hidden = !texts.some((name) => values[name]);
}

const nameOf = (values: FormValues) => texts.flatMap((name) => values[name] || []).join(" · ") || "Пустая форма";

/** Null when what was kept can't be read: the form then keeps nothing. */
export const bindContactFormDraft = (
  form: HTMLFormElement,
  status: HTMLElement,
  owner: string,
): Promise<KeptFields<FormValues> | null> =>
  keepToldFields<FormValues>(form, {
    status,
    owner,
    scope: "chat",
    target: "demo-contact-form-v1",
    maxLength: 4000,
    read: readValues,
    // this draft is never sent, so it needs no id of its own
    renew: (values) => values,
    valuesOf,
    fillForm,
    restored: "Восстановлен незавершённый контакт.",
    versions: "Сохранённые версии формы",
    title: "Версии контакта",
    nameOf,
  });
