import { unheard } from "../kit/faults";
/**
 * Remembers what the server has accepted. Many messages share one write to the device, made while the next one is on
 * its way. A crash before it costs a repeat under the same id, which the server knows.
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
    saving.catch(unheard); // told at the end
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
