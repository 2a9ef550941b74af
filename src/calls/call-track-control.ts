import { crossOut, labelControl } from "./demo-call-controls";

export interface TrackControlOptions {
  button: HTMLButtonElement | null;
  getTracks: () => MediaStreamTrack[];
  isCurrent: () => boolean;
  /** What a press does when it is on, and when it is off. */
  enabledLabel: string;
  disabledLabel: string;
  unavailableLabel: string;
}

/** Switches the own microphone or camera off and on again. Nothing is negotiated: the other side gets silence. */
export function bindCallTrackControl({
  button,
  getTracks,
  isCurrent,
  enabledLabel,
  disabledLabel,
  unavailableLabel,
}: TrackControlOptions): () => void {
  if (!button) return () => {};
  const liveTracks = () => getTracks().filter((track) => track.readyState === "live");

  function draw(control: HTMLButtonElement): void {
    const tracks = liveTracks();
    const isOff = tracks.length > 0 && tracks.every((track) => !track.enabled);
    control.disabled = tracks.length === 0;
    control.ariaPressed = String(isOff);
    labelControl(control, tracks.length === 0 ? unavailableLabel : isOff ? disabledLabel : enabledLabel);
    crossOut(control, isOff);
  }

  const watched = getTracks();
  const redraw = () => draw(button);
  for (const track of watched) track.addEventListener("ended", redraw);
  button.onclick = () => {
    if (!isCurrent()) return;
    const tracks = liveTracks();
    const isOn = tracks.some((track) => track.enabled);
    for (const track of tracks) track.enabled = !isOn;
    redraw();
  };
  redraw();
  return () => {
    for (const track of watched) track.removeEventListener("ended", redraw);
    button.onclick = null;
  };
}
