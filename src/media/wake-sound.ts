import { unheard } from "../kit/faults";
/**
 * To be awaited before an audio context is made. The first one in a browser would hold up the page for half a second,
 * until the browser's sound service has started; asking for the devices starts it without that.
 */
export async function wakeSound(): Promise<void> {
  await navigator.mediaDevices?.enumerateDevices().catch(unheard);
}
