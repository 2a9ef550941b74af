import { RecentMap } from "../kit/recent-map";
import type { MessageQueue } from "./message-queue";

export const waitingText = "Ожидает отправки";

/** How far a large file is on its way to the server. */
export interface UploadProgress {
  owner: string;
  id: string;
  /** "refused": the server doesn't take it as it is. */
  phase: "checking" | "uploading" | "publishing" | "complete" | "refused";
  bytes: number;
  total: number;
}

/** The label of a file in this phase; null when it only waits. */
function labelOf({ phase, bytes, total }: UploadProgress): string | null {
  switch (phase) {
    case "checking":
      return "Проверяем файл на устройстве";
    case "uploading":
      return `Загрузка файла: ${Math.min(100, Math.max(0, Math.round((bytes / total) * 100)))}%`;
    case "publishing":
      return "Проверяем загруженный файл";
    case "complete":
      return "Файл загружен. Отправляем сообщение";
    case "refused":
      return null;
  }
}

export interface LargeAttachmentProgressOptions {
  queue: Pick<MessageQueue, "read">;
  getOwner: () => string | null;
  /** Called when the server has taken one more piece. */
  onMove: () => void;
}

/**
 * Shows in the bubble of a message how far its file is. Only that text is changed, so that media in the bubble go on
 * playing.
 */
export function createLargeAttachmentProgress({ queue, getOwner, onMove }: LargeAttachmentProgressOptions) {
  /** The labels by message, for the next time that its bubble is drawn. */
  const labels = new RecentMap<string>(1000);
  /** Messages whose file has arrived, and which should be sent right after it. */
  const following = new Set<string>();
  let reached: Pick<UploadProgress, "id" | "bytes"> | undefined;

  function showLabel(message: string, label: string | null): void {
    if ((labels.get(message) ?? null) === label) return;
    if (label) labels.set(message, label);
    else labels.delete(message);
    for (const line of document.querySelectorAll(`[data-large-upload-id="${message}"]`))
      line.textContent = label ?? waitingText;
  }

  return {
    largeAttachmentProgressLabel: (message: string): string | null => labels.get(message) ?? null,

    /** Called when sending has failed. Then the messages whose file has arrived wait again, too. */
    rest(): void {
      for (const message of following) showLabel(message, null);
      following.clear();
    },

    async paintLargeAttachmentProgress(progress: UploadProgress): Promise<void> {
      const { owner, id, phase, bytes } = progress;
      if (phase === "uploading") {
        if (reached?.id === id && bytes > reached.bytes) onMove();
        reached = { id, bytes };
      }
      if (getOwner() !== owner) return;
      const entries = await queue.read(owner);
      const entry = entries.find(({ status, externalFile }) => status === "pending" && externalFile?.id === id);
      if (!entry || getOwner() !== owner) return;
      if (phase === "complete") following.add(entry.id);
      else following.delete(entry.id);
      showLabel(entry.id, labelOf(progress));
    },
  };
}

export type LargeAttachmentProgress = ReturnType<typeof createLargeAttachmentProgress>;
