import { reportFault, unheard } from "../kit/faults";
import { wakeSound } from "../media/wake-sound";

export interface AudioOutputOptions {
  AudioContext?: new () => AudioContext;
  /** Something is still to be heard. */
  isSounding: () => boolean;
  restAfterMs?: number;
}

/**
 * The audio context of one engine. A browser lets it run only after a press on the page. One that runs keeps the sound
 * system of a phone awake in silence too, so it rests while there is nothing to play; from then on it may wake by itself.
 */
export function createAudioOutput({
  AudioContext = window.AudioContext,
  isSounding,
  restAfterMs = 5000,
}: AudioOutputOptions) {
  let context: AudioContext | null = null;
  let mayRun = false;
  let isEnded = false;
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
      else void context?.suspend().catch(unheard);
    }, restAfterMs);
  }

  return {
    getContext,

    /** Answers whether sound may be played now. Before the first press that can take until then. */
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

    /** Before each sound: the context to play it on, if it may run. */
    wake(): AudioContext | null {
      if (!mayRun || !context || context.state === "closed") return null;
      if (context.state !== "running") context.resume().catch(unheard);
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
