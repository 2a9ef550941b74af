import { askOverPort } from "../kit/ask-over-port";
import { isRecord } from "../kit/records";

/**
 * Asks whether the push worker of this browser can show reminders of groups, because an old worker may still be
 * running.
 */

const type = "quilba-reminder-protocol";

export async function readWorkerReminderProtocol(
  registration: Pick<ServiceWorkerRegistration, "active">,
  { timeoutMs = 1500 }: { timeoutMs?: number } = {},
): Promise<0 | 1> {
  const worker = registration.active;
  const isAtWork = () => worker === registration.active && worker?.state === "activated";
  if (!worker || !isAtWork()) return 0;
  const data = await askOverPort(worker, { type }, Math.min(Math.max(timeoutMs, 1), 5000));
  return isAtWork() && isRecord(data) && data.type === type && data.protocol === 1 ? 1 : 0;
}

/** Answers that question in the worker. Returns false for any other message. */
export function replyWorkerReminderProtocol({ data, ports }: Pick<MessageEvent<unknown>, "data" | "ports">): boolean {
  const [port] = ports;
  if (!isRecord(data) || data.type !== type || !port) return false;
  port.postMessage({ type, protocol: 1 });
  return true;
}
