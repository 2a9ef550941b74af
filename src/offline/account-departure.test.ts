/*
 * Checks when a page leaves for another account, using fake identities and a `leave` that records
 * its calls instead of navigating. The cases go through `check`, `signedOut` and `otherAccount`,
 * with "u1" as the page's owner throughout. The tests share the `suspendSnapshots` mock and the
 * document's body, so both are reset after each one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createAccountDeparture } from "./account-departure";

const suspendSnapshots = vi.fn(async () => true);

afterEach(() => {
  suspendSnapshots.mockClear();
  document.body.hidden = false;
});

// A holder of null counts as a change, because it differs from "u1". A store that rejects does
// not: `check` then takes the page's own owner as the holder and stays.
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
      store: { offlineIdentity: async () => ({ owner: await holder(), epoch: 1 }), suspendSnapshots },
      leave: (address) => addresses.push(address),
    });
    await departure.check();
    expect(addresses).toEqual(isLeft ? ["/"] : []);
    expect(document.body.hidden).toBe(isLeft);
  });
}

test("Back, pressed on the emptied page, doesn't keep it", async () => {
  const leave = vi.fn();
  const store = { offlineIdentity: async () => ({ owner: "u2", epoch: 1 }), suspendSnapshots };
  await createAccountDeparture({ getOwner: () => "u1", store, leave }).check();
  // The check has already called `leave` once. Each popstate runs the departure again, which
  // registers a new one-time listener, so the count goes to 2 and then 3.
  for (const times of [2, 3]) {
    window.dispatchEvent(new PopStateEvent("popstate"));
    expect(leave).toHaveBeenCalledTimes(times);
  }
});

// `[[1]]` is one call with epoch 1. For "u2" there must be no call, since suspending would close
// the store of the new holder.
for (const [name, holder, calls] of [
  ["closes the device", "u1", [[1]]],
  ["leaves the device to the account that has taken it over", "u2", []],
] as const) {
  test(`a session that has ended ${name}, then the page goes`, async () => {
    const addresses: string[] = [];
    const store = { offlineIdentity: async () => ({ owner: holder, epoch: 1 }), suspendSnapshots };
    const leave = (address: string) => {
      // Checked inside `leave`, because the order matters: the device has to be closed before the
      // page goes. A check after `signedOut` couldn't tell the two orders apart.
      expect(suspendSnapshots.mock.calls).toEqual(calls);
      addresses.push(address);
    };
    await createAccountDeparture({ getOwner: () => "u1", store, leave }).signedOut();
    expect(addresses).toEqual(["/"]);
  });
}

const anotherOne = async () => ({ id: "u2" });

for (const [name, readAccount, field, isSending, isLeft] of [
  ["names another one", anotherOne, "", false, true],
  ["names this one after all", async () => ({ id: "u1" }), "", false, false],
  ["does not answer", async () => Promise.reject(new Error("no network")), "", false, false],
  ["names another one, while a form holds what was typed", anotherOne, "Пеку хлеб", false, false],
  ["names another one, while a form is being sent", anotherOne, "Пеку хлеб", true, false],
] as const) {
  test(`a read was refused for another account, and the server ${name}`, async () => {
    const form = document.createElement("form");
    const input = form.appendChild(document.createElement("input"));
    document.body.append(form);
    input.value = field;
    form.toggleAttribute("data-sending", isSending);
    const addresses: string[] = [];
    const leave = (address: string) => addresses.push(address);
    // No store is given, since `otherAccount` decides by the server's answer and the forms in the
    // document.
    await createAccountDeparture({ getOwner: () => "u1", leave, readAccount }).otherAccount();
    expect(addresses).toEqual(isLeft ? ["/"] : []);
    // The whole document is searched for forms, so one left behind would count in the next case.
    form.remove();
  });
}
