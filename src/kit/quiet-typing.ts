/**
 * A form tells in its status lines how its draft does, and each letter changes them. Whoever hears the screen would hear
 * that over his own typing. So they are silent while somebody types, and the pause says once what is new.
 */

const lines = ":is([role=status], output):not([aria-live=off], .unseen)";
/** Longer than between two letters of somebody who looks for the keys. */
const pauseMs = 1000;
/** Only a change is heard. This one can't be seen. Whoever asks what a line says looks at its beginning. */
const unseenSign = "\u200B";

const wordsOf = (line: HTMLElement): string => line.textContent.replaceAll(unseenSign, "").trim();

export function keepTypingQuiet(): void {
  /** The silent lines, with the words that were last heard of each. */
  const silent = new Map<HTMLElement, string>();
  let pause: ReturnType<typeof setTimeout> | undefined;
  // a slow device may answer after the pause
  const changes = new MutationObserver(() => pause === undefined && tellNews());

  function tellNews(): void {
    pause = undefined;
    for (const [line, heard] of silent) {
      const words = wordsOf(line);
      // that a draft is being saved is no news: how it ends, is
      if (words === "" || words === heard || words.endsWith("…")) continue;
      silent.delete(line);
      line.ariaLive = "polite";
      if (!line.firstElementChild) line.append(unseenSign);
    }
  }

  function silence(field: Element): void {
    for (const line of field.closest("dialog, main")?.querySelectorAll<HTMLElement>(lines) ?? []) {
      silent.set(line, wordsOf(line));
      line.ariaLive = "off";
      changes.observe(line, { childList: true, characterData: true, subtree: true });
    }
  }

  /** What a press leads to is heard at once. */
  function endSilence(): void {
    clearTimeout(pause);
    pause = undefined;
    changes.disconnect();
    for (const line of silent.keys()) line.ariaLive = "polite";
    silent.clear();
  }

  // before the form hears of it
  for (const press of ["click", "submit"]) document.addEventListener(press, endSilence, { capture: true });
  function edited({ target }: Event): void {
    // a chosen file is no typing
    if (!(target instanceof Element) || target.matches("[type=file]")) return;
    if (pause === undefined) silence(target);
    clearTimeout(pause);
    pause = setTimeout(tellNews, pauseMs);
  }
  // a form hears of each text a second time when somebody goes on to the next field
  for (const edit of ["input", "change"]) document.addEventListener(edit, edited, { capture: true });
}
