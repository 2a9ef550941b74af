/*
 * Checks how changeRecord settles competing writes from two stores on one database, and how its
 * answers tell an unchanged record from a changed account.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isRecord } from "../kit/records";
import { captureIdentity, changeRecord, isCurrentIdentity } from "./device-record";
import { createOfflineStore, type OfflineIdentity, type OfflineStore } from "./offline-store";

interface Claim {
  by: string;
}

const readClaim = (value: unknown): Claim | null =>
  isRecord(value) && typeof value.by === "string" ? { by: value.by } : null;

let name = "";
let here: OfflineStore;
let there: OfflineStore;
let anna: OfflineIdentity;

beforeEach(async () => {
  name = `record-${crypto.randomUUID()}`;
  [here, there] = [createOfflineStore({ name }), createOfflineStore({ name })];
  await here.activateOfflineOwner("anna");
  const identity = await captureIdentity(here, "anna");
  if (!identity) throw new Error("not captured");
  anna = identity;
});
afterEach(() => {
  void deleteDB(name);
});

test("of many windows that claim something at once exactly one wins, and all know who", async () => {
  // The step answers undefined once a claim exists, so a later caller leaves the record alone and
  // gets the winner's value with isOwn false.
  const claim = (store: OfflineStore, by: string) =>
    changeRecord(store, anna, "claim", readClaim, (old) => (old ? undefined : { by }));
  const results = await Promise.all([claim(here, "a"), claim(there, "b"), claim(here, "c"), claim(there, "d")]);
  expect(results.filter((result) => result?.isOwn)).toHaveLength(1);
  expect(new Set(results.map((result) => result?.value?.by)).size).toBe(1);
});

test("nothing to change is no refusal, another account is one", async () => {
  const leave = () => changeRecord(here, anna, "none", readClaim, () => undefined);
  // An object with null values means that the account still holds but nothing was written; a bare
  // null is kept for the changed account.
  expect(await leave()).toEqual({ value: null, before: null, isOwn: false });
  // The confirmed flag lets boris take a device that is still anna's.
  await there.activateOfflineOwner("boris", undefined, true);
  expect(await isCurrentIdentity(here, anna)).toBe(false);
  expect(await captureIdentity(here, "anna")).toBe(null);
  expect(await leave()).toBe(null);
  // Even a step that has something to write gets null, because `anna` was captured before the
  // change.
  expect(await changeRecord(here, anna, "none", readClaim, () => ({ by: "late" }))).toBe(null);
});
