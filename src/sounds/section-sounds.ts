/*
 * Creates section engines on demand and decides which of them may sound. The current owner governs
 * everything: a change destroys the engines, forgets the ring and makes later calls for the old
 * account return false. While a section rings, messages are refused in every section until
 * stopRing or a new owner ends that state.
 */
import type { SoundEngine, SoundEngineOptions } from "./notification-sounds";
import type { NotificationToneStore } from "./notification-tone-store";
import { soundStoragePrefix, toneDatabaseName } from "./section-sound-places";
import type { PreferenceStorage } from "./sound-preferences";
import { isSoundSection, type SoundSection } from "./sound-sections";

export interface SectionSoundsOptions {
  storage: PreferenceStorage;
  createEngine: (options: Required<Pick<SoundEngineOptions, "storage" | "toneStore">>) => SoundEngine;
  createToneStore: (options: { databaseName: string }) => NotificationToneStore;
}

/**
 * The sounds of the signed-in account, with one engine for each section. Every call names the account that it is
 * meant for, so a sound for an earlier account stays silent. Only one section rings at a time.
 */
export function createSectionSounds({ storage, createEngine, createToneStore }: SectionSoundsOptions) {
  const engines = new Map<SoundSection, SoundEngine>();
  let owner: string | null = null;
  let ringing: SoundSection | null = null;

  function setOwner(next: string | null): void {
    if (next !== null && (typeof next !== "string" || next.length === 0 || next.length > 128))
      throw new Error("Нужен активный аккаунт");
    // Naming the same account again must not interrupt a ring or a preview.
    if (next === owner) return;
    for (const engine of engines.values()) engine.destroy();
    engines.clear();
    ringing = null;
    owner = next;
  }

  function forSection(section: SoundSection): SoundEngine {
    if (!isSoundSection(section)) throw new Error("Неизвестный раздел уведомлений");
    if (owner === null) throw new Error("Нужен активный аккаунт");
    const known = engines.get(section);
    if (known) return known;
    // The engine keeps its own short keys. For "anna" and "market", a key "x" is stored as
    // "quilba-section-sounds-v1:anna:market:x".
    const prefix = soundStoragePrefix(owner, section);
    const engine = createEngine({
      storage: {
        getItem: (key) => storage.getItem(prefix + key),
        setItem: (key, value) => storage.setItem(prefix + key, value),
      },
      toneStore: createToneStore({ databaseName: toneDatabaseName(owner, section) }),
    });
    engines.set(section, engine);
    return engine;
  }

  function stopRing(): void {
    for (const engine of engines.values()) engine.stopRing();
    ringing = null;
  }

  function stopPreviews(): void {
    for (const engine of engines.values()) engine.stopPreview();
  }

  const isFor = (expected: string) => owner !== null && expected === owner;

  return {
    get owner(): string | null {
      return owner;
    },
    setOwner,
    forSection,

    // The order matters: forSection would throw without an owner and could create an engine that
    // isn't needed. The result is false if the account differs, something rings or the engine
    // declines.
    message: (expected: string, section: SoundSection = "chats"): boolean =>
      isFor(expected) && ringing === null && forSection(section).message(),

    startRing(expected: string, section: SoundSection = "chats", kind: "audio" | "video" = "audio"): boolean {
      if (!isFor(expected)) return false;
      if (kind !== "audio" && kind !== "video") throw new Error("Неверный тип входящего звонка");
      // Fetched before anything is stopped, so an unknown section or kind throws and leaves the
      // current ring alone.
      const engine = forSection(section);
      stopRing();
      stopPreviews();
      engine.startRing(kind);
      // Set after stopRing, which resets it to null.
      ringing = section;
      return true;
    },
    stopRing,

    /** Takes over a setting that another window has stored under this key. */
    followStorage(key: string | null): void {
      // Only engines that already exist are told. A null key matches no section.
      for (const [section, engine] of engines)
        if (owner !== null && key?.startsWith(soundStoragePrefix(owner, section))) engine.followPreferences();
    },

    stopPreviews,

    // Without an owner, forSection throws, but the manager can be used again after setOwner.
    destroy: (): void => setOwner(null),
  };
}

export type SectionSoundManager = ReturnType<typeof createSectionSounds>;
