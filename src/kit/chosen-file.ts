/** Calls `take` with each chosen file. The field is emptied, so that choosing the same file again counts too. */
export function onFileChosen(field: HTMLInputElement, take: (file: File) => void): void {
  field.onchange = () => {
    const [file] = field.files ?? [];
    field.value = "";
    if (file) take(file);
  };
}
