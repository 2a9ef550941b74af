import type { Page } from "@playwright/test";

/** Sets the clock of a device wrong by this much, for its pages and its worker. */
export async function shiftClock(page: Page, offMs: number): Promise<void> {
  const context = page.context();
  const shift = (ms: number) => {
    const own = globalThis as typeof globalThis & { rightDate?: DateConstructor };
    own.rightDate ??= Date;
    const Right = own.rightDate;
    own.Date = new Proxy(Right, {
      get: (date, name) => (name === "now" ? () => Right.now() + ms : Reflect.get(date, name)),
      construct: (date, parts) => Reflect.construct(date, parts.length > 0 ? parts : [Right.now() + ms]),
    });
  };
  await context.addInitScript(shift, offMs);
  for (const one of context.pages()) await one.evaluate(shift, offMs);
  for (const worker of context.serviceWorkers()) await worker.evaluate(shift, offMs);
}
