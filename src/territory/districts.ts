import { plainName } from "./location-countries";
import { territoryCity } from "./profile-territories";
import { fieldOf, selectorOf } from "./territory-fields";

/** A district lies in its city: when somebody writes another city in `box`, its districts become empty. */
export function bindDistricts(box: HTMLElement): void {
  let before = "";
  /** The name of the city when the event is about its field. */
  const cityOf = ({ target }: Event): string | null => {
    const city = fieldOf(box, "city");
    return city && target === city
      ? plainName(territoryCity({ country: fieldOf(box, "country")?.value ?? "", city: city.value }))
      : null;
  };
  box.addEventListener("focusin", (event) => {
    before = cityOf(event) ?? before;
  });
  box.addEventListener("change", (event) => {
    const now = cityOf(event);
    if (now === null || now === before) return;
    // a district that was written first belongs to the city that follows
    const hasLeft = before !== "";
    before = now;
    if (!hasLeft) return;
    for (const field of box.querySelectorAll<HTMLInputElement>(selectorOf("district"))) field.value = "";
    // for the form's draft: an event of their own would open their suggestions
    (fieldOf(box, "lat") ?? box).dispatchEvent(new Event("input", { bubbles: true }));
  });
}
