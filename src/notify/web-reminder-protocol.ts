import { askOverPort } from "../kit/ask-over-port";
import { isRecord } from "../kit/records";

/** Whether the push worker of this browser can show the reminders of a group: an old one may still be at work. */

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

/** In the worker: answers the question. False for any other message. */
export function replyWorkerReminderProtocol({ data, ports }: Pick<MessageEvent<unknown>, "data" | "ports">): boolean {
  const [port] = ports;
  if (!isRecord(data) || data.type !== type || !port) return false;
  port.postMessage({ type, protocol: 1 });
  return true;
}
