import { crossOut, labelControl } from "./demo-call-controls";

export interface TrackControlOptions {
  button: HTMLButtonElement | null;
  getTracks: () => MediaStreamTrack[];
  isCurrent: () => boolean;
  /** What a press will do: the label while the track is on, and while it is off. */
  enabledLabel: string;
  disabledLabel: string;
  unavailableLabel: string;
}

/**
 * Mutes and unmutes the user's microphone or camera. Nothing is renegotiated: the other side gets silence or a black
 * picture.
 */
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

  function drawControl(control: HTMLButtonElement): void {
    const tracks = liveTracks();
    const isOff = tracks.length > 0 && tracks.every((track) => !track.enabled);
    control.disabled = tracks.length === 0;
    control.ariaPressed = String(isOff);
    labelControl(control, tracks.length === 0 ? unavailableLabel : isOff ? disabledLabel : enabledLabel);
    crossOut(control, isOff);
  }

  const watched = getTracks();
  const redraw = () => drawControl(button);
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
