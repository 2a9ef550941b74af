import { messageOf } from "../kit/records";

/** The parts of the login page. One of them is visible at a time, above a status line and an error line. */

type Step = "start" | "code" | "call" | "pin" | "none";

/** An element of the page's own markup, by its id. */
export const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/** Writes a line only when its text changes, because a screen reader announces every write. */
export function say(id: string, text: string): void {
  const line = part(id);
  if (line.textContent !== text) line.textContent = text;
}

/** Writes how long a code remains valid. Of all the seconds, only the last is said. */
export function writeTimeLeft(line: HTMLElement, text: string, isOver: boolean): void {
  line.ariaLive = isOver ? "polite" : "off";
  if (line.textContent !== text) line.textContent = text;
}

/** Shows an error and scrolls to it; an empty text clears the line. */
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
      // a step has failed after its form was hidden, so the first form is shown again
      if (current === "none") show("start");
      report(messageOf(error));
    },
  };
}

export type LoginView = ReturnType<typeof createLoginView>;
