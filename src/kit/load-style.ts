const sheets = new Map<string, Promise<void>>();

function load(name: string): Promise<void> {
  const link = document.createElement("link");
  link.rel = "stylesheet";
  link.href = `/${name}.css`;
  return new Promise((resolve, reject) => {
    link.onload = () => resolve();
    link.onerror = () => {
      link.remove();
      reject(new Error(`${name}.css did not load`));
    };
    document.head.append(link);
  });
}

/** A style sheet that comes with its section: once, whoever needs it too. Fails when the file does. */
export function loadStyle(name: string): Promise<void> {
  const sheet = sheets.get(name) ?? load(name);
  sheets.set(name, sheet);
  // the next one tries again
  sheet.catch(() => sheets.delete(name));
  return sheet;
}
