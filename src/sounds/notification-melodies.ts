/** The built-in sounds as lists of notes. The device generates them, so nothing is downloaded. */

export type MelodyKind = "message" | "audio" | "video";
export type SoundKind = MelodyKind | "ringback" | "busy";
export type MelodyId = "classic" | "gentle" | "pulse" | "custom";

/** The frequency in Hz; then the start within the melody and the duration, both in seconds. */
export type Note = readonly [frequency: number, start: number, duration: number];

export const melodyKinds: readonly MelodyKind[] = ["message", "audio", "video"];

export const isMelodyKind = (value: unknown): value is MelodyKind => melodyKinds.some((kind) => kind === value);

export const melodyOptions = [
  { id: "classic", title: "Классическая QUILBA" },
  { id: "gentle", title: "Мягкая" },
  { id: "pulse", title: "Короткие сигналы" },
] as const;

type BuiltInMelody = (typeof melodyOptions)[number]["id"];

const melodies: Record<MelodyKind, Record<BuiltInMelody, readonly Note[]>> = {
  message: {
    classic: [
      [587.33, 0, 0.34],
      [880, 0.15, 0.48],
    ],
    gentle: [
      [523.25, 0, 0.4],
      [659.25, 0.25, 0.45],
    ],
    pulse: [
      [783.99, 0, 0.16],
      [783.99, 0.28, 0.16],
    ],
  },
  audio: {
    classic: [
      [293.66, 0, 0.52],
      [369.99, 0.25, 0.56],
      [440, 0.53, 0.7],
      [369.99, 1.05, 0.65],
    ],
    gentle: [
      [261.63, 0, 0.6],
      [329.63, 0.4, 0.6],
      [392, 0.8, 0.8],
    ],
    pulse: [
      [440, 0, 0.22],
      [440, 0.4, 0.22],
      [440, 0.8, 0.22],
    ],
  },
  video: {
    classic: [
      [349.23, 0, 0.5],
      [440, 0.23, 0.55],
      [587.33, 0.5, 0.65],
      [523.25, 0.96, 0.7],
    ],
    gentle: [
      [392, 0, 0.55],
      [493.88, 0.4, 0.55],
      [587.33, 0.8, 0.75],
    ],
    pulse: [
      [523.25, 0, 0.22],
      [523.25, 0.4, 0.22],
      [523.25, 0.8, 0.22],
    ],
  },
};

/** The tones of an outgoing call, which can't be changed. */
export const soundMotifs: Record<Exclude<SoundKind, MelodyKind>, readonly Note[]> = {
  ringback: [[425, 0, 1]],
  busy: [
    [425, 0, 0.22],
    [425, 0.44, 0.22],
    [425, 0.88, 0.22],
    [425, 1.32, 0.22],
  ],
};

/** Whether this kind has a built-in melody with this id. */
export const validMelody = (kind: unknown, id: unknown): id is BuiltInMelody =>
  isMelodyKind(kind) && melodyOptions.some((option) => option.id === id);

export function melodyNotes(kind: MelodyKind, id: string = "classic"): readonly Note[] {
  if (!validMelody(kind, id)) throw new Error("Выберите мелодию QUILBA");
  return melodies[kind][id];
}
