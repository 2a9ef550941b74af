import { unheard } from "../kit/faults";
/**
 * Call this before creating an audio context. Otherwise the first context in a browser blocks the page for half a
 * second, until the browser's audio service has started. Asking for the devices starts that service in the
 * background.
 */
export async function wakeSound(): Promise<void> {
  await navigator.mediaDevices?.enumerateDevices().catch(unheard);
}
