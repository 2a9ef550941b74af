import type { WorkerScope } from "../worker/worker-scope";
import { createWebPushDisplay } from "./web-push-display";
import { openWebPushNotification, readPush } from "./web-push-route";

/** The push worker. It shows the notifications for this browser, and opens the app when one is pressed. */

declare const self: WorkerScope;

const display = createWebPushDisplay({
  registration: self.registration,
  title: "QUILBA · Демо",
  fallback: "Откройте демо QUILBA",
});

self.addEventListener("push", (event) => event.waitUntil(display(readPush(event.data))));

self.addEventListener("notificationclick", (event) => {
  const { notification } = event;
  notification.close();
  const target = notification.data?.target;
  event.waitUntil(openWebPushNotification(self.clients, self.location.origin, target, { entryPath: "/app" }));
});
