/*
 * Plays through a page start: one manager saves a custom tone and is destroyed, then the page
 * opens with a new manager that must find the tone in storage. Two identical inbox events must
 * lead to a single chime.
 */
import { expect, test, vi } from "vitest";
import type { App } from "../app/app";
import { openSection } from "./page-sounds";
import { createSectionSoundSettings } from "./section-sound-settings";
import type { SectionSoundManager } from "./section-sounds";
import { createRecorder, sineFile } from "./sound-testing";

/** Records what the page plays from now on. */
function record() {
  const recorder = createRecorder();
  vi.stubGlobal("AudioContext", recorder.device.AudioContext);
  return recorder;
}

test("the first message after a start is heard with the own file already, in one window of several", async () => {
  const owner = crypto.randomUUID();
  const getOwner = () => owner;
  record();
  const { manager } = createSectionSoundSettings({ getOwner });
  manager.setOwner(owner);
  const tone = { blob: sineFile({ hz: 1000 }), name: "Гудок.wav", duration: 1 };
  await manager.forSection("chats").saveCustomTone("message", tone, null);
  manager.destroy();

  const recorder = record();
  // Without a recorded press, playSound would skip both the lock that picks one window and the
  // preparation of the engine.
  vi.spyOn(navigator, "userActivation", "get").mockReturnValue({ hasBeenActive: true, isActive: false });
  openSection({ getOwner, notice: () => {} } as unknown as App);
  const chime = vi.spyOn(window.quilbaSectionSounds as SectionSoundManager, "message");
  const detail = { before: [], after: [{ id: "anna", unread: 1 }] };
  const heard = await recorder.listen({
    async 0() {
      // every window of the device gets this event
      for (const _ of [1, 2]) window.dispatchEvent(new CustomEvent("quilba-inbox-changed", { detail }));
      await expect.poll(() => chime.mock.calls.length).toBe(1);
    },
  });
  // 1000 Hz is the pitch of the saved file, so its tone has sounded and no other.
  expect(heard.map(({ hz }) => hz)).toEqual([1000]);
  // Counted again after the recording, so that a late second chime would show.
  expect(chime).toHaveBeenCalledTimes(1);
  window.quilbaSectionSounds?.destroy();
  vi.unstubAllGlobals();
});
