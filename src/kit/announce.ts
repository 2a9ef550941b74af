/** TypeScript has no event map for some targets. Their events are found by their `on…` properties. */
type HandledEvents<Target> = {
  [Key in keyof Target as Key extends `on${infer Name}` ? Name : never]: Target[Key] extends
    | ((event: infer Heard) => unknown)
    | null
    ? Heard
    : never;
};

/** The events of a target by name. A plain `EventTarget` is a test's replacement for the window or the document. */
export type EventsOf<Target> = Target extends Element
  ? HTMLElementEventMap
  : Target extends Document
    ? DocumentEventMap
    : Target extends Window
      ? WindowEventMap
      : keyof HandledEvents<Target> extends never
        ? WindowEventMap & DocumentEventMap
        : HandledEvents<Target>;

type DetailOf<Heard> = Heard extends CustomEvent<infer Detail> ? [detail: Detail] : [];

/** Sends one of the app's own events. `window.d.ts` lists them with their data. */
export function announce<Target extends EventTarget, Name extends keyof EventsOf<Target> & `quilba-${string}`>(
  target: Target,
  name: Name,
  ...[detail]: DetailOf<EventsOf<Target>[Name]>
): void {
  target.dispatchEvent(new CustomEvent(name, { detail }));
}
