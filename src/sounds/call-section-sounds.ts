import type { SoundEngine } from "./notification-sounds";
import type { SectionSoundManager } from "./section-sounds";
import { soundSectionOf } from "./sound-sections";

export interface CallSectionSoundsOptions {
  manager: SectionSoundManager;
  getOwner: () => string | null | undefined;
  /** The engine of the whole device, which may still play the tone of an outgoing call. */
  getLegacy: () => SoundEngine | undefined;
}

/** Lets an incoming call ring with the melody that the account has chosen for the section of the call. */
export function createCallSectionSounds({ manager, getOwner, getLegacy }: CallSectionSoundsOptions) {
  function stop(): void {
    manager.stopRing();
    getLegacy()?.stopRing();
  }

  return {
    /** Answers whether it is heard. */
    message(call: { notification_section?: string }): boolean {
      const owner = getOwner();
      if (!owner) return false;
      manager.setOwner(owner);
      return manager.message(owner, soundSectionOf(call));
    },
    /** Answers whether it rings. */
    start(call: { mode?: string; notification_section?: string }): boolean {
      const owner = getOwner();
      if (!owner) return false;
      manager.setOwner(owner);
      stop();
      return manager.startRing(owner, soundSectionOf(call), call.mode === "video" ? "video" : "audio");
    },
    stop,
  };
}
