/*
 * Checks both ends of the question about group reminders, and what the page then tells the server.
 * The fake worker runs the real reply function, so question and answer are tested against each
 * other. Reminders may be requested only if server and worker both know them.
 */
import { expect, test } from "vitest";
import { readWorkerReminderProtocol, replyWorkerReminderProtocol } from "./web-reminder-protocol";
import { subscribeWebPushWithReminderProtocol } from "./web-reminder-subscription";

/** A push worker that answers the page with `answer`. */
function workerWith(answer: (message: { data: unknown; ports: MessagePort[] }) => unknown) {
  // The reader asks only an activated worker, and checks again after the answer that it is still
  // the active one.
  const active = {
    state: "activated",
    postMessage: (data: unknown, ports: MessagePort[]) => void answer({ data, ports }),
  };
  return { active: active as unknown as ServiceWorker };
}

const knowing = workerWith(replyWorkerReminderProtocol);

// The silent worker gives 0 only when the 100 ms are over. The one of another kind sends protocol
// 1 but no `type`, so its answer doesn't count.
for (const [name, registration, protocol] of [
  ["a worker that knows reminders", knowing, 1],
  ["a silent one", workerWith(() => undefined), 0],
  ["one of another kind", workerWith(({ ports }) => ports[0]?.postMessage({ protocol: 1 })), 0],
  ["none", { active: null }, 0],
] as const)
  test(`${name}: protocol ${protocol}`, async () => {
    expect(await readWorkerReminderProtocol(registration, { timeoutMs: 100 })).toBe(protocol);
  });

const subscription = { toJSON: () => ({ endpoint: "https://push.example/1" }) };
const plain = { action: "subscribe", subscription: subscription.toJSON() };

// With 0 from the server the worker isn't even asked. The silent worker in the second row is
// waited for with the default timeout, as none is passed here.
for (const [name, announced, registration, body] of [
  ["a server without reminders", 0, knowing, plain],
  ["a worker without reminders", 1, workerWith(() => undefined), plain],
  ["both with reminders", 1, knowing, { ...plain, groupReminderProtocol: 1 }],
] as const)
  test(`${name}: the server learns what the worker can`, async () => {
    const sent: unknown[] = [];
    const save = async (body: object) => {
      sent.push(body);
      return { ok: true, groupReminderProtocol: 1 };
    };
    const config = { groupReminderProtocol: announced };
    await subscribeWebPushWithReminderProtocol({ registration, subscription, config, save });
    // Exactly one body is sent, and a plain one has no `groupReminderProtocol` at all.
    expect(sent).toEqual([body]);
  });

// `ok` alone isn't enough once reminders were requested. The error comes after `save`, so the
// subscription has already been sent by then.
test("a server that forgets the reminders has not connected them", async () => {
  const save = async () => ({ ok: true });
  const subscribing = subscribeWebPushWithReminderProtocol({
    registration: knowing,
    subscription,
    config: { groupReminderProtocol: 1 },
    save,
  });
  await expect(subscribing).rejects.toThrow("Сервер не подтвердил протокол напоминаний.");
});
