import type { Note } from "./notification-melodies";

/** The reason for a sound. Sounds can be stopped by reason. */
export type Voice = "ring" | "message" | "busy" | "preview";

export interface NoteStyle {
  voice: Voice;
  /** From 0 to 1. */
  volume: number;
  /** A signal tone keeps its level, while a note of a melody fades out. */
  isSteady: boolean;
}

/** The volume of the tone and of its octave. */
const partials = [
  [1, 0.12],
  [2, 0.018],
] as const;
/** Stands for 0, which an exponential ramp can't reach. */
const silence = 0.0001;
const riseS = 0.045;
const releaseS = 0.08;

/** Plays lists of notes. The oscillator of each note is created when it begins and released at its end. */
export function createNotePlayer() {
  const sounding = new Map<OscillatorNode, { gain: GainNode; voice: Voice }>();

  function letGo(oscillator: OscillatorNode): void {
    oscillator.disconnect();
    sounding.get(oscillator)?.gain.disconnect();
    sounding.delete(oscillator);
  }

  return {
    play(context: BaseAudioContext, notes: readonly Note[], { voice, volume, isSteady }: NoteStyle): void {
      // the clock goes on while the notes are made, which takes a slow phone longer than a short pause lasts
      const begin = context.currentTime + 0.01;
      for (const [frequency, offset, duration] of notes)
        for (const [multiple, level] of partials) {
          const start = begin + offset;
          const peak = Math.max(silence, level * volume);
          const gain = new GainNode(context, { gain: silence });
          gain.gain.setValueAtTime(silence, start);
          gain.gain.linearRampToValueAtTime(peak, start + riseS);
          if (isSteady) gain.gain.setValueAtTime(peak, start + Math.max(riseS, duration - releaseS));
          gain.gain.exponentialRampToValueAtTime(silence, start + duration);
          const oscillator = new OscillatorNode(context, { frequency: frequency * multiple });
          oscillator.connect(gain).connect(context.destination);
          oscillator.onended = () => letGo(oscillator);
          oscillator.start(start);
          oscillator.stop(start + duration + 0.025);
          sounding.set(oscillator, { gain, voice });
        }
    },

    isSounding: () => sounding.size > 0,

    /** Without a voice, stops all of them. */
    stop(voice?: Voice): void {
      for (const [oscillator, note] of sounding)
        if (voice === undefined || note.voice === voice) {
          oscillator.stop();
          letGo(oscillator);
        }
    },
  };
}
