const sheets = new Map<string, Promise<void>>();

function load(name: string): Promise<void> {
  const link = document.createElement("link");
  link.rel = "stylesheet";
  link.href = `/${name}.css`;
  return new Promise((resolve, reject) => {
    link.onload = () => resolve();
    link.onerror = () => {
      link.remove();
      reject(new Error(`${link.href} did not load`));
    };
    document.head.append(link);
  });
}

/** Loads a style sheet, once for all callers. Fails when the file can't be loaded. */
export function loadStyle(name: string): Promise<void> {
  const sheet = sheets.get(name) ?? load(name);
  sheets.set(name, sheet);
  // lets the next call try again
  sheet.catch(() => sheets.delete(name));
  return sheet;
}
