import { withDeadline } from "./deadline";
import { reportFault } from "./faults";

/** Asks a worker or a window, which answers on the port that comes with the question. Null without an answer in time. */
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
