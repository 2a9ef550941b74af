/** What the worker uses of its global scope: the types of the page do not know it. */

export interface WorkerEvent extends Event {
  /** Keeps the worker alive. */
  waitUntil(work: Promise<unknown>): void;
}

interface WorkerEvents {
  install: WorkerEvent;
  activate: WorkerEvent;
  fetch: WorkerEvent & { request: Request; respondWith(reply: Promise<Response>): void };
  message: WorkerEvent & { data: unknown; source: WorkerClient | null; ports: readonly MessagePort[] };
  sync: WorkerEvent & { tag: string };
}

export interface WorkerClient {
  id: string;
  url: string;
  postMessage(message: unknown, transfer?: Transferable[]): void;
}

export interface WorkerScope {
  location: Location;
  navigator: Pick<Navigator, "userAgent">;
  clients: {
    matchAll(options: { type: "window"; includeUncontrolled?: boolean }): Promise<readonly WorkerClient[]>;
    claim(): Promise<void>;
  };
  registration: Pick<ServiceWorkerRegistration, "installing" | "waiting">;
  skipWaiting(): Promise<void>;
  addEventListener<Type extends keyof WorkerEvents>(type: Type, listener: (event: WorkerEvents[Type]) => void): void;
}
