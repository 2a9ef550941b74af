import { askOverPort } from "../kit/ask-over-port";
import { reportFault } from "../kit/faults";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { isMediaInUse } from "../kit/media-in-use";
import { isRecord } from "../kit/records";
import { createRounds } from "../kit/rounds";

/**
 * A new release waits beside the running one. A page asks it to take over only while the user is in the middle of
 * nothing, and the worker agrees only when that page is the only window.
 */
const requestType = "quilba-activate-shell";
const questionType = "quilba-is-only-window";
const answerMs = 1000;
const pauseMs = 5000;
const silenceMs = 1000;
const handOverMs = 3000;

/**
 * Whether the page may be replaced now: no call, recording, chosen file or open dialog. The native shell updates
 * itself.
 */
export function shellActivationIdle({
  document: page = document,
  events = window,
}: {
  document?: Document;
  events?: Window;
} = {}): boolean {
  if (events.QuilbaDevice || isMediaInUse(page, events)) return false;
  if (page.querySelector('dialog[open], [aria-busy="true"]')) return false;
  const fields = page.querySelectorAll<HTMLInputElement>('input[type="file"]');
  return [...fields].every((field) => !field.files?.length);
}

/** Resolves once the page has loaded nothing for a while, neither data nor scripts. */
function fallSilent(): Promise<void> {
  return new Promise((resolve) => {
    let timer = setTimeout(finish, silenceMs);
    const observer = new PerformanceObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(finish, silenceMs);
    });
    observer.observe({ type: "resource" });
    function finish(): void {
      observer.disconnect();
      resolve();
    }
  });
}

const askNow = (worker: ServiceWorker) => worker.postMessage({ type: requestType, idle: true });

/**
 * Asks the worker to take over while the page sends nothing. The browser lets the new worker take over only when the old one is idle: a
 * request at that moment would wake the old one, and the new one would wait for minutes.
 */
async function askInSilence(worker: ServiceWorker): Promise<void> {
  const send = globalThis.fetch;
  let endSilence = () => {};
  const isOver = new Promise<void>((resolve) => {
    endSilence = resolve;
  });
  globalThis.fetch = async (...request) => {
    await isOver;
    return send(...request);
  };
  await fallSilent();
  worker.addEventListener("statechange", endSilence, { once: true });
  setTimeout(endSilence, handOverMs);
  askNow(worker);
  await isOver;
  globalThis.fetch = send;
}

/** A worker that doesn't answer may still take over. */
async function hasOtherWindow(worker: ServiceWorker): Promise<boolean> {
  const answer = await askOverPort(worker, { type: questionType }, answerMs);
  return isRecord(answer) && answer.isOnlyWindow === false;
}

let wanted: ServiceWorker | undefined;

/** Somebody who has just closed the other window presses again while the first wish is on its way: it counts, too. */
const fulfilWish = createRounds(async () => {
  const worker = wanted;
  // a wish that would be refused mustn't hold up the page's requests
  if (worker?.state === "installed" && !(await hasOtherWindow(worker))) await askInSilence(worker);
});

export function requestActivation(worker: ServiceWorker): void {
  wanted = worker;
  if (navigator.serviceWorker?.controller) void fulfilWish();
  else askNow(worker);
}

/** Calls `onState` now and at each new state of the worker, until it has taken over or is given up. */
export function followWorker(worker: ServiceWorker, onState: () => void): () => void {
  const stop = () => worker.removeEventListener("statechange", report);
  function report(): void {
    if (worker.state === "activated" || worker.state === "redundant") stop();
    onState();
  }
  worker.addEventListener("statechange", report);
  report();
  return stop;
}

export interface ActivationWatcherOptions {
  isIdle?: () => boolean;
  events?: Window;
  repeat?: (work: () => void, ms: number) => number;
  cancel?: (timer: number) => void;
  clock?: () => number;
}

export interface ActivationWatcher {
  refresh(): void;
  close(): void;
}

const watchers = new WeakMap<ServiceWorkerRegistration, ActivationWatcher>();

/** Asks each installed worker to take over, again and again while the page is idle. One watcher per registration. */
export function watchShellActivation(
  registration: ServiceWorkerRegistration,
  {
    isIdle = shellActivationIdle,
    events = window,
    repeat = (work, ms) => window.setInterval(work, ms),
    cancel = clearInterval,
    clock = Date.now,
  }: ActivationWatcherOptions = {},
): ActivationWatcher {
  const known = watchers.get(registration);
  if (known) return known;

  const life = createLifetime();
  const askedAt = new WeakMap<ServiceWorker, number>();
  const followed = new WeakSet<ServiceWorker>();
  let timer: number | null = null;

  function ask(worker: ServiceWorker | null): void {
    if (life.ended || worker?.state !== "installed" || !isIdle()) return;
    const now = clock();
    const last = askedAt.get(worker);
    if (last !== undefined && now >= last && now - last < pauseMs) return;
    askedAt.set(worker, now);
    try {
      requestActivation(worker);
    } catch (error) {
      reportFault(error);
      askedAt.delete(worker);
    }
  }

  function keepTime(): void {
    const isPending = [registration.waiting, registration.installing].some(
      (worker) => worker && ["installing", "installed", "activating"].includes(worker.state),
    );
    if (isPending && !life.ended) timer ??= repeat(refresh, pauseMs);
    else if (timer !== null) {
      cancel(timer);
      timer = null;
    }
  }

  function followInstalling(): void {
    const worker = registration.installing;
    if (!worker || followed.has(worker)) return;
    followed.add(worker);
    const report = () => {
      ask(worker);
      keepTime();
    };
    life.own(followWorker(worker, report));
  }

  function refresh(): void {
    ask(registration.waiting);
    followInstalling();
    keepTime();
  }

  const watcher = { refresh, close: life.end };
  watchers.set(registration, watcher);
  life.own(() => watchers.delete(registration));
  life.own(keepTime);
  life.listen(registration, "updatefound", followInstalling);
  life.listen(events, "focus", refresh);
  endWithPage(life, events);
  refresh();
  return watcher;
}

export interface ActivationMessage {
  data: unknown;
  /** The window that sent the message. */
  source: object | null;
  ports?: readonly Pick<MessagePort, "postMessage">[];
  waitUntil(work: Promise<unknown>): void;
}

export interface ActivationHandlerOptions {
  origin: string;
  skipWaiting: () => Promise<void>;
  clients: {
    matchAll(options: { type: "window"; includeUncontrolled: true }): Promise<readonly { id: string; url: string }[]>;
  };
}

function isFrom(url: unknown, origin: string): boolean {
  try {
    return new URL(String(url)).origin === origin;
  } catch {
    return false;
  }
}

/** The worker's side: true when an own page has asked it to take over, or whether it could. */
export function handleShellActivation(
  event: ActivationMessage,
  { origin, skipWaiting, clients }: ActivationHandlerOptions,
): boolean {
  const { data, source, ports } = event;
  if (!isRecord(data)) return false;
  const isQuestion = data.type === questionType;
  if (!isQuestion && (data.type !== requestType || data.idle !== true)) return false;
  if (!isRecord(source) || !source.id || !isFrom(source.url, origin)) return false;
  const answer = async () => {
    const windows = await clients.matchAll({ type: "window", includeUncontrolled: true });
    const own = windows.filter(({ url }) => isFrom(url, origin));
    const isOnlyWindow = own.length === 1 && own[0]?.id === source.id;
    if (isQuestion) ports?.[0]?.postMessage({ isOnlyWindow });
    else if (isOnlyWindow) await skipWaiting();
  };
  event.waitUntil(answer());
  return true;
}
