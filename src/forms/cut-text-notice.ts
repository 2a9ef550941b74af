const lengthOf = (text: string): number => text.replace(/\r\n?/g, "\n").length;

/** Tells the user when a pasted text doesn't fit: the field cuts it without a word. */
export function watchCutText(field: HTMLTextAreaElement, notice: (text: string) => void, place = "сообщение"): void {
  field.addEventListener("beforeinput", ({ inputType, data }) => {
    // a phone's keyboard inserts from its own clipboard like a typed word
    const isText = inputType === "insertText" && lengthOf(data ?? "") > 1;
    if (!isText && inputType !== "insertFromPaste" && inputType !== "insertFromDrop") return;
    const replaced = field.selectionEnd - field.selectionStart;
    if (field.textLength - replaced + lengthOf(data ?? "") > field.maxLength)
      notice(`В ${place} помещается ${field.maxLength} знаков. Конец вставленного текста не вошёл.`);
  });
}
