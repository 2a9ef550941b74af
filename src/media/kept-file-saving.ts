import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { isAbort, messageOf } from "../kit/records";
import type { ChunkedUploadSource } from "../outbox/upload-source";
import { exportLargeSource } from "./large-source-export";
import { mediaExportName } from "./media-export-name";
import { saveBlob } from "./save-blob";

export interface KeptFileSavingOptions {
  device?: QuilbaDocumentSave;
  /** Ends when another file is shown: this one is no longer saved then. */
  life: Lifetime;
  signal: AbortSignal;
  /** Fails when the user may no longer have the file. */
  confirm: () => Promise<unknown>;
  tell: (text: string) => void;
  /** Saves as a download instead of asking for a place. */
  isDownload?: boolean;
}

/**
 * Saves a file that this device keeps in parts, and reports the progress. It has to be called directly from a press.
 */
export async function saveKeptFile(
  source: ChunkedUploadSource,
  { device, life, signal, confirm, tell, isDownload = false }: KeptFileSavingOptions,
): Promise<void> {
  const ended = new AbortController();
  life.own(() => ended.abort());
  // asked only once: every piece waits for the same answer
  const confirmed = confirm();
  confirmed.catch(unheard);
  try {
    const { saved } = await exportLargeSource(source, mediaExportName(source.name, source.type), {
      signal: AbortSignal.any([signal, ended.signal]),
      check: () => confirmed,
      device,
      ...(isDownload && { picker: null }),
      download: saveBlob,
      onProgress: (bytes, all) => tell(`Сохраняем файл: ${Math.round((bytes / all) * 100)}%`),
    });
    tell(saved ? "Файл сохранён в выбранную папку." : "Сохранение запрошено. Проверьте загрузки браузера.");
  } catch (error) {
    tell(isAbort(error) ? "Сохранение отменено." : messageOf(error));
  }
}
