import { RecentMap } from "../kit/recent-map";
import type { MessageQueue } from "./message-queue";
import { waitingText } from "./queued-message-markup";

/** How far a large file is on its way to the server. */
export interface UploadProgress {
  owner: string;
  id: string;
  /** "refused": the server doesn't take it as it is. */
  phase: "checking" | "uploading" | "publishing" | "complete" | "refused";
  bytes: number;
  total: number;
}

/** Null: it only waits. */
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
  /** The server has taken one more piece. */
  onMove: () => void;
}

/** Tells in the bubble of a message how far its file is. Only these words change: what plays beside it goes on. */
export function createLargeAttachmentProgress({ queue, getOwner, onMove }: LargeAttachmentProgressOptions) {
  /** By message, for the next time that its bubble is drawn. */
  const labels = new RecentMap<string>(1000);
  let reached: Pick<UploadProgress, "id" | "bytes"> | undefined;

  return {
    largeAttachmentProgressLabel: (message: string): string | null => labels.get(message) ?? null,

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
      const label = labelOf(progress);
      if ((labels.get(entry.id) ?? null) === label) return;
      if (label) labels.set(entry.id, label);
      else labels.delete(entry.id);
      for (const line of document.querySelectorAll(`[data-large-upload-id="${entry.id}"]`))
        line.textContent = label ?? waitingText;
    },
  };
}
