import type { Lifetime } from "../kit/lifetime";
import { isAbort, messageOf } from "../kit/records";
import { mediaExportName } from "./media-export-name";
import { saveNativeDocument } from "./native-document-save";

export interface PhoneSavingOptions {
  device: QuilbaDocumentSave;
  /** Ends when another file is shown: this one is no longer saved or opened then. */
  life: Lifetime;
  /** Fails when the user may no longer have the file. */
  confirm: () => Promise<unknown>;
  tell: (text: string) => void;
  /** Called with a function that opens the saved file on the phone. */
  onSaved: (open: () => Promise<void>) => void;
}

/** Saves a file through the Android shell, and reports the progress. */
export async function saveOnPhone(
  file: File,
  { device, life, confirm, tell, onSaved }: PhoneSavingOptions,
): Promise<void> {
  const name = mediaExportName(file.name, file.type);
  const request = new AbortController();
  life.own(() => request.abort());

  async function openSaved(receipt: string): Promise<void> {
    try {
      await confirm();
      if (life.ended) return;
      const isOpened = device.openSaved?.(receipt);
      tell(
        isOpened
          ? `${name} · Запрошено открытие файла в приложении устройства.`
          : "Повторное открытие недоступно. Найдите файл в выбранной при сохранении папке.",
      );
    } catch (error) {
      tell(messageOf(error));
    }
  }

  try {
    await confirm();
    tell("Подготавливаем файл для сохранения…");
    const { receipt, canOpen } = await saveNativeDocument(file, name, {
      signal: request.signal,
      device,
      onProgress(bytes, all) {
        const isHandedOver = bytes === all;
        tell(
          isHandedOver
            ? "Выберите место сохранения в системном окне."
            : `Подготавливаем файл: ${Math.round((bytes / all) * 100)}%`,
        );
      },
    });
    tell(`${name} · Сохранено в выбранную вами папку.`);
    if (canOpen && device.openSaved && !life.ended) onSaved(() => openSaved(receipt));
  } catch (error) {
    tell(isAbort(error) ? "Сохранение отменено." : messageOf(error));
  }
}
