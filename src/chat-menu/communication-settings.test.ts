import { afterEach, expect, test, vi } from "vitest";
import type { OwnProfile, State } from "../app/app";
import { testApp } from "../app/app-testing";
import { hasUnsavedForm } from "../kit/edited-forms";
import { openCommunicationSettings, openSection } from "./communication-settings";

/**
 * The cast hides that this is null once the dialog is gone, which some tests wait for.
 */
const dialog = () => document.querySelector<HTMLDialogElement>("dialog.sheet") as HTMLDialogElement;
const box = (name: string) => dialog().querySelector<HTMLInputElement>(`[name=${name}]`) as HTMLInputElement;
const notice = vi.fn();
const save = () => dialog().querySelector<HTMLButtonElement>("[type=submit]") as HTMLButtonElement;
const status = () => dialog().querySelector("[role=status]")?.textContent;

afterEach(() => {
  document.body.replaceChildren();
});

test("the general setting is saved and shown in the profile, in its open form too", async () => {
  const profile = { name: "Анна", allow_calls: 1 } as OwnProfile;
  const state = { me: { id: "anna", profile } } as State;
  // A request with a body is answered with that same body, as if the server had stored it; one
  // without gets the stored settings.
  const api = vi.fn(async (_: string, body?: unknown) => body ?? { peer: "*", calls: true, voice: true });
  document.body.innerHTML = '<form id="profileForm"><input name="allow_calls" type="checkbox" checked></form>';
  await openSection(testApp({ state, api })).actions.communicationPeer("*");
  expect([box("calls").checked, box("voice").checked]).toEqual([true, true]);
  // Loading sets the default of each box along with its state, so nothing counts as edited until
  // the click below.
  expect(hasUnsavedForm(document)).toBe(false);
  box("calls").click();
  expect(hasUnsavedForm(document)).toBe(true);
  save().click();
  await vi.waitFor(() => expect(status()).toBe("Настройки сохранены."));
  expect(api).toHaveBeenLastCalledWith("communication-preferences", { peer: "*", calls: false, voice: true }, "anna");
  // The profile keeps the permission as the number 0 or 1, while the dialog works with booleans.
  expect(state.me?.profile?.allow_calls).toBe(0);
  // the profile in `state` is changed, not the object that the client has read
  expect(profile.allow_calls).toBe(1);
  expect(document.querySelector<HTMLInputElement>("#profileForm input")?.checked).toBe(false);
  // neither the dialog nor the form asks before it closes
  expect(hasUnsavedForm(document)).toBe(false);
});

test("calls that were switched off in the open profile stay off when only the voice messages are changed above it", async () => {
  const api = async (_: string, body?: unknown) => body ?? { peer: "*", calls: true, voice: true };
  document.body.innerHTML = '<form id="profileForm"><input name="allow_calls" type="checkbox" checked></form>';
  const profile = document.querySelector("#profileForm input") as HTMLInputElement;
  // Now unchecked with a default of checked: an edit of the profile form that nobody has saved.
  profile.click();
  await openSection(testApp({ state: { me: { id: "anna" } } as State, api })).actions.communicationPeer("*");
  box("voice").click();
  save().click();
  await vi.waitFor(() => expect(status()).toBe("Настройки сохранены."));
  // still a change that waits for the button of the profile
  expect([profile.checked, profile.defaultChecked]).toEqual([false, true]);
});

test("nothing can be changed while it is being saved, and whoever closes it learns of a failure", async () => {
  let fail = (_: Error) => {};
  const saving = new Promise((_, reject) => {
    fail = reject;
  });
  const api = async (_: string, body?: unknown) => (body ? saving : { peer: "boris", calls: true, voice: true });
  await openCommunicationSettings({ owner: "anna", peer: "boris", api, notice, isCurrent: () => true });
  box("calls").click();
  save().click();
  // Checked straight after the click, so the boxes have to be locked before the first wait of the
  // save.
  expect([box("calls").disabled, box("voice").disabled]).toEqual([true, true]);
  // From here the dialog can't show the failure in its status line, so it has to go to `notice`.
  dialog().close();
  await vi.waitFor(() => expect(dialog()).toBeNull());
  fail(new Error("Нет связи"));
  const text = "Нет подтверждения, что настройки звонков и голосовых сохранены. Нет связи";
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith(text, expect.anything()));
});

test("without the stored settings nothing can be changed, and another account sees none", async () => {
  let owner = "anna";
  const isCurrent = (account: string) => account === owner;
  const fail = async () => Promise.reject(new Error("Нет связи"));
  await openCommunicationSettings({ owner, peer: "boris", api: fail, notice, isCurrent });
  expect([status(), box("calls").disabled, box("voice").disabled, save().disabled]).toEqual([
    "Нет связи",
    true,
    true,
    true,
  ]);
  dialog().close();
  // The helper takes the first sheet in the document, so the old one has to be gone before the
  // next opens.
  await vi.waitFor(() => expect(dialog()).toBeNull());

  const answer = async () => {
    // The account changes while the settings are on their way, so the check after the read fails:
    // the dialog closes and the caller gets nothing.
    owner = "vera";
    return { peer: "boris", calls: false, voice: false };
  };
  expect(
    await openCommunicationSettings({ owner: "anna", peer: "boris", api: answer, notice, isCurrent }),
  ).toBeUndefined();
  await vi.waitFor(() => expect(dialog()).toBeNull());
});
