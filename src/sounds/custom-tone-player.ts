/*
 * Turns stored audio files into decoded buffers, one for each kind of melody, and plays them
 * through the engine's context. Loading or saving fills the buffers, and play uses only what is
 * already there, so a file must be loaded before it can sound. Storage and decoding take time, so
 * each operation notes the generation of its kind at the start and changes the buffers only if
 * that is still current at the end.
 */
import type { Voice } from "./note-player";
import { isMelodyKind, type MelodyKind, melodyKinds } from "./notification-melodies";
import { cancelled, isToneDuration, type ToneCandidate, tooLong, unreadable } from "./notification-tone-file";
import {
  createNotificationToneStore,
  type NotificationToneStore,
  type StoredTone,
  type ToneSaving,
} from "./notification-tone-store";

export interface CustomTonePlayerOptions {
  /** The audio context of the engine; it is created when there is none. */
  context: () => AudioContext;
  volume: (kind: MelodyKind) => number;
  /** Answers false once the engine has ended. */
  alive?: () => boolean;
  /**
   * When left out, a store is created at its first use.
   */
  store?: NotificationToneStore;
}

/** `applied` is false when the tone was changed again meanwhile. */
export type Applied<Tone> = Tone & { applied: boolean };

interface Playback {
  kind: MelodyKind;
  voice: Voice;
  gain: GainNode;
}

/** Plays the user's own audio files for one engine. They are decoded once and kept until the stored file changes. */
export function createCustomTonePlayer(options: CustomTonePlayerOptions) {
  const { context, volume, alive = () => true } = options;
  let store = options.store;
  const held = new Map<MelodyKind, { buffer: AudioBuffer; revision: string }>();
  // Holds a source from its start until it ends or is stopped; isSounding and the check against
  // double starts depend on it.
  const playing = new Map<AudioBufferSourceNode, Playback>();
  /** Counts the changes of each kind, so that older operations notice that they are outdated. */
  const generations = { message: 0, audio: 0, video: 0 };

  function getStore(): NotificationToneStore {
    store ??= createNotificationToneStore();
    return store;
  }

  function checkKind(kind: MelodyKind): void {
    if (!isMelodyKind(kind)) throw new Error("Неизвестный тип мелодии");
  }

  /** Returns a function that tells whether this kind has stayed the same since. */
  function watch(kind: MelodyKind): () => boolean {
    const generation = generations[kind];
    return () => generation === generations[kind];
  }

  // Outdates the operations of this kind that are under way: a load or clear then reports applied
  // as false, and a save that is still decoding fails as cancelled.
  function cancel(kind: MelodyKind): void {
    checkKind(kind);
    generations[kind] += 1;
  }

  async function decode(blob: Blob): Promise<AudioBuffer> {
    const bytes = await blob.arrayBuffer();
    // Asked before context() is called, because that would create a new context for an engine that
    // has already ended.
    if (!alive()) throw new Error(cancelled);
    const buffer = await context()
      .decodeAudioData(bytes)
      .catch(() => {
        throw new Error(unreadable);
      });
    if (!isToneDuration(buffer.duration)) throw new Error(tooLong);
    return buffer;
  }

  function stopWhere(isMeant: (playback: Playback) => boolean): void {
    for (const [source, playback] of playing) {
      if (!isMeant(playback)) continue;
      // Silences the source before it is stopped and taken out of the graph.
      playback.gain.gain.value = 0;
      source.stop();
      // The ended event calls letGo a second time later. That does no harm, since the entry is
      // gone by then and disconnecting twice is allowed.
      letGo(source);
    }
  }

  function letGo(source: AudioBufferSourceNode): void {
    source.disconnect();
    playing.get(source)?.gain.disconnect();
    playing.delete(source);
  }

  return {
    async read(kind: MelodyKind): Promise<StoredTone | null> {
      checkKind(kind);
      return getStore().read(kind);
    },

    async load(kind: MelodyKind): Promise<Applied<StoredTone> | null> {
      checkKind(kind);
      // Loading doesn't raise the generation, so it never outdates a save or another load; it only
      // notices when it was itself overtaken.
      const isSame = watch(kind);
      try {
        const tone = await getStore().read(kind);
        if (!tone?.blob) {
          if (isSame()) held.delete(kind);
          return null;
        }
        const known = held.get(kind);
        const { revision } = tone;
        // An unchanged revision reuses the decoded buffer and spares the work of decoding.
        const buffer = known?.revision === revision ? known.buffer : await decode(tone.blob);
        const applied = alive() && isSame();
        if (applied) held.set(kind, { buffer, revision });
        // An overtaken load still returns the tone it read, but leaves the buffers as they are.
        return { ...tone, applied };
      } catch (error) {
        // After a failure the old buffer must not go on playing for a file that can't be read, so
        // ready and play answer false from here on.
        if (isSame()) held.delete(kind);
        throw error;
      }
    },

    async save(kind: MelodyKind, tone: ToneCandidate, expected: string | null, { signal }: ToneSaving = {}) {
      cancel(kind);
      // Must follow cancel, or the save would be outdated by its own increase of the generation.
      const isSame = watch(kind);
      const counts = () => alive() && !signal?.aborted && isSame();
      const buffer = await decode(tone.blob);
      // The last point at which a cancelled save leaves the store untouched. Later changes only
      // make applied false, although the file may already be stored.
      if (!counts()) throw new Error(cancelled);
      // The length measured while decoding replaces the one in the candidate.
      const saved = await getStore().save(kind, { ...tone, duration: buffer.duration }, expected, { signal });
      const applied = counts();
      if (applied) held.set(kind, { buffer, revision: saved.revision });
      return { ...saved, applied };
    },

    async clear(kind: MelodyKind, expected: string | null): Promise<Applied<StoredTone>> {
      cancel(kind);
      const isSame = watch(kind);
      const tone = await getStore().clear(kind, expected);
      const applied = alive() && isSame();
      // If a newer operation has begun meanwhile, its buffer and its playback are left alone.
      if (applied) {
        held.delete(kind);
        stopWhere((playback) => playback.kind === kind);
      }
      return { ...tone, applied };
    },

    // Without a revision any decoded file of this kind will do; with one, it must be that very
    // version.
    ready(kind: MelodyKind, revision?: string): boolean {
      const known = held.get(kind);
      return known !== undefined && (revision === undefined || known.revision === revision);
    },

    cancel,
    isSounding: () => playing.size > 0,

    /** Answers whether the file is playing. It isn't started again while it still plays. */
    play(kind: MelodyKind, voice: Voice): boolean {
      const known = held.get(kind);
      const level = volume(kind);
      if (!known || !alive() || level === 0) return false;
      // Compares voices, not kinds: a voice that is already sounding counts as playing, whichever
      // file it plays.
      if ([...playing.values()].some((playback) => playback.voice === voice)) return true;
      // The volume is capped at 1 and then lowered to four fifths: 0.5 gives a gain of 0.4, and 1
      // or more gives 0.8.
      const gain = new GainNode(context(), { gain: Math.min(1, level) * 0.8 });
      const source = new AudioBufferSourceNode(context(), { buffer: known.buffer });
      source.connect(gain).connect(context().destination);
      source.onended = () => letGo(source);
      source.start();
      playing.set(source, { kind, voice, gain });
      return true;
    },

    /** Without a voice, stops all of them. */
    stop: (voice?: Voice): void => stopWhere((playback) => voice === undefined || playback.voice === voice),

    destroy(): void {
      // Operations still under way must find themselves outdated, or they would fill the buffers
      // again after they are cleared below.
      for (const kind of melodyKinds) generations[kind] += 1;
      stopWhere(() => true);
      held.clear();
    },
  };
}
