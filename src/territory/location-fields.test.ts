/*
 * Checks what happens to the point and the district when the city of a place form changes. Each
 * test builds a real form from a profile with one territory, binds it, and then imitates the user
 * with focus and events, because the bound code reacts to these and not to plain assignments.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { OwnProfile } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { elementOf, html } from "../kit/html";
import { bindLocationFields, locationFields } from "./location-fields";

const kazan = {
  country: "Россия",
  city: "Россия · Казань",
  districts: [],
  lat: 55.79,
  lng: 49.12,
  radius: 5,
  active: true,
};
const profile = { ...kazan, district: "", territories: JSON.stringify([kazan]) } as unknown as OwnProfile;

afterEach(() => document.body.replaceChildren());

/**
 * `point` replaces only the coordinates of the form. The profile keeps the point of its territory,
 * so a test can open the form with either the same point or a different one.
 */
function open(point: { lat: number; lng: number }) {
  const form = elementOf(html`<form>${locationFields(profile, { place: { ...profile, ...point } })}</form>`);
  document.body.append(form);
  const state = testState("anna", { me: { id: "anna", profile } });
  bindLocationFields(form as HTMLFormElement, testApp({ state }));
  const field = (name: string) => form.querySelector(`[name="${name}"]`) as HTMLInputElement;
  return {
    field,
    /** Writes like a hand, which a form hears letter by letter. */
    type(name: string, text: string) {
      field(name).value = text;
      field(name).dispatchEvent(new Event("input", { bubbles: true }));
    },
    write(city: string) {
      // The focus comes first because the name of the city before the edit is remembered on
      // `focusin`. The change event alone would leave nothing to compare with.
      field("city").focus();
      field("city").value = city;
      field("city").dispatchEvent(new Event("change", { bubbles: true }));
    },
    point: () => [field("lat").value, field("lng").value],
  };
}

test("the profile's point goes when another city is written; one that was set by hand stays", () => {
  const taken = open(kazan);
  taken.write("казань");
  expect(taken.point()).toEqual(["55.79", "49.12"]);
  taken.write("Сочи");
  expect(taken.point()).toEqual(["", ""]);

  // This point equals that of no territory in the profile, so it counts as the user's own.
  const own = open({ lat: 43.6, lng: 39.7 });
  own.write("Сочи");
  expect(own.point()).toEqual(["43.6", "39.7"]);
});

test("another city takes the district away, and the draft hears of it; one that was written first stays", () => {
  const { field, write } = open(kazan);
  const heard = vi.fn();
  field("district").value = "Вахитовский район";
  write("казань ");
  expect(field("district").value).toBe("Вахитовский район");
  field("city").form?.addEventListener("input", () => heard(field("district").value));
  write("Троицк");
  expect(field("district").value).toBe("");
  expect(heard).toHaveBeenLastCalledWith("");
  // With the city empty, the next district has no city to leave. It is assigned without an input
  // event, so only the empty city can be what keeps it.
  write("");
  field("district").value = "Центр";
  write("Сочи");
  expect(field("district").value).toBe("Центр");
});

test("mending the name of the city leaves the district that was written by hand", () => {
  const { field, type, write } = open(kazan);
  write("Нижний Новгрод");
  // The input event marks this district as written by hand; a plain assignment would let the next
  // change of the city empty it.
  type("district", "Сормовский район");
  write("Нижний Новгород");
  expect(field("district").value).toBe("Сормовский район");
});
