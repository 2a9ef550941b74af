import { messageOf } from "../kit/records";

/** The parts of the login page: one of them is seen at a time, with a status line and an error line below it. */

type Step = "start" | "code" | "call" | "pin" | "none";

/** An element of the page's own markup. */
export const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/** A line that is read aloud is touched only when its words change. */
export function say(id: string, text: string): void {
  const line = part(id);
  if (line.textContent !== text) line.textContent = text;
}

/** An error stands where it is seen; an empty one clears the line. */
export function report(message: string): void {
  say("error", message);
  if (message) part("error").scrollIntoView({ block: "nearest" });
}

export function createLoginView() {
  let current: Step = "start";

  function show(view: Step): void {
    current = view;
    part("start").hidden = view !== "start";
    part("recovery").hidden = view !== "start";
    part("verify").hidden = view !== "code";
    part("callPanel").hidden = view !== "call";
    part("pinVerify").hidden = view !== "pin";
    part("authMode").hidden = view === "none";
  }

  return {
    show,
    tell: (text: string) => say("status", text),
    clearLines(): void {
      say("status", "");
      say("error", "");
    },
    fail(error: unknown): void {
      // a step that failed between two views leads back to the first
      if (current === "none") show("start");
      report(messageOf(error));
    },
  };
}

export type LoginView = ReturnType<typeof createLoginView>;
