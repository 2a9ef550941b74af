const lengthOf = (text: string): number => text.replace(/\r\n?/g, "\n").length;

/** A field takes as much of a pasted text as it has room for, and would not say so. */
export function watchCutText(field: HTMLTextAreaElement, notice: (text: string) => void, place = "сообщение"): void {
  field.addEventListener("beforeinput", ({ inputType, data }) => {
    // the keyboard of a phone puts in what it keeps of the clipboard like a typed word
    const isText = inputType === "insertText" && lengthOf(data ?? "") > 1;
    if (!isText && inputType !== "insertFromPaste" && inputType !== "insertFromDrop") return;
    const replaced = field.selectionEnd - field.selectionStart;
    if (field.textLength - replaced + lengthOf(data ?? "") > field.maxLength)
      notice(`В ${place} помещается ${field.maxLength} знаков. Конец вставленного текста не вошёл.`);
  });
}
