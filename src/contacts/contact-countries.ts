import { getCountries, getCountryCallingCode } from "libphonenumber-js/min";

/** The country codes to choose from. The sign-in page reads the same table from a file that the build writes. */

export interface CountryOption {
  value: string;
  label: string;
  region: string;
}

export function contactCountryOptions(locale = "ru"): CountryOption[] {
  const names = new Intl.DisplayNames(locale, { type: "region" });
  const { compare } = new Intl.Collator(locale);
  return getCountries()
    .filter((region) => region !== "UA")
    .map((region) => {
      const value = `+${getCountryCallingCode(region)}`;
      return { value, label: `${names.of(region) ?? region} ${value}`, region };
    })
    .sort((a, b) => compare(a.label, b.label));
}

function optionElement({ value, label, region }: CountryOption, isChosen: boolean): HTMLOptionElement {
  const option = new Option(label, value, isChosen, isChosen);
  option.dataset.region = region;
  return option;
}

/** Fills the select and keeps its choice; without one it is Russia. */
export function mountContactCountries(select: HTMLSelectElement): void {
  const chosen = select.value || "+7";
  const isChosen = ({ value, region }: CountryOption) => value === chosen && (value !== "+7" || region === "RU");
  select.replaceChildren(
    ...contactCountryOptions().map((row) => optionElement(row, isChosen(row))),
    new Option("Другой — введите полный номер с +кодом", ""),
  );
}

/** Chooses the option of a saved contact. The region decides when several countries share a code. */
export function restoreContactCountry(select: HTMLSelectElement, code: string, region: string): void {
  const rows = [...select.options];
  const option =
    rows.find((row) => row.dataset.region === region && row.value === code) ??
    (code === "+7" ? rows.find((row) => row.dataset.region === "RU") : undefined) ??
    rows.find((row) => row.value === code);
  if (option) option.selected = true;
  else select.value = code;
}
