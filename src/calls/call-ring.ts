import { reportFault } from "../kit/faults";
import { createCallSectionSounds } from "../sounds/call-section-sounds";
import type { SoundEngine } from "../sounds/notification-sounds";
import type { SectionSoundManager } from "../sounds/section-sounds";
import type { CallJob } from "./call-job";

export interface CallRingOptions {
  getOwner: () => string | null;
  device: SoundEngine;
  /** The melodies of the signed-in account. Without them the device's own ringtone is used. */
  getSectionSounds?: () => SectionSoundManager | undefined;
}

/** A sound that fails must not keep anybody from answering the call. */
function attempt(step: () => void): void {
  try {
    step();
  } catch (error) {
    reportFault(error);
    // the call goes on without this sound
  }
}

/** The sounds of a call: ringtone, ringback, and the chime of a question during a conversation. */
export function createCallRing({ getOwner, device, getSectionSounds }: CallRingOptions) {
  const sections = () => {
    const manager = getSectionSounds?.();
    return manager && createCallSectionSounds({ manager, getOwner, getLegacy: () => device });
  };

  return {
    /** Starts the ringtone of an incoming call. */
    start({ mode, notification_section }: Pick<CallJob, "mode" | "notification_section">): void {
      attempt(() => {
        const own = sections();
        if (own) own.start({ mode, notification_section });
        else device.startRing(mode);
      });
    },
    /** Sounds once, like a message. */
    chime({ notification_section }: Pick<CallJob, "notification_section">): void {
      attempt(() => {
        const own = sections();
        if (own) own.message({ notification_section });
        else device.message();
      });
    },
    /** Starts the tone that the caller hears while the other side rings. */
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
