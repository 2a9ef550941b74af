import { plainName } from "./location-countries";
import { territoryCity } from "./profile-territories";
import { fieldOf, selectorOf } from "./territory-fields";

/**
 * A district lies in its city: when somebody writes another city in `box`, its districts become empty. One that he has
 * written himself stays until he searches with it, because he may only be mending the name of its city. Answers with a
 * function that finds the districts which go with the city as it stands there now, before its field is left.
 */
export function bindDistricts(box: HTMLElement): () => HTMLInputElement[] {
  let before = "";
  let written = new WeakMap<EventTarget, string>();
  const isCity = ({ target }: Event) => target === fieldOf(box, "city");
  const cityName = (): string => {
    const [country = "", city = ""] = (["country", "city"] as const).map((role) => fieldOf(box, role)?.value);
    return plainName(territoryCity({ country, city }));
  };
  const findLeaving = (): HTMLInputElement[] => {
    // a district that was written first belongs to the city that follows
    if (before === "" || before === cityName()) return [];
    const districts = [...box.querySelectorAll<HTMLInputElement>(selectorOf("district"))];
    return districts.filter((field) => written.get(field) !== field.value);
  };

  box.addEventListener("focusin", (event) => {
    if (isCity(event)) before = cityName();
  });
  box.addEventListener("input", ({ target }) => {
    if (target instanceof HTMLInputElement && target.matches(selectorOf("district"))) written.set(target, target.value);
  });
  box.addEventListener("submit", () => {
    written = new WeakMap();
  });
  box.addEventListener("change", (event) => {
    if (!isCity(event)) return;
    const leaving = findLeaving();
    before = cityName();
    for (const field of leaving) field.value = "";
    // for the form's draft: an event of their own would open their suggestions
    if (leaving.length > 0) (fieldOf(box, "lat") ?? box).dispatchEvent(new Event("input", { bubbles: true }));
  });
  return findLeaving;
}
