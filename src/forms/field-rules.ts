import { FieldError, showFieldError } from "./field-error";

/** Says at a field which of its rules is broken. The browser's own bubble can't point into a folded part of the form. */

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const broken = ":is(input, select, textarea):invalid";

/** The caption of the field, without what else stands in its label. */
function nameOf(field: Field): string {
  const captions = [...(field.labels?.[0]?.childNodes ?? [])].map((part) => part.textContent?.trim());
  return field.ariaLabel ?? captions.find(Boolean) ?? "";
}

const numeral = (value: string) => Number(value).toLocaleString("ru");

function numberFor({ min, max, step, validity }: HTMLInputElement): string {
  const isBetween = !validity.badInput && !validity.rangeUnderflow && !validity.rangeOverflow;
  if (isBetween) return ["", "1"].includes(step) ? "целое число" : `число с шагом ${numeral(step)}`;
  if (min && max) return `число от ${numeral(min)} до ${numeral(max)}`;
  return min ? `число не меньше ${numeral(min)}` : "число";
}

function reasonOf(field: Field): string {
  const name = nameOf(field);
  const { valueMissing, badInput, tooShort } = field.validity;
  if (valueMissing && !badInput) {
    if (field.type === "checkbox") return `Отметьте «${name}».`;
    const isChosen = field instanceof HTMLSelectElement || field.type === "file";
    return isChosen ? `Выберите «${name}».` : `Заполните поле «${name}».`;
  }
  if (field instanceof HTMLInputElement && field.type === "number") return `${name}: нужно ${numberFor(field)}.`;
  if (field.title) return field.title;
  return tooShort && !(field instanceof HTMLSelectElement)
    ? `${name}: нужно не меньше ${field.minLength} знаков.`
    : `Проверьте поле «${name}».`;
}

function errorOf(field: Field): FieldError {
  const group = field.type === "radio" && field.closest("fieldset");
  // the heading of such a group asks for the choice
  return group
    ? new FieldError(`${group.querySelector("legend")?.textContent}.`, group)
    : new FieldError(reasonOf(field), field);
}

/** From now on the page itself tells why a form can't be sent yet. */
export function tellFieldRules(): void {
  const tell = (event: Event) => {
    const field = event.target as Field;
    if (!field.form) return;
    event.preventDefault();
    // the browser names every field: people mend one after the other
    if (field === field.form.querySelector(broken)) showFieldError(errorOf(field), field.form);
  };
  document.addEventListener("invalid", tell, { capture: true });
  // the browser calls a date or a choice wrong before anybody could make it
  document.addEventListener("focusin", ({ target }) => {
    if (target instanceof HTMLInputElement && target.validity.valueMissing) target.ariaInvalid ??= "false";
  });
}
