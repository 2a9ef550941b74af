import { saveNativeDocument } from "./native-document-save";
import { supportsNativeDocumentSave } from "./native-saver";

/**
 * Saves a file that the page has made, as a download or through the Android shell. Answers true when it is certainly
 * saved. Cancelling in the shell fails with an AbortError.
 */
export async function saveBlob(blob: Blob, name: string, tell: (text: string) => void = () => {}): Promise<boolean> {
  if (supportsNativeDocumentSave()) {
    tell("Выберите место сохранения в системном окне.");
    await saveNativeDocument(blob, name);
    return true;
  }
  const link = document.createElement("a");
  link.href = URL.createObjectURL(blob);
  link.download = name;
  link.rel = "noopener";
  link.click();
  // a slow device may begin to read the file late
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
  return false;
}
