/*
 * Sets the sound controls under a root to the engine's present state, then passes each later
 * change or press straight back to the engine.
 */
import type { MelodyKind } from "./notification-melodies";
import type { SoundEngine } from "./notification-sounds";
import type { VolumeGroup } from "./sound-preferences";

/**
 * Connects the controls of every sound dialog: the box `data-enabled`, the sliders `data-volume` and the buttons
 * `data-preview`.
 */
export function bindSoundControls(root: Element, engine: SoundEngine): void {
  for (const box of root.querySelectorAll<HTMLInputElement>("[data-enabled]")) {
    box.checked = engine.enabled;
    box.onchange = () => engine.setEnabled(box.checked);
  }
  for (const slider of root.querySelectorAll<HTMLInputElement>("[data-volume]")) {
    const group = slider.dataset.volume as VolumeGroup;
    // The slider counts in percent, the engine from 0 to 1. Rounding is needed because 0.29 * 100
    // gives 28.999999999999996.
    slider.value = String(Math.round(engine.getVolume(group) * 100));
    slider.oninput = () => engine.setVolume(group, Number(slider.value) / 100);
  }
  for (const button of root.querySelectorAll<HTMLElement>("[data-preview]"))
    button.onclick = () => engine.preview(button.dataset.preview as MelodyKind);
}
