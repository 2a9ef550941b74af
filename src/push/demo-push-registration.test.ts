/*
 * Checks how the push worker's registration is found and how its start is awaited, with plain
 * objects in place of the browser's containers. `register` plays a worker that may change state
 * after 10 ms, while the wait ends after 60 ms.
 */
import { expect, test } from "vitest";
import { activeDemoPushRegistration, existingDemoPushRegistration } from "./demo-push-registration";

const origin = "https://q.example";

test("the worker of the pages is not taken for the push worker", async () => {
  const find = (scope?: string) => {
    // The stub answers with this scope whatever address is asked for, so only the comparison of
    // scopes can turn the pages' worker down.
    const registration = scope ? ({ scope } as ServiceWorkerRegistration) : undefined;
    return existingDemoPushRegistration({ getRegistration: async () => registration }, origin);
  };
  expect(await find()).toBeNull();
  expect(await find(`${origin}/`)).toBeNull();
  expect(await find(`${origin}/demo-push/`)).not.toBeNull();
});

/** A registration whose new worker is in this state, and then changes to `next`. */
function register(state: ServiceWorkerState | null, next?: ServiceWorkerState) {
  const worker = Object.assign(new EventTarget(), { state });
  // With a null state `installing` is null too, so the registration has no worker at all.
  const registration = { active: null, waiting: null, installing: state && worker };
  setTimeout(() => {
    if (next) worker.state = next;
    // The event comes even when the state stays the same, so a wait that trusted the event alone
    // would end too early.
    worker.dispatchEvent(new Event("statechange"));
  }, 10);
  const container = { register: async () => registration as unknown as ServiceWorkerRegistration };
  return activeDemoPushRegistration(container, { timeoutMs: 60 });
}

test("a push worker is there when it works, or tells why it isn't", async () => {
  // This worker is active before the listener is added, so it is the first direct look at the
  // state that resolves the wait.
  await expect(register("activated")).resolves.toBeTruthy();
  await expect(register("installing", "activated")).resolves.toBeTruthy();
  await expect(register("installing", "redundant")).rejects.toThrow("Push-worker демо не установлен");
  // The event at 10 ms finds the worker still installing, and the deadline ends the wait.
  await expect(register("installing")).rejects.toThrow("Истекло время запуска push-worker демо");
  await expect(register(null)).rejects.toThrow("Push-worker демо не запущен");
  // the worker's script is refused, or never arrives
  const refused = { register: () => Promise.reject(new TypeError("Failed to register a ServiceWorker")) };
  await expect(activeDemoPushRegistration(refused)).rejects.toThrow("Push-worker демо не установлен");
  // The registration never settles, so the deadline has to cover that step as well as the
  // activation.
  const silent = { register: () => new Promise<never>(() => {}) };
  await expect(activeDemoPushRegistration(silent, { timeoutMs: 60 })).rejects.toThrow("Истекло время запуска");
});
