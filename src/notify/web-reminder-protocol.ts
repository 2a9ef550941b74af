import { withDeadline } from "../kit/deadline";
import { isRecord } from "../kit/records";

/** Whether the push worker of this browser can show the reminders of a group: an old one may still be at work. */

const type = "quilba-reminder-protocol";

export interface ReminderProtocolOptions {
  MessageChannelClass?: typeof MessageChannel;
  timeoutMs?: number;
}

export async function readWorkerReminderProtocol(
  registration: Pick<ServiceWorkerRegistration, "active">,
  { MessageChannelClass = globalThis.MessageChannel, timeoutMs = 1500 }: ReminderProtocolOptions = {},
): Promise<0 | 1> {
  const worker = registration.active;
  const isAtWork = () => worker !== null && worker === registration.active && worker.state === "activated";
  if (!isAtWork() || !MessageChannelClass) return 0;
  const { port1, port2 } = new MessageChannelClass();
  const reply = () =>
    new Promise<unknown>((resolve, reject) => {
      port1.onmessage = ({ data }) => resolve(data);
      port1.onmessageerror = reject;
      worker?.postMessage({ type }, [port2]);
    });
  const waitMs = Math.min(Math.max(timeoutMs, 1), 5000);
  const data = await withDeadline(waitMs, reply, () => new Error("no answer")).catch(() => null);
  for (const port of [port1, port2]) port.close();
  return isAtWork() && isRecord(data) && data.type === type && data.protocol === 1 ? 1 : 0;
}

/** In the worker: answers the question. False for any other message. */
export function replyWorkerReminderProtocol({ data, ports }: Pick<MessageEvent<unknown>, "data" | "ports">): boolean {
  const [port] = ports;
  if (!isRecord(data) || data.type !== type || !port) return false;
  port.postMessage({ type, protocol: 1 });
  return true;
}
