import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";

/** A phone that turns its screen off hides the page, and what the page does ends there. */
export async function keepScreenOn(life: Lifetime): Promise<void> {
  const lock = await navigator.wakeLock?.request("screen").catch(unheard);
  life.own(() => void lock?.release());
}
