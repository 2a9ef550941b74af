import { unheard } from "../kit/faults";

/**
 * Collects the messages that the server has accepted, and saves them together while the next one is being sent. After a
 * crash before that write a message is sent again under the same id, by which the server recognises it.
 */
export function createAcceptedMessages(save: (ids: ReadonlySet<string>) => Promise<unknown>, delayMs = 500) {
  const accepted = new Set<string>();
  const saves: Promise<unknown>[] = [];
  let unsaved = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function saveNow(): void {
    clearTimeout(timer);
    timer = undefined;
    if (unsaved.size === 0) return;
    const saving = save(unsaved);
    saving.catch(unheard); // `finish` tells of a failure
    saves.push(saving);
    unsaved = new Set();
  }

  return {
    has: (id: string): boolean => accepted.has(id),
    get size(): number {
      return accepted.size;
    },
    add(id: string): void {
      accepted.add(id);
      unsaved.add(id);
      timer ??= setTimeout(saveNow, delayMs);
    },
    /** Resolves when everything is stored. */
    async finish(): Promise<void> {
      saveNow();
      try {
        await Promise.all(saves);
      } catch (cause) {
        throw new Error("Ответ получен, но локальное подтверждение не сохранено", { cause });
      }
    },
  };
}
