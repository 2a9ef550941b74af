/*
 * Keeps the user's choices in memory and copies each change to the storage. Everything is read
 * once when the preferences are created and again on `follow`; the getters answer from memory.
 * Stored text is checked as it is read, and a value that doesn't pass gives way to the usual one.
 */
import { reportFault } from "../kit/faults";
import { isMelodyKind, type MelodyId, type MelodyKind, type SoundKind, validMelody } from "./notification-melodies";

export type PreferenceStorage = Pick<Storage, "getItem" | "setItem">;

export type VolumeGroup = "message" | "call";

const volumeGroupOf = (kind: SoundKind | "call"): VolumeGroup => (kind === "message" ? "message" : "call");

/**
 * NaN fails both comparisons, so text that isn't a number is refused too.
 */
const isVolume = (value: number): boolean => value >= 0 && value <= 1;

/** The user's sound preferences. If the storage doesn't work, they last as long as the page. */
export function createSoundPreferences(getStorage: () => PreferenceStorage) {
  function readItem(name: string): string | null {
    try {
      // `getStorage` is called inside the `try` because merely reaching the browser's storage can
      // throw.
      return getStorage().getItem(`quilba-${name}`);
    } catch (error) {
      reportFault(error);
      return null;
    }
  }

  function writeItem(name: string, value: string): void {
    try {
      getStorage().setItem(`quilba-${name}`, value);
    } catch (error) {
      reportFault(error);
      // the browser may forbid storage, or it may be full
    }
  }

  function readVolume(group: VolumeGroup, usual: number): number {
    const text = readItem(`volume-${group}`)?.trim();
    // Blank text must be caught first: `Number("")` is 0 and would silence the group. A stored "0"
    // is a non-empty string and counts. "0.35" gives 0.35, while "7" gives `usual`.
    return text && isVolume(Number(text)) ? Number(text) : usual;
  }

  function readMelody(kind: MelodyKind, usual: MelodyId): MelodyId {
    const id = readItem(`melody-${kind}`);
    return id === "custom" || validMelody(kind, id) ? id : usual;
  }

  const readAll = () => ({
    enabled: readItem("sounds-enabled") !== "off",
    volumes: { message: readVolume("message", 0.7), call: readVolume("call", 0.8) },
    melodies: {
      message: readMelody("message", "classic"),
      audio: readMelody("audio", "gentle"),
      video: readMelody("video", "gentle"),
    },
  });
  let chosen = readAll();

  return {
    /** Reads preferences that another window has changed. */
    follow(): void {
      chosen = readAll();
    },

    isEnabled: () => chosen.enabled,
    setEnabled(value: boolean): void {
      chosen.enabled = value;
      writeItem("sounds-enabled", value ? "on" : "off");
    },

    getVolume: (kind: SoundKind | "call"): number => chosen.volumes[volumeGroupOf(kind)],
    setVolume(group: VolumeGroup, value: number): void {
      // The group can come from a `data-volume` attribute that was merely cast to the type, so it
      // is checked at run time, before anything changes.
      if (!Object.hasOwn(chosen.volumes, group) || !isVolume(value)) throw new Error("Громкость от 0 до 1");
      chosen.volumes[group] = value;
      writeItem(`volume-${group}`, String(value));
    },

    getMelody(kind: MelodyKind): MelodyId {
      if (!isMelodyKind(kind)) throw new Error("Неизвестный тип мелодии");
      return chosen.melodies[kind];
    },
    /** `revision` names the own file. Other windows hear only of what has changed, and "custom" stays "custom". */
    setMelody(kind: MelodyKind, id: MelodyId, revision?: string): void {
      chosen.melodies[kind] = id;
      // Written before the melody, so a window that hears of the new melody already finds its
      // revision.
      if (revision) writeItem(`melody-${kind}-file`, revision);
      writeItem(`melody-${kind}`, id);
    },
  };
}
