/*
 * Lets a session save, but waits no longer than a limit, and turns a failed save into a result
 * instead of an exception. Saving races a timer, and `reason` tells which of them settled the
 * matter.
 */
import { reportFault } from "../kit/faults";
export interface PositionDeparture {
  saved: boolean;
  reason: "none" | "saved" | "not-ready" | "timeout" | "error";
}

export interface DepartureOptions {
  timeoutMs?: number;
  onFailure?: (reason: "timeout" | "error") => void;
}

/**
 * Saves the reading place when the user leaves a conversation. After `timeoutMs` the user may leave, and saving goes
 * on.
 */
export async function savePositionBeforeLeave(
  session: { save(): Promise<boolean> } | null,
  { timeoutMs = 350, onFailure }: DepartureOptions = {},
): Promise<PositionDeparture> {
  if (!session) return { saved: false, reason: "none" };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<"timeout">((resolve) => {
    timer = setTimeout(resolve, timeoutMs, "timeout");
  });
  try {
    // Losing the race doesn't stop `save`. If it needs 500 ms and the limit is 350, the answer is
    // "timeout" with `saved: false`, although the place may be stored 150 ms later. A failure
    // after that no longer reaches `onFailure`, because the race is already settled.
    const result = await Promise.race([Promise.resolve().then(() => session.save()), late]);
    if (result === true) return { saved: true, reason: "saved" };
    if (result !== "timeout") return { saved: false, reason: "not-ready" };
    onFailure?.("timeout");
    return { saved: false, reason: "timeout" };
  } catch (error) {
    reportFault(error);
    onFailure?.("error");
    return { saved: false, reason: "error" };
  } finally {
    clearTimeout(timer);
  }
}
