import type { EventsOf } from "./announce";

/** Collects what has to be closed together: listeners, timers, cameras. Register each one when you open it. */
export interface Lifetime {
  readonly ended: boolean;
  /** Runs `cleanUp` when the lifetime ends, or now if it has ended already. */
  own(cleanUp: () => void): void;
  /** Listens to one event or to several until this lifetime ends. */
  listen<Target extends EventTarget, Name extends keyof EventsOf<Target>>(
    target: Target,
    names: Name | readonly Name[],
    handler: (event: EventsOf<Target>[Name]) => void,
    options?: AddEventListenerOptions,
  ): void;
  end(): void;
}

export function createLifetime(): Lifetime {
  let cleanUps: (() => void)[] | null = [];
  const life: Lifetime = {
    get ended() {
      return cleanUps === null;
    },
    own(cleanUp) {
      if (cleanUps) cleanUps.push(cleanUp);
      else cleanUp();
    },
    listen(target, names, handler, options) {
      const listener = handler as EventListener;
      for (const name of [names].flat() as string[]) {
        target.addEventListener(name, listener, options);
        life.own(() => target.removeEventListener(name, listener, options));
      }
    },
    end() {
      const pending = cleanUps ?? [];
      cleanUps = null;
      const failures: unknown[] = [];
      // in reverse order, and each clean-up runs even if another one fails
      for (const cleanUp of pending.reverse()) {
        try {
          cleanUp();
        } catch (error) {
          failures.push(error);
        }
      }
      if (failures.length > 0) throw failures[0];
    },
  };
  return life;
}

/** Waits until `work` is done or `life` ends. */
export async function during(life: Lifetime, work: () => unknown): Promise<void> {
  await Promise.race([work(), new Promise<void>((resolve) => life.own(resolve))]);
}

/** Ends the lifetime when the page closes, but not when the browser keeps the page in memory for Back. */
export function endWithPage(life: Lifetime, events: EventTarget = window): void {
  life.listen(events, "pagehide", ({ persisted }) => {
    if (!persisted) life.end();
  });
}
