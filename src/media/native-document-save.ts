/*
 * Hands a document to the Android shell through `begin`, `append` and `finish`, then waits for the
 * shell's event with the final status. That event, the caller's abort signal and the time limit
 * all settle one promise, and the first of them wins. The id that `begin` returns ties the later
 * calls and events to this save. However the function is left, its `finally` block ends the
 * listeners and the timer, and cancels a transfer that has no outcome yet.
 */
import { base64 } from "../kit/base64";
import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { isUploadSource, type UploadSource } from "../outbox/upload-source";
import { mostNativeBytes, supportsNativeDocumentSave } from "./native-saver";

/**
 * Sends a document to the Android shell piece by piece, with its name, type and size. The user chooses the
 * destination in a window of the system.
 */

export interface NativeSave {
  saved: true;
  receipt: string;
  /** The phone can open the saved document again. */
  canOpen: boolean;
}

export interface NativeSaveOptions {
  signal?: AbortSignal;
  device?: QuilbaDocumentSave;
  /** The target on which the shell's answers arrive as events. */
  events?: EventTarget;
  /** The limit for the whole process, including the user's choice. */
  timeoutMs?: number;
  onProgress?: (bytes: number, all: number) => void;
}

interface Outcome {
  status: "saved" | "cancelled" | "failed";
  canOpen: boolean;
}

/**
 * A multiple of three, so a full piece turns into 262,144 base64 characters without padding; only
 * the last piece may need it.
 */
const pieceBytes = 192 * 1024;

export const saveCancelled = () => new DOMException("Сохранение отменено", "AbortError");

const readStatus = (value: unknown) =>
  value === "saved" || value === "cancelled" || value === "failed" ? value : undefined;

/**
 * A timer, not a resolved promise: only a new task lets the page handle an abort or an event of
 * the shell between two pieces.
 */
const nextTask = () => new Promise((resolve) => setTimeout(resolve, 0));

export async function saveNativeDocument(
  source: UploadSource,
  name: string,
  {
    signal,
    device = window.QuilbaDocumentSave,
    events = window,
    timeoutMs = 300_000,
    onProgress = () => undefined,
  }: NativeSaveOptions = {},
): Promise<NativeSave> {
  if (!device || !supportsNativeDocumentSave(device)) throw new Error("Нативное сохранение недоступно");
  if (!isUploadSource(source) || source.size > mostNativeBytes) throw new Error("Файл больше 128 МБ или недоступен");
  if (signal?.aborted) throw saveCancelled();

  const life = createLifetime();
  let id = "";
  let outcome: Outcome | null = null;
  let isCancelled = false;
  let settle: (outcome: Outcome) => void = () => undefined;
  const ended = new Promise<Outcome>((resolve) => {
    settle = resolve;
  });
  // Before `begin` has given an id there is nothing to cancel in the shell, and after an outcome
  // it has already finished.
  const cancel = () => {
    isCancelled = true;
    if (id && !outcome) device.cancel?.(id);
    settle({ status: "cancelled", canOpen: false });
  };
  // Until `finish` is called no outcome is expected, so even "saved" stops the transfer here.
  const needCurrent = () => {
    if (isCancelled) throw saveCancelled();
    if (outcome) throw new Error("Передача файла остановлена");
  };

  try {
    life.listen(events, "quilba-document-save", ({ detail }) => {
      // While `id` is still empty no event counts, and later those of other saves are ignored.
      const status = isRecord(detail) && id && detail.id === id ? readStatus(detail.status) : undefined;
      if (!isRecord(detail) || !status) return;
      outcome = { status, canOpen: detail.canOpen === true };
      settle(outcome);
    });
    if (signal) life.listen(signal, "abort", cancel);
    // "Text/Plain; charset=utf-8" becomes "text/plain"; an empty type becomes the general binary
    // one.
    const type = source.type.split(";", 1)[0]?.trim().toLowerCase() || "application/octet-stream";
    const given = device.begin?.(name || "file", type, source.size);
    if (typeof given !== "string" || !given) throw new Error("Сохранение уже выполняется или хранилище недоступно");
    id = given;
    // Running out of time looks like a cancellation to the caller: both end in an `AbortError`.
    const timer = setTimeout(cancel, timeoutMs);
    life.own(() => clearTimeout(timer));

    // 500,000 bytes go as three pieces, ending at 196,608, 393,216 and 500,000. An empty file
    // sends none and goes straight to `finish`.
    for (let start = 0; start < source.size; start += pieceBytes) {
      needCurrent();
      const end = Math.min(start + pieceBytes, source.size);
      const bytes = await source.slice(start, end).arrayBuffer();
      // The save may have been cancelled while the piece was being read.
      needCurrent();
      if (!device.append?.(id, base64(new Uint8Array(bytes))))
        throw new Error("Не удалось подготовить файл для сохранения");
      onProgress(end, source.size);
      await nextTask();
    }
    needCurrent();
    if (!device.finish?.(id)) throw new Error("Не удалось открыть выбор места сохранения");
    const { status, canOpen } = await ended;
    if (status === "cancelled") throw saveCancelled();
    if (status === "failed") throw new Error("Запись не завершена. В выбранном месте мог остаться неполный файл.");
    return { saved: true, receipt: id, canOpen };
  } finally {
    life.end();
    try {
      if (id && !outcome) device.cancel?.(id);
    } catch {
      // the shell has already forgotten this document
    }
  }
}
