import { recordingMark } from "../kit/media-in-use";

const controls = "[data-audio-call], [data-video-call], #recordVoice, #sendForm :is([type=submit], button:not([type]))";
/** Controls that work without a network, or say themselves why they don't. */
const independent = '[data-audio-call], [data-video-call], [data-offline-local="true"]';
const recording = `#recordVoice:is(${recordingMark})`;

/** Disables the controls that need the server while it can't be reached, and then restores their former state. */
export function createNetworkControls(page: Document) {
  const wasDisabled = new WeakMap<HTMLButtonElement, boolean>();
  let isOffline = false;

  // an unchanged value must not be written: the observer would see it as a change
  function setDisabled(control: HTMLButtonElement, value: boolean): void {
    if (control.disabled !== value) control.disabled = value;
  }

  function hold(control: HTMLButtonElement): void {
    // a control that is enabled again was changed by its screen meanwhile: that state counts
    if (!wasDisabled.has(control) || !control.disabled) wasDisabled.set(control, control.disabled);
    setDisabled(control, true);
    control.setAttribute("aria-disabled", "true");
  }

  function release(control: HTMLButtonElement, disabled = wasDisabled.get(control)): void {
    if (disabled !== undefined) setDisabled(control, disabled);
    if (wasDisabled.delete(control)) control.removeAttribute("aria-disabled");
  }

  function apply(): void {
    for (const control of page.querySelectorAll<HTMLButtonElement>(controls)) {
      if (control.matches(independent)) release(control);
      else if (control.matches(recording)) release(control, false);
      else if (isOffline) hold(control);
      else release(control);
    }
  }

  const observer = new MutationObserver(apply);
  return (offline: boolean): void => {
    isOffline = offline;
    apply();
    observer.disconnect();
    if (offline)
      observer.observe(page.body, {
        childList: true,
        subtree: true,
        attributeFilter: ["disabled", "data-recording", "aria-label"],
      });
  };
}
