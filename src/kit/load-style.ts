/** A style sheet that comes with its section. Fails when the file does. */
export function loadStyle(name: string): Promise<void> {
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
