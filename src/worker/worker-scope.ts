/** The part of the worker's global scope that it uses. The types for pages lack it. */

export interface WorkerEvent extends Event {
  /** Keeps the worker alive. */
  waitUntil(work: Promise<unknown>): void;
}

interface WorkerEvents {
  install: WorkerEvent;
  activate: WorkerEvent;
  fetch: WorkerEvent & { request: Request; clientId: string; respondWith(reply: Promise<Response>): void };
  message: WorkerEvent & { data: unknown; source: WorkerClient | null; ports: readonly MessagePort[] };
  sync: WorkerEvent & { tag: string };
  push: WorkerEvent & { data: { json(): unknown } | null };
  notificationclick: WorkerEvent & { notification: Notification };
}

export interface WorkerClient {
  id: string;
  url: string;
  postMessage(message: unknown, transfer?: Transferable[]): void;
}

export interface WorkerWindow extends WorkerClient {
  focused: boolean;
  focus(): Promise<unknown>;
}

export interface WindowClients {
  matchAll(options: { type: "window"; includeUncontrolled?: boolean }): Promise<readonly WorkerWindow[]>;
  openWindow(url: string): Promise<unknown>;
}

export interface WorkerScope {
  /** The Content-Security-Policy of the pages. The server puts it at the head of the script. */
  pagePolicy?: string;
  location: Location;
  navigator: Pick<Navigator, "userAgent">;
  clients: WindowClients & { claim(): Promise<void> };
  registration: Pick<ServiceWorkerRegistration, "active" | "installing" | "waiting" | "showNotification">;
  skipWaiting(): Promise<void>;
  addEventListener<Type extends keyof WorkerEvents>(type: Type, listener: (event: WorkerEvents[Type]) => void): void;
}
