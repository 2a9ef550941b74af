import { reportFault } from "./faults";
import { heldNames } from "./held-names";

/** Matches the voice button or the camera dialog while it records. */
export const recordingMark = '[data-recording="1"], [aria-label="Завершить запись"]';

/** Matches the open call screen, or the button that returns to it. */
const callMark = "dialog[open] [data-remote], [data-resume-call]";

/** Whatever the user records or calls with has one of these. */
export const mediaMark = `${recordingMark}, ${callMark}`;

export function isCallInProgress(page = document, events: Window | null = page.defaultView): boolean {
  try {
    return page.querySelector(callMark) !== null || events?.quilbaCallInProgress?.() === true;
  } catch (error) {
    reportFault(error);
    // if the check fails, assume a call: waiting without need is better than disturbing one
    return true;
  }
}

/** The names that windows with a call hold begin so. */
export const heldCall = "quilba-call-";

/** Whether any window of this browser has a call. */
export const isCallInAnyWindow = async (): Promise<boolean> =>
  isCallInProgress() || (await heldNames()).some((name) => name.startsWith(heldCall));

/** Whether the user is recording or in a call. Updates, reloads and sounds wait until that is over. */
export const isMediaInUse = (page = document, events: Window | null = page.defaultView): boolean =>
  page.querySelector(recordingMark) !== null || isCallInProgress(page, events);
