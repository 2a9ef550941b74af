/** The platform says of most targets only by their `on…` properties which events they have. */
type HandledEvents<Target> = {
  [Key in keyof Target as Key extends `on${infer Name}` ? Name : never]: Target[Key] extends
    | ((event: infer Heard) => unknown)
    | null
    ? Heard
    : never;
};

/** The events of a target by their names. A plain `EventTarget` stands for the window or the document of a test. */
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

/** Sends one of the app's own events. They stand in `window.d.ts`, with what each of them carries. */
export function announce<Target extends EventTarget, Name extends keyof EventsOf<Target> & `quilba-${string}`>(
  target: Target,
  name: Name,
  ...[detail]: DetailOf<EventsOf<Target>[Name]>
): void {
  target.dispatchEvent(new CustomEvent(name, { detail }));
}
