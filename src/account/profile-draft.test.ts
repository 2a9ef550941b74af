/*
 * Checks that changed places are merged with what the server has when the form is opened again.
 * Each case changes one form, waits for its draft in the store, and opens a second form for the
 * same owner with other saved places. One letter stands for one place, so the results read as
 * short strings.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createLifetime } from "../kit/lifetime";
import { createTextDraftStore } from "../store/draft-store";
import * as store from "../store/offline-store";
import { emptyTerritory, type ProfileTerritory } from "../territory/profile-territories";
import { keepProfileChanges } from "./profile-draft";

/** The places of a profile, by their first letters. */
const placesOf = (cities: string) => [...cities].map((city) => ({ ...emptyTerritory, city }));

/** Opens the form as the server has the profile now. */
function openForm(saved: string) {
  const form = document.createElement("form");
  document.body.append(form);
  // Stands in for the rows of the form: a restored draft arrives through `replace`, and `shown`
  // reads it here.
  let rows: readonly ProfileTerritory[] = placesOf(saved);
  const territories = {
    add: () => undefined,
    list: () => [...rows],
    read: () => [...rows],
    replace: (places: readonly ProfileTerritory[]) => {
      rows = places;
    },
  };
  // The lifetime is never ended, as when a page is killed. Ending it would delete the draft,
  // because that counts as closing the form on purpose.
  const [life, isCurrent, onRestored] = [createLifetime(), () => true, () => undefined];
  keepProfileChanges({ form, owner: "anna", territories, life, isCurrent, onRestored });
  return {
    shown: () => rows.map(({ city }) => city).join(""),
    change(cities: string): void {
      rows = placesOf(cities);
      // Replacing the rows fires nothing by itself; the event makes the change noticeable.
      form.dispatchEvent(new Event("input"));
    },
  };
}

beforeEach(() => store.activateOfflineOwner("anna", undefined, true));
afterEach(async () => {
  document.body.replaceChildren();
  await store.clearSnapshots();
});

// The columns are the places at first, after the change, on the server later, and as expected. In
// the third case П was removed from "КП" while С was added elsewhere, so "КПС" becomes "КС". In
// the last, У was added on both sides and appears once.
test.each([
  ["nothing was saved since", "КП", "УКП", "КП", "УКП"],
  ["another device has replaced a place", "К", "КУ", "С", "СУ"],
  ["another device has added one", "КП", "К", "КПС", "КС"],
  ["another device has added the same", "К", "КУ", "КУ", "КУ"],
])("changed places come back when the page was killed, and %s", async (_, before, changed, saved, expected) => {
  openForm(before).change(changed);
  const draft = () => createTextDraftStore().read("anna", "chat", "own-profile");
  // The draft is written asynchronously; a form opened sooner might find nothing to restore.
  await expect.poll(async () => (await draft())?.body ?? "").toContain("territories");
  const again = openForm(saved);
  await expect.poll(again.shown).toBe(expected);
});
