import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { isUploadSource, type UploadSource } from "../outbox/upload-source";
import { type NativeSave, type NativeSaveOptions, saveCancelled, saveNativeDocument } from "./native-document-save";
import { mostNativeBytes, supportsNativeDocumentSave } from "./native-saver";

/** Writes a file that is too large for memory to the device, in the best way that the browser offers. */

type SaveFilePicker = (options: { suggestedName: string }) => Promise<FileSystemFileHandle>;

export interface LargeExportOptions extends Omit<NativeSaveOptions, "timeoutMs"> {
  /** Runs before every step. It ends the export by failing, for example when the account has changed. */
  check?: () => Promise<unknown>;
  picker?: SaveFilePicker | null;
  /** Hands a finished file to the browser as a download. */
  download?: (blob: Blob, name: string) => void;
  /** The largest file that can be downloaded from memory. */
  maxBufferedBytes?: number;
}

export type LargeExport =
  | ({ method: "native" } & NativeSave)
  | { method: "picker"; saved: true }
  /** A browser doesn't report whether a download has succeeded. */
  | { method: "download"; requested: true; saved: false };

const pieceBytes = 256 * 1024;

const browserPicker = (): SaveFilePicker | null => {
  const { showSaveFilePicker } = window as { showSaveFilePicker?: SaveFilePicker };
  return showSaveFilePicker ? (options) => showSaveFilePicker.call(window, options) : null;
};

/** It has to be called directly from a press: otherwise the browser doesn't open the window that asks for a place. */
export async function exportLargeSource(
  source: UploadSource,
  name: string,
  {
    signal,
    check = async () => undefined,
    device = window.QuilbaDocumentSave,
    events = window,
    picker = browserPicker(),
    download,
    maxBufferedBytes = 32 * 1024 * 1024,
    onProgress = () => undefined,
  }: LargeExportOptions = {},
): Promise<LargeExport> {
  if (!isUploadSource(source)) throw new Error("Сохранённый файл недоступен");
  const guard = async () => {
    if (signal?.aborted) throw saveCancelled();
    await check();
  };

  async function* pieces(): AsyncGenerator<ArrayBuffer> {
    for (let start = 0; start < source.size; start += pieceBytes) {
      await guard();
      const end = Math.min(start + pieceBytes, source.size);
      yield await source.slice(start, end).arrayBuffer();
      onProgress(end, source.size);
    }
    await guard();
  }

  if (supportsNativeDocumentSave(device) && source.size <= mostNativeBytes) {
    await guard();
    return { method: "native", ...(await saveNativeDocument(source, name, { signal, device, events, onProgress })) };
  }

  if (picker) {
    const life = createLifetime();
    const aborted = new Promise<never>((_, reject) => {
      if (signal) life.listen(signal, "abort", () => reject(saveCancelled()));
    });
    const place = await Promise.race([picker({ suggestedName: name }), aborted]).finally(life.end);
    await guard();
    const stream = await place.createWritable();
    try {
      for await (const piece of pieces()) {
        await guard();
        await stream.write(piece);
      }
      await stream.close();
    } catch (error) {
      await stream.abort().catch(unheard);
      throw error;
    }
    return { method: "picker", saved: true };
  }

  if (source.size > maxBufferedBytes || !download)
    throw new Error(
      "Для сохранения такого файла без сети откройте QUILBA на Android или в браузере с выбором места сохранения.",
    );
  const parts: ArrayBuffer[] = [];
  for await (const piece of pieces()) parts.push(piece);
  download(new Blob(parts, { type: source.type }), name);
  return { method: "download", requested: true, saved: false };
}
