import { byOpening, type OpenThread } from "../chats/open-thread";
import { ask } from "../kit/dialogs";
import { orElse } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { type CaptureRecoveryHandle, isBeingRecorded } from "../media/capture-recovery";
import type { RecoveredVideo, videoCaptureRecovery } from "../media/video-capture-recovery";
import type { voiceRecovery } from "../media/voice-recovery";
import type { AttachmentArchive } from "../store/attachment-archive";
import type { AttachmentDraft } from "../store/attachment-draft";
import { recordingOf } from "../store/file-departure";
import type { OfflineStore } from "../store/offline-store";
import type { AttachmentSelection } from "./attachment-selection";

/** The copies that interrupted recordings have left in a conversation. */
export interface RecordingCopies {
  voice: AttachmentDraft | null;
  video: RecoveredVideo | null;
}

export interface RecoveredRecordingsOptions {
  selection: AttachmentSelection;
  archive: Pick<AttachmentArchive, "save">;
  device: Pick<OfflineStore, "offlineEpoch">;
  voice: Pick<typeof voiceRecovery, "read" | "clear" | "start">;
  video: Pick<typeof videoCaptureRecovery, "read" | "clear">;
  draw: () => void;
}

/** Offers interrupted recordings in the composer. A copy is deleted only after its recording is saved or discarded. */
export function createRecoveredRecordings(options: RecoveredRecordingsOptions) {
  const { selection, archive, device, voice, video, draw } = options;
  const copiesOf = byOpening((): RecordingCopies => ({ voice: null, video: null }));
  const placeOf = ({ owner, address }: OpenThread) => [owner, address.scope, address.target] as const;

  /** Null while another window is still recording; such a copy must be neither restored nor deleted. */
  const whenInterrupted = async <Copy extends { revision: string }>(copy: Copy | null): Promise<Copy | null> =>
    copy && (await isBeingRecorded(copy.revision)) ? null : copy;

  /** Looks for a voice recording. `isOver` tells that no window is recording, so the check for that is left out. */
  async function findVoice(thread: OpenThread, { isOver = false } = {}): Promise<boolean> {
    const copy = voice.read(...placeOf(thread)).then((found) => (isOver ? found : whenInterrupted(found)));
    const found = await copy.catch(orElse(null));
    copiesOf(thread).voice = found;
    draw();
    return found !== null;
  }

  async function findVideo(thread: OpenThread): Promise<void> {
    const copy = video.read(...placeOf(thread)).then(whenInterrupted);
    copiesOf(thread).video = await copy.catch(orElse(null));
    draw();
  }

  async function drop(thread: OpenThread, kind: keyof RecordingCopies): Promise<void> {
    const copy = copiesOf(thread)[kind];
    if (!copy) return;
    const store = kind === "voice" ? voice : video;
    await store.clear(...placeOf(thread), copy.revision, await device.offlineEpoch());
    // another window may have restored the copy or left a newer one
    await (kind === "voice" ? findVoice(thread) : findVideo(thread));
  }

  async function finishVoice(file: File): Promise<File> {
    const { finishRecoveredVoice } = await onDemand(import("../media/voice-recovery-webm"));
    return finishRecoveredVoice(file);
  }

  /** Moves the old copy to the earlier attachments, because a new recording needs its place. */
  async function archiveVoice(thread: OpenThread): Promise<void> {
    const copy = copiesOf(thread).voice;
    if (!copy) return;
    const file = await finishVoice(copy.file).catch(() => copy.file);
    await archive.save(...placeOf(thread), { file, draftRevision: copy.revision });
    await drop(thread, "voice");
  }

  /** Attaches the recording. Its copy is deleted only when the attachment is saved. */
  async function restore(
    thread: OpenThread,
    kind: keyof RecordingCopies,
    question: string,
    finish: (file: File) => Promise<File>,
  ): Promise<void> {
    // another window may have restored and sent the recording
    await (kind === "voice" ? findVoice(thread) : findVideo(thread));
    const copy = copiesOf(thread)[kind];
    if (!copy?.file) return;
    const replaces = { title: "Восстановить запись", text: question, yes: "Заменить" };
    if (selection.get(thread) && !(await ask(replaces))) return;
    const attachment = await selection.select(
      thread,
      { file: await finish(copy.file), recording: recordingOf(copy.revision) },
      thread.isOpen,
    );
    if (!attachment) return;
    if (await attachment.saved) return drop(thread, kind);
    await selection.giveBack(thread, attachment);
    if (kind === "video") throw new Error("Не удалось сохранить восстановленное видео. Резервная часть не удалена.");
  }

  return {
    findVoice,

    /** The copies that can be restored in this conversation. */
    copies: (thread: OpenThread): Readonly<RecordingCopies> => copiesOf(thread),

    /** Looks again whether what is offered is still there: its message may have reached the queue from elsewhere. */
    async follow(thread: OpenThread): Promise<void> {
      const { voice: sound, video: film } = copiesOf(thread);
      if (sound) await findVoice(thread);
      if (film) await findVideo(thread);
    },

    /** Begins the copy of a new recording. If the copy remains at the end, it is offered at once. */
    async startVoice(thread: OpenThread): Promise<CaptureRecoveryHandle> {
      await archiveVoice(thread);
      const { finish, discard, ...copy } = await voice.start(...placeOf(thread));
      const find = () => findVoice(thread);
      return {
        ...copy,
        finish: () => finish().finally(find),
        discard: () => discard().finally(find),
      };
    },

    /** Looks for interrupted recordings, now and whenever the camera of this page leaves one. */
    async find(thread: OpenThread): Promise<void> {
      const [owner, scope, target] = placeOf(thread);
      thread.life.listen(window, "quilba-video-recovery-updated", ({ detail }) => {
        if (detail.owner === owner && detail.scope === scope && detail.target === target) void findVideo(thread);
      });
      await Promise.all([findVoice(thread), findVideo(thread)]);
    },

    actions: {
      restoreVoice: (thread: OpenThread) =>
        restore(thread, "voice", "Заменить выбранное вложение восстановленной записью?", finishVoice),

      restoreVideo: (thread: OpenThread) =>
        restore(thread, "video", "Заменить выбранное вложение восстановленной видеозаписью?", async (file) => {
          const { prepareForMessage } = await onDemand(import("../media/prepare-for-message"));
          // a video that can't be checked is restored as it is
          const prepared = await prepareForMessage(file, thread.isOpen).catch(orElse(null));
          return prepared?.file ?? file;
        }),

      dropVoice: (thread: OpenThread) => drop(thread, "voice"),

      async dropVideo(thread: OpenThread): Promise<void> {
        const text = "Убрать ссылку на недоступную резервную видеозапись?";
        if (await ask({ title: "Резервная запись", text, yes: "Убрать" })) await drop(thread, "video");
      },
    },
  };
}

export type RecoveredRecordings = ReturnType<typeof createRecoveredRecordings>;
