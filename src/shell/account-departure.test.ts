/*
 * Checks when a page that comes back into view hides itself and leaves for "/": if the device now
 * belongs to another account or to nobody, but not if its store fails to open.
 */
import { afterEach, expect, test } from "vitest";
import { createAccountDeparture } from "./account-departure";

// Leaving hides the body of the document that all cases share; without the reset the last case
// would find it still hidden.
afterEach(() => {
  document.body.hidden = false;
});

for (const [name, holder, isLeft] of [
  ["the page's account", async () => "u1", false],
  ["another account", async () => "u2", true],
  ["nobody any more", async () => null, true],
  ["a store that does not open", async () => Promise.reject(new Error("no store")), false],
] as const) {
  test(`a revived page on a device of ${name}`, async () => {
    const addresses: string[] = [];
    const departure = createAccountDeparture({
      getOwner: () => "u1",
      offlineOwner: holder,
      leave: (address) => addresses.push(address),
    });
    await departure.check();
    expect(addresses).toEqual(isLeft ? ["/"] : []);
    expect(document.body.hidden).toBe(isLeft);
  });
}
