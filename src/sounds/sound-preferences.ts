import { isMelodyKind, type MelodyId, type MelodyKind, type SoundKind, validMelody } from "./notification-melodies";

export type PreferenceStorage = Pick<Storage, "getItem" | "setItem">;

export type VolumeGroup = "message" | "call";

export const volumeGroupOf = (kind: SoundKind | "call"): VolumeGroup => (kind === "message" ? "message" : "call");

export const isVolume = (value: number): boolean => value >= 0 && value <= 1;

/** What somebody chose for his sounds. Without a storage that works it holds as long as the page. */
export function createSoundPreferences(getStorage: () => PreferenceStorage) {
  function read(name: string): string | null {
    try {
      return getStorage().getItem(`quilba-${name}`);
    } catch {
      return null;
    }
  }

  function write(name: string, value: string): void {
    try {
      getStorage().setItem(`quilba-${name}`, value);
    } catch {
      // a browser may refuse, or be full
    }
  }

  function readVolume(group: VolumeGroup, usual: number): number {
    const text = read(`volume-${group}`)?.trim();
    return text && isVolume(Number(text)) ? Number(text) : usual;
  }

  function readMelody(kind: MelodyKind, usual: MelodyId): MelodyId {
    const id = read(`melody-${kind}`);
    return id === "custom" || validMelody(kind, id) ? id : usual;
  }

  let enabled = read("sounds-enabled") !== "off";
  const volumes = { message: readVolume("message", 0.7), call: readVolume("call", 0.8) };
  const melodies = {
    message: readMelody("message", "classic"),
    audio: readMelody("audio", "gentle"),
    video: readMelody("video", "gentle"),
  };

  return {
    isEnabled: () => enabled,
    setEnabled(value: boolean): void {
      enabled = value;
      write("sounds-enabled", value ? "on" : "off");
    },

    getVolume: (kind: SoundKind | "call"): number => volumes[volumeGroupOf(kind)],
    setVolume(group: VolumeGroup, value: number): void {
      if (!Object.hasOwn(volumes, group) || !isVolume(value)) throw new Error("Громкость от 0 до 1");
      volumes[group] = value;
      write(`volume-${group}`, String(value));
    },

    getMelody(kind: MelodyKind): MelodyId {
      if (!isMelodyKind(kind)) throw new Error("Неизвестный тип мелодии");
      return melodies[kind];
    },
    setMelody(kind: MelodyKind, id: MelodyId): void {
      melodies[kind] = id;
      write(`melody-${kind}`, id);
    },
  };
}
