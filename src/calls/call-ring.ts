import { reportFault } from "../kit/faults";
import { createCallSectionSounds } from "../sounds/call-section-sounds";
import type { SoundEngine } from "../sounds/notification-sounds";
import type { SectionSoundManager } from "../sounds/section-sounds";
import type { CallJob } from "./call-job";

export interface CallRingOptions {
  getOwner: () => string | null;
  device: SoundEngine;
  /** The melodies of the signed-in account; a page that has none rings as the device does. */
  getSectionSounds?: () => SectionSoundManager | undefined;
}

/** No sound that fails may keep somebody from answering. */
function attempt(step: () => void): void {
  try {
    step();
  } catch (error) {
    reportFault(error);
    // it stays silent
  }
}

/** What is heard before two people hear each other. */
export function createCallRing({ getOwner, device, getSectionSounds }: CallRingOptions) {
  const sections = () => {
    const manager = getSectionSounds?.();
    return manager && createCallSectionSounds({ manager, getOwner, getLegacy: () => device });
  };

  return {
    /** An incoming call. */
    start({ mode, notification_section }: Pick<CallJob, "mode" | "notification_section">): void {
      attempt(() => {
        const own = sections();
        if (own) own.start({ mode, notification_section });
        else device.startRing(mode);
      });
    },
    /** The other side is being called. */
    startRingback: (): void => attempt(() => device.startRingback()),
    stop(): void {
      attempt(() => sections()?.stop());
      attempt(() => device.stopRing());
    },
    busy: (): void => attempt(() => void device.busy()),
    unlock: (): void => attempt(() => void device.unlock()),
  };
}

export type CallRing = ReturnType<typeof createCallRing>;
