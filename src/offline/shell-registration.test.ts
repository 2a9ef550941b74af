/*
 * Checks that a call made while an earlier run still waits for the installing worker leads to a
 * second registration. Plain event targets play the worker and its container, so the test itself
 * decides when the installation fails and when a controller appears.
 */
import { expect, test, vi } from "vitest";
import { createShellRegistration } from "./shell-registration";

test("a network that goes and comes while the worker installs leaves no page without a worker", async () => {
  const installing = Object.assign(new EventTarget(), { state: "installing" });
  const workers = Object.assign(new EventTarget(), {
    controller: null as ServiceWorker | null,
    register: vi.fn(async () => ({ installing })),
  });
  const registerShell = createShellRegistration({
    workers: workers as unknown as ServiceWorkerContainer,
    isOnline: () => true,
    fetcher: async () => new Response(null, { status: 401 }),
    watchUpdates: () => undefined,
  });
  const first = registerShell();
  await vi.waitFor(() => expect(workers.register).toHaveBeenCalledOnce());
  // Comes after `register` was called, so the first run is already under way and can't count for
  // this call.
  const again = registerShell();
  // some files are missing, so the installation fails
  installing.state = "redundant";
  installing.dispatchEvent(new Event("statechange"));
  // Set before the event, because the waiting run looks at the controller when the event arrives.
  workers.controller = {} as ServiceWorker;
  workers.dispatchEvent(new Event("controllerchange"));
  await Promise.all([first, again]);
  expect(workers.register).toHaveBeenCalledTimes(2);
});
