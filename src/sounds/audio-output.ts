import { reportFault, unheard } from "../kit/faults";
import { wakeSound } from "../media/wake-sound";

export interface AudioOutputOptions {
  AudioContext?: new () => AudioContext;
  /** Whether a sound is playing. */
  isSounding: () => boolean;
  restAfterMs?: number;
}

/**
 * The audio context of one engine. A browser allows it only after a press on the page. A running context keeps the
 * phone's audio system awake even in silence, so it is suspended when nothing plays, and can later resume by itself.
 */
export function createAudioOutput({
  AudioContext = window.AudioContext,
  isSounding,
  restAfterMs = 2500,
}: AudioOutputOptions) {
  let context: AudioContext | null = null;
  let mayRun = false;
  let isEnded = false;
  /** The state of a context follows a moment after it was told to rest. */
  let isResting = false;
  let rest: ReturnType<typeof setTimeout> | undefined;

  function getContext(): AudioContext {
    if (!context || context.state === "closed") {
      context = new AudioContext();
      mayRun = false;
    }
    return context;
  }

  function restLater(): void {
    clearTimeout(rest);
    rest = setTimeout(() => {
      if (isSounding()) restLater();
      else {
        isResting = true;
        context?.suspend().catch(unheard);
      }
    }, restAfterMs);
  }

  return {
    getContext,

    /** Answers whether sounds can be played. It may not settle before the first press. */
    async unlock(): Promise<boolean> {
      if (mayRun && context?.state !== "closed") return true;
      try {
        if (!context) await wakeSound();
        if (isEnded) return false;
        const opened = getContext();
        if (opened.state !== "running") await opened.resume();
        mayRun = opened === context && opened.state === "running";
        restLater();
        return mayRun;
      } catch (error) {
        reportFault(error);
        return false;
      }
    },

    /** Call this before each sound. Returns the context, or null when it may not run. */
    wake(): AudioContext | null {
      if (!mayRun || !context || context.state === "closed") return null;
      if (isResting || context.state !== "running") context.resume().catch(unheard);
      isResting = false;
      restLater();
      return context;
    },

    end(): void {
      isEnded = true;
      clearTimeout(rest);
      mayRun = false;
      if (context && context.state !== "closed") context.close().catch(unheard);
    },
  };
}
