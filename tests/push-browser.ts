/*
 * Gives pages a working push manager and carries pushes to their service workers. In the page, a
 * replaced `pushManager` passes each request through the exposed `callPushService` to the test
 * process, where one map per browser context keeps the subscriptions by scope. The receiver
 * decrypts what the service sends, and `deliver` hands the payload to the worker through the
 * developer tools. The fixtures build on each other: the receiver comes first, because both the
 * service and the context need it.
 */
import type { BrowserContext, CDPSession } from "@playwright/test";
import { PushReceiver, type Subscription } from "./push-receiver";
import { TestService } from "./service";
import { test as base } from "./two-people";

interface Kept extends Subscription {
  serverKey: string;
}

declare global {
  interface Window {
    callPushService(action: string, scope: string, serverKey?: string): Promise<Kept | null>;
  }
}

/** Replaces the browser's push manager, whose `subscribe` never answers under test. */
function pretendPushManager(): void {
  // Turns the URL-safe form of base64 into bytes, and `toText` goes the other way: "-_8" becomes
  // "+/8" and then the bytes 251 and 255. `atob` accepts text without the closing "=".
  const toBytes = (text: string) =>
    Uint8Array.from(atob(text.replace(/-/g, "+").replace(/_/g, "/")), (sign) => sign.charCodeAt(0)).buffer;
  const toText = (bytes: BufferSource) =>
    btoa(String.fromCharCode(...new Uint8Array(ArrayBuffer.isView(bytes) ? bytes.buffer : bytes)))
      .replace(/\+/g, "-")
      .replace(/\//g, "_")
      .replace(/=/g, "");

  const call = window.callPushService;
  // Only plain data comes through the exposed function, so the methods are added here, in the
  // page. The server key is split off because `toJSON` must return just what a browser reveals.
  const present = (scope: string, { serverKey, ...subscription }: Kept) => ({
    ...subscription,
    options: { userVisibleOnly: true, applicationServerKey: toBytes(serverKey) },
    toJSON: () => subscription,
    // True only if there was something to end: a second call finds nothing, gets null and answers
    // false.
    unsubscribe: async () => (await call("unsubscribe", scope)) !== null,
  });

  // A getter on the prototype serves every registration, and `this` tells which scope is meant.
  Object.defineProperty(ServiceWorkerRegistration.prototype, "pushManager", {
    get(this: ServiceWorkerRegistration) {
      const { scope } = this;
      return {
        permissionState: async () => Notification.permission,
        async getSubscription() {
          const kept = await call("read", scope);
          return kept && present(scope, kept);
        },
        async subscribe({ applicationServerKey }: { applicationServerKey: BufferSource | string }) {
          const serverKey =
            typeof applicationServerKey === "string" ? applicationServerKey : toText(applicationServerKey);
          const kept = await call("subscribe", scope, serverKey);
          // The test process returns a known subscription whatever key was asked for. A different
          // key is noticed here and refused with an error, as browsers do.
          if (kept?.serverKey === serverKey) return present(scope, kept);
          throw new DOMException("Registration failed - there is another applicationServerKey", "InvalidStateError");
        },
      };
    },
  });
}

async function findRegistration(devTools: CDPSession, scope: string): Promise<string> {
  // The listener has to be there before `ServiceWorker.enable`, which makes the browser report its
  // registrations. If none ever has this scope, the promise stays open.
  const found = new Promise<string>((resolve) => {
    devTools.on("ServiceWorker.workerRegistrationUpdated", ({ registrations }) => {
      const registration = registrations.find(({ scopeURL, isDeleted }) => scopeURL === scope && !isDeleted);
      if (registration) resolve(registration.registrationId);
    });
  });
  await devTools.send("ServiceWorker.enable");
  return found;
}

/** Delivers a payload to the worker with this scope, also when no page is open. */
async function deliver(context: BrowserContext, scope: string, data: string): Promise<void> {
  // A developer tools session needs a page. One that is opened just for this is closed again at
  // the end.
  const [open] = context.pages();
  const page = open ?? (await context.newPage());
  const devTools = await context.newCDPSession(page);
  const registrationId = await findRegistration(devTools, scope);
  await devTools.send("ServiceWorker.deliverPushMessage", { origin: new URL(scope).origin, registrationId, data });
  await devTools.detach();
  if (!open) await page.close();
}

/** Connects a browser with the push service and allows its notifications. Call it before the first page opens. */
async function connectPushes(context: BrowserContext, receiver: PushReceiver): Promise<void> {
  const subscriptions = new Map<string, Kept>();
  const actions: Record<string, (scope: string, serverKey: string) => Kept | null> = {
    read: (scope) => subscriptions.get(scope) ?? null,
    subscribe(scope, serverKey) {
      const known = subscriptions.get(scope);
      if (known) return known;
      const kept = { ...receiver.subscribe(serverKey, (payload) => deliver(context, scope, payload)), serverKey };
      subscriptions.set(scope, kept);
      return kept;
    },
    unsubscribe(scope) {
      const known = subscriptions.get(scope) ?? null;
      if (known) receiver.unsubscribe(known.endpoint);
      subscriptions.delete(scope);
      return known;
    },
  };
  await context.grantPermissions(["notifications"]);
  // `read` and `unsubscribe` send no key, hence the default. The function is exposed before the
  // script is added, because the script picks it up as soon as it runs.
  await context.exposeFunction("callPushService", (action: string, scope: string, serverKey = "") =>
    actions[action]?.(scope, serverKey),
  );
  await context.addInitScript(pretendPushManager);
}

/** Provides two people on request, and a service that can reach the push service of their browsers. */
export const test = base.extend<{ receiver: PushReceiver }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  receiver: async ({}, use) => {
    const receiver = await PushReceiver.open();
    await use(receiver);
    await receiver.close();
  },
  service: async ({ receiver }, use) => {
    const service = await TestService.open(undefined, { PUSH_CERTIFICATE: receiver.certificate });
    await use(service);
    await service.passOn();
  },
  context: async ({ context, receiver }, use) => {
    await connectPushes(context, receiver);
    await use(context);
  },
});

export { expect, openApp } from "./service";
