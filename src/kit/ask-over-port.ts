import { withDeadline } from "./deadline";
import { reportFault } from "./faults";

/** Sends a question to a worker or a window, with a port for the answer. Null when none arrives in time. */
export async function askOverPort(
  receiver: { postMessage(question: object, ports: Transferable[]): void },
  question: object,
  timeoutMs: number,
): Promise<unknown> {
  const { port1, port2 } = new MessageChannel();
  const ask = () =>
    new Promise<unknown>((resolve, reject) => {
      port1.onmessage = ({ data }) => resolve(data);
      port1.onmessageerror = reject;
      receiver.postMessage(question, [port2]);
    });
  try {
    return await withDeadline(timeoutMs, ask, () => new Error("no answer"));
  } catch (error) {
    reportFault(error);
    return null;
  } finally {
    port1.close();
    port2.close();
  }
}
