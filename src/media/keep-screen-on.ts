import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";

/** Keeps the phone's screen on: when it turns off, the page is hidden and whatever runs there is interrupted. */
export async function keepScreenOn(life: Lifetime): Promise<void> {
  const lock = await navigator.wakeLock?.request("screen").catch(unheard);
  life.own(() => void lock?.release());
}
