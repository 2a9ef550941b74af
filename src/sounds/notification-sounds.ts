/*
 * Decides whether a sound may be heard now, and passes it to the note player or the player of the
 * user's files, which share one audio context. Every sound goes through `play`, which checks the
 * switch, the volume and the context in turn. A ring is kept in `ring` apart from its sound: it
 * can exist unheard, and `unlock`, run on each press, makes it audible. Changes of preferences act
 * on what sounds at once, and `prepared` is dropped when the choice of files may have changed.
 */
import { createLifetime } from "../kit/lifetime";
import { createTickets } from "../kit/ticket";
import { createAudioOutput } from "./audio-output";
import { type Applied, createCustomTonePlayer } from "./custom-tone-player";
import { createNotePlayer, type Voice } from "./note-player";
import {
  isMelodyKind,
  type MelodyId,
  type MelodyKind,
  melodyKinds,
  melodyNotes,
  type SoundKind,
  soundMotifs,
  validMelody,
} from "./notification-melodies";
import type { ToneCandidate } from "./notification-tone-file";
import type { NotificationToneStore, StoredTone, ToneSaving } from "./notification-tone-store";
import { createSoundPreferences, type PreferenceStorage, type VolumeGroup } from "./sound-preferences";

export type RingMode = "audio" | "video" | "ringback";

export interface SoundEngineOptions {
  events?: Window;
  document?: Document;
  storage?: PreferenceStorage;
  AudioContext?: new () => AudioContext;
  repeat?: (work: () => void, ms: number) => number;
  cancelRepeat?: (timer: number) => void;
  /** The store for the user's own files; by default the one for the whole device. */
  toneStore?: NotificationToneStore;
}

interface Ring {
  mode: RingMode;
  /** Whether the last attempt was audible. If not, the ringing becomes audible with the first press. */
  isHeard: boolean;
  /**
   * The handle of the repeat, or 0 until `soundRing` has set one; clearing 0 does nothing.
   */
  timer: number;
}

/**
 * Counted from start to start. The classic audio melody lasts 1.05 + 0.65 = 1.7 s, which leaves a
 * pause of 1.7 s.
 */
const ringEveryMs = 3400;

/**
 * All sounds of the page: messages, ringing calls, and the tones of an outgoing call. A sound that can't be played
 * now returns false and never fails.
 */
export function createQuilbaSounds(options: SoundEngineOptions = {}) {
  const { events = window, toneStore } = options;
  const page = options.document ?? events.document;
  const repeat = options.repeat ?? ((work, ms) => events.setInterval(work, ms));
  const cancelRepeat = options.cancelRepeat ?? ((timer) => events.clearInterval(timer));
  // Merely reading `localStorage` throws where the browser blocks storage, so it happens inside
  // the function and not on this line.
  const preferences = createSoundPreferences(() => options.storage ?? events.localStorage);
  const life = createLifetime();
  const previews = createTickets();
  const notes = createNotePlayer();
  // `ring` and `files` are declared further down, so `isSounding` must not be called while the
  // output is being created.
  const output = createAudioOutput({
    AudioContext: options.AudioContext,
    // between two rings nothing rests, so that none comes late
    isSounding: () => ring !== null || notes.isSounding() || files.isSounding(),
  });
  const files = createCustomTonePlayer({
    context: output.getContext,
    volume: preferences.getVolume,
    alive: () => !life.ended,
    store: toneStore,
  });
  let ring: Ring | null = null;
  /** Settles when the chosen files are decoded, because a ringing call can't wait for that. */
  let prepared: Promise<unknown> | null = null;

  const mayPlay = () => preferences.isEnabled() && !life.ended;

  function stop(voice?: Voice): void {
    notes.stop(voice);
    files.stop(voice);
  }

  // Returns whether something was started. For a ring this answer becomes `isHeard`, so a false
  // one lets the next press try again.
  function play(kind: SoundKind, voice: Voice): boolean {
    const volume = preferences.getVolume(kind);
    // The context is woken only when there is something to hear; with the sounds off or a volume
    // of 0 it is left alone.
    const context = mayPlay() && volume > 0 ? output.wake() : null;
    if (!context) return false;
    if (!isMelodyKind(kind)) {
      notes.play(context, soundMotifs[kind], { voice, volume, isSteady: true });
      return true;
    }
    const melody = preferences.getMelody(kind);
    if (melody === "custom" && files.play(kind, voice)) return true;
    // Reached with "custom" when the file could not be played. There are no notes under that id
    // and `melodyNotes` would throw, so the classic melody takes its place.
    const motif = melodyNotes(kind, melody === "custom" ? "classic" : melody);
    notes.play(context, motif, { voice, volume, isSteady: false });
    return true;
  }

  async function prepareFiles(): Promise<void> {
    // Calls share one loading, and a file that fails doesn't hold up the others. The result is
    // kept, failures included, until `prepared` is set to null.
    prepared ??= Promise.allSettled(
      melodyKinds.filter((kind) => preferences.getMelody(kind) === "custom").map(files.load),
    );
    await prepared;
  }

  async function unlock(): Promise<boolean> {
    // Asked again after the wait, during which the sounds may have been switched off or the engine
    // ended.
    if (!mayPlay() || !(await output.unlock()) || !mayPlay()) return false;
    void prepareFiles();
    // Only an unheard ring starts here; one that is already audible keeps its rhythm through
    // further presses.
    if (ring && !ring.isHeard) soundRing(ring);
    return true;
  }

  /** Like `unlock`, but also waits for the chosen files. */
  async function prepare(): Promise<boolean> {
    if (!(await unlock())) return false;
    await prepareFiles();
    return mayPlay();
  }

  /** Rings now, and repeats. */
  function soundRing(current: Ring): void {
    // The same ring can come here twice, from `startRing` and then from `unlock`. Without this the
    // first timer would go on beside the second.
    cancelRepeat(current.timer);
    const sound = () => {
      current.isHeard = play(current.mode, "ring");
    };
    sound();
    current.timer = repeat(sound, ringEveryMs);
  }

  function stopRing(): void {
    if (ring) cancelRepeat(ring.timer);
    ring = null;
    stop("ring");
  }

  function stopPreview(): void {
    // Stopping the sound isn't enough: a preview that still waits for its files must find its
    // ticket expired, or it would sound later.
    previews.expire();
    stop("preview");
  }

  function silence(): void {
    stopRing();
    stopPreview();
    stop();
  }

  function startRing(mode: RingMode = "audio"): void {
    stop("busy");
    stopRing();
    stopPreview();
    // With the sounds off no ring is kept, so switching them on later doesn't start it. A volume
    // of 0 is different: that ring exists and repeats unheard.
    if (!mayPlay()) return;
    ring = { mode: mode === "video" || mode === "ringback" ? mode : "audio", isHeard: false, timer: 0 };
    soundRing(ring);
    void unlock();
  }

  function setMelody(kind: MelodyKind, id: MelodyId, revision?: string): void {
    // Checked before anything changes, so a refused choice leaves the preferences and the current
    // sounds as they were.
    if (id === "custom" ? !files.ready(kind) : !validMelody(kind, id)) throw new Error("Сначала выберите аудиофайл");
    if (id !== "custom") files.cancel(kind);
    prepared = null;
    preferences.setMelody(kind, id, revision);
    stopPreview();
    if (kind === "message") stop("message");
    if (ring?.mode !== kind) return;
    stop("ring");
    // The timer goes on, so the new melody comes with the next repeat: a change at 0.2 s is heard
    // at 3.4 s. A press before that starts it sooner.
    ring.isHeard = false;
  }

  life.own(output.end);
  life.own(silence);
  life.own(files.destroy);
  // Leaving the page only silences; the engine stays usable if the browser shows the same page
  // again.
  life.listen(events, "pagehide", silence);
  life.listen(page, ["pointerdown", "keydown"], () => void unlock());

  return {
    get enabled(): boolean {
      return preferences.isEnabled();
    },
    get ringing(): boolean {
      return ring !== null;
    },

    setEnabled(value: boolean): void {
      preferences.setEnabled(value);
      if (value) void unlock();
      else silence();
    },

    /** Takes over preferences that another window has changed. */
    followPreferences(): void {
      // The other window may have chosen a file, so the earlier preparation no longer counts.
      preferences.follow();
      prepared = null;
      if (!preferences.isEnabled()) silence();
      else if (output.wake()) void prepareFiles();
    },

    getVolume: preferences.getVolume,
    setVolume(group: VolumeGroup, value: number): void {
      preferences.setVolume(group, value);
      if (value > 0) return;
      // This cuts the sound but keeps the ring, whose repeats are heard again once the volume is
      // above 0.
      for (const voice of group === "message" ? (["message"] as const) : (["ring", "busy"] as const)) stop(voice);
    },

    getMelody: preferences.getMelody,
    setMelody,

    /** Called after a press on the page. Answers whether sounds can be played. */
    unlock,
    prepare,

    startRing,
    /** The tone that the caller hears until somebody answers. */
    startRingback: (): void => startRing("ringback"),
    stopRing,

    busy(): boolean {
      stopRing();
      stop("busy");
      return play("busy", "busy");
    },

    // Silent for as long as a ring exists, even one that isn't heard.
    message: (): boolean => ring === null && play("message", "message"),

    async preview(kind: MelodyKind): Promise<boolean> {
      // Taken before the wait, so that of two quick previews only the later one passes the check
      // below.
      const ticket = previews.take();
      if (!(await prepare()) || !ticket.isCurrent()) return false;
      stop("preview");
      return play(kind, "preview");
    },
    stopPreview,

    readCustomTone: files.read,

    /** Chooses the file that is already stored. */
    async useCustomTone(kind: MelodyKind, { signal }: ToneSaving = {}): Promise<Applied<StoredTone>> {
      const tone = await files.load(kind);
      // The file that is ready must have the same revision as the one just loaded, or a choice
      // made meanwhile could be mistaken for it.
      if (signal?.aborted || !tone?.applied || !files.ready(kind, tone.revision))
        throw new Error("Свой аудиофайл не найден");
      setMelody(kind, "custom");
      return tone;
    },

    async saveCustomTone(kind: MelodyKind, tone: ToneCandidate, expected: string | null, saving?: ToneSaving) {
      const saved = await files.save(kind, tone, expected, saving);
      // At this point the file is stored, even though the call fails; only the choice of it as the
      // melody is left out.
      if (!saved.applied || life.ended) throw new Error("Файл сохранён. Откройте настройки заново для выбора.");
      setMelody(kind, "custom", saved.revision);
      return saved;
    },

    async clearCustomTone(kind: MelodyKind, expected: string | null): Promise<Applied<StoredTone>> {
      const tone = await files.clear(kind, expected);
      if (tone.applied && !life.ended) setMelody(kind, "classic");
      return tone;
    },

    /** Ends the engine; it can't be started again. */
    destroy: life.end,
  };
}

export type SoundEngine = ReturnType<typeof createQuilbaSounds>;
