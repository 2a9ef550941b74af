import { reportFault } from "./faults";
/** On the voice button, or on the dialog of the camera. */
export const recordingMark = '[data-recording="1"], [aria-label="Завершить запись"]';

/** The call screen, and the button that leads back to it. */
const callMark = "dialog[open] [data-remote], [data-resume-call]";

export function isCallInProgress(page = document, events: Window | null = page.defaultView): boolean {
  try {
    return page.querySelector(callMark) !== null || events?.quilbaCallInProgress?.() === true;
  } catch (error) {
    reportFault(error);
    // better to wait for a call that has ended than to disturb one
    return true;
  }
}

/** A call or a recording runs: what takes the line, the microphone or the page itself stands aside. */
export const isMediaInUse = (page = document, events: Window | null = page.defaultView): boolean =>
  page.querySelector(recordingMark) !== null || isCallInProgress(page, events);
