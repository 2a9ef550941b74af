/*
 * Drives the status line and the cache count with a fake worker container and the real `caches`.
 * The tests change the shared `registration`, fire the event that would announce the change, and
 * wait for the line to follow. Each test starts with an empty registration and ends without the
 * line and the cache, so none sees what another left.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { inspectDemoShellCache } from "./demo-shell-cache-check";
import { mountDemoShellStatus } from "./demo-shell-status-review";

const cacheName = "quilba-demo-shell-0123456789abcdef";
/**
 * More than one batch of 16, so a full count has to add up two rounds.
 */
const paths = Array.from({ length: 20 }, (_, place) => `/file-${place}.js`);
const build = { demoBuild: "3.0.0-0123456789abcdef", demoCacheName: cacheName, demoCachePaths: paths };

class Registration extends EventTarget {
  active: unknown;
  waiting: unknown;
  installing: unknown;
}

let registration: Registration | undefined;
/**
 * The variable is read at each call, so replacing `registration` changes what the next refresh
 * finds.
 */
const workers = Object.assign(new EventTarget(), { getRegistration: async () => registration });
const worker = (path: string) => Object.assign(new EventTarget(), { scriptURL: `${location.origin}${path}` });
const demo = () => worker("/demo-shell-sw.js");

const line = () => document.querySelector<HTMLElement>("[data-demo-shell-status]");
const status = () => line()?.dataset.demoShellStatus;
const mount = (more = {}) =>
  mountDemoShellStatus({
    origin: "http://127.0.0.1:8769",
    workers: workers as unknown as ServiceWorkerContainer,
    readBuild: async () => build,
    ...more,
  });

beforeEach(() => {
  registration = new Registration();
});
afterEach(async () => {
  line()?.remove();
  await caches.delete(cacheName);
});

test("the line follows the review build from its registration to the last file", async () => {
  registration = undefined;
  await mount();
  expect(status()).toBe("missing");
  registration = new Registration();
  const coming = demo();
  registration.installing = coming;
  window.dispatchEvent(new Event("quilba-demo-shell-registration"));
  await vi.waitFor(() => expect(status()).toBe("installing"));
  Object.assign(registration, { installing: null, active: coming });
  // The refresh before this one began to listen to this worker while it was installing.
  coming.dispatchEvent(new Event("statechange"));
  await vi.waitFor(() => expect(line()?.textContent).toContain("Кэш оболочки неполный: 0 из 20."));
  // Finding 0 of 20 must not have created the cache.
  expect(await caches.has(cacheName)).toBe(false);

  const cache = await caches.open(cacheName);
  for (const path of paths) await cache.put(path, new Response("here"));
  workers.dispatchEvent(new Event("controllerchange"));
  await vi.waitFor(() => expect(status()).toBe("ready"));
  // All 20 files are still there, yet a waiting worker takes precedence over "ready".
  registration.waiting = demo();
  registration.dispatchEvent(new Event("updatefound"));
  await vi.waitFor(() => expect(status()).toBe("waiting"));
});

test("a cache that doesn't answer is told, and other addresses have no line", async () => {
  await mount({ origin: "http://app.localhost:8769" });
  expect(line()).toBeNull();
  Object.assign(registration ?? {}, { active: demo() });
  const keys = () => Promise.reject(new DOMException("closed", "SecurityError"));
  await mount({ cacheStorage: { keys } });
  expect(line()?.dataset).toMatchObject({ demoShellStatus: "error", demoShellError: "SecurityError" });
  // These keys never settle, so only the deadline of 20 ms can end the check.
  const silent = { keys: () => new Promise<string[]>(() => {}), open: caches.open };
  const late = inspectDemoShellCache({ cacheStorage: silent, cacheName, paths, timeoutMs: 20 });
  await expect(late).rejects.toMatchObject({ code: "CACHE_TIMEOUT" });
});

// Each row breaks one rule: a name one digit short, no paths, an API path beside a good one, a
// login page, and a query.
test.each([
  [cacheName.slice(0, -1), paths],
  [cacheName, []],
  [cacheName, ["/live.js", "/api/me"]],
  [cacheName, ["/login.html"]],
  [cacheName, ["/live.js?new"]],
])("%s with %s is no list of a public shell", async (name, list) => {
  const looked = inspectDemoShellCache({ cacheStorage: caches, cacheName: name, paths: list });
  await expect(looked).rejects.toThrow("Invalid public shell manifest");
});
