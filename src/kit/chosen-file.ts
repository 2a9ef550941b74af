/** What becomes of the file that somebody chooses in this field. He can choose the same one again. */
export function onFileChosen(field: HTMLInputElement, take: (file: File) => void): void {
  field.onchange = () => {
    const [file] = field.files ?? [];
    field.value = "";
    if (file) take(file);
  };
}
