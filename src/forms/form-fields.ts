/** The content of a form by the names of its fields: true or false for a box. Files are left out. */
export type FormFields = Record<string, string | boolean>;

export type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

export const isBox = (field: Field): field is HTMLInputElement => field.type === "checkbox";

/** The fields whose content can be stored and filled in again. */
export const fieldsOf = (form: HTMLFormElement): Field[] =>
  [...form.elements].filter(
    (field): field is Field =>
      field.matches("input[name], select[name], textarea[name]") &&
      !field.matches("[type=file], [type=password], [type=submit], [type=button]"),
  );

export const readFields = (form: HTMLFormElement): FormFields =>
  Object.fromEntries(fieldsOf(form).map((field) => [field.name, isBox(field) ? field.checked : field.value]));

/** A field that `fields` doesn't name stays as it is. */
export function fillFields(form: HTMLFormElement, fields: FormFields): void {
  for (const field of fieldsOf(form)) {
    const value = fields[field.name];
    if (value === undefined) continue;
    if (isBox(field)) field.checked = value === true;
    else field.value = String(value);
  }
}

/** Gives each field the content that it was drawn with. Unlike a reset this fires no event, so no draft is written. */
export function emptyFields(form: HTMLFormElement): void {
  for (const field of fieldsOf(form))
    if (isBox(field)) field.checked = field.defaultChecked;
    else if (field instanceof HTMLSelectElement)
      field.selectedIndex = Math.max(
        [...field.options].findIndex((option) => option.defaultSelected),
        0,
      );
    else field.value = field.defaultValue;
}

/** Makes `fields` the content that the form was drawn with, so that it doesn't count as edited. */
export function drawFields(form: HTMLFormElement, fields: FormFields): void {
  for (const field of fieldsOf(form)) {
    const value = fields[field.name];
    if (value === undefined) continue;
    if (isBox(field)) field.defaultChecked = value === true;
    else if (field instanceof HTMLSelectElement)
      for (const option of field.options) option.defaultSelected = option.value === value;
    else field.defaultValue = String(value);
  }
}

/** What `fields` would show in the form, for somebody who has to tell one version from another. */
export function wordsOf(form: HTMLFormElement, fields: FormFields): string {
  const lines = fieldsOf(form).flatMap((field) => {
    const value = fields[field.name];
    const isShown = field.type !== "hidden" && !field.hidden && (field.type !== "radio" || field.value === value);
    if (!value || !isShown || isBox(field)) return [];
    const label = field.closest("label")?.firstChild?.textContent?.trim();
    const option = field instanceof HTMLSelectElement && [...field.options].find((one) => one.value === value);
    const text = option ? option.text : String(value);
    return [label ? `${label}: ${text}` : text];
  });
  return lines.join(" · ");
}
