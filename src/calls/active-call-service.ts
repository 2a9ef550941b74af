/*
 * Keeps at most one phone service for the current call, and lets presence, loudspeaker and video
 * start only once the phone has confirmed it. `begin` makes a lease, `askPhone` asks and starts a
 * timer, and `hearAnswer` takes the outcome, whether it comes from the phone's event, the timer or
 * a throw. The shared `lease` and its id show which answers still count, so `begin` must come
 * before the methods that need a confirmed lease. A failed lease is asked for again when the app
 * comes back into view.
 */
import { uuid } from "../kit/ids";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { createCallAudioRoute } from "./call-audio-route";
import type { CallJob, CallLease } from "./call-job";
import { createNativeCallPresence, type PhoneOptions } from "./native-call-presence";
import { createNativeCallVideoMode } from "./native-call-video-mode";

export interface ActiveCallLeaseOptions extends Pick<PhoneOptions, "current"> {
  device?: QuilbaDevice;
  events?: Pick<Window, keyof EventTarget>;
  notice: (text: string) => void;
  /** Called when the phone has learned that the call is over. */
  onEnded: (job: CallJob) => void;
}

export interface ActiveCallLease extends CallLease {
  /** Lets the phone report to the service in place of the page; answers whether it does. */
  bindPresence(job: CallJob): Promise<boolean>;
  presenceConfirmed(job: CallJob): boolean;
}

/** The foreground service that Android runs for the current call. */
interface Lease {
  readonly job: CallJob;
  readonly id: string;
  /**
   * Tells how things stand now, while `granted` keeps its first answer: after a failure and a
   * later success the state is confirmed and `granted` is still false.
   */
  state: "asked" | "confirmed" | "failed";
  hasWarned: boolean;
  timer?: ReturnType<typeof setTimeout>;
  /** The phone's first answer to `begin`. */
  readonly granted: Promise<boolean>;
  readonly settle: (isGranted: boolean) => void;
}

const answerMs = 5000;

/**
 * Android stops an app that records sound in the background, unless a foreground service holds the call. At most one
 * such service runs at a time.
 */
export function createActiveCallLease({
  device = window.QuilbaDevice,
  events = window,
  current,
  notice,
  onEnded,
}: ActiveCallLeaseOptions): ActiveCallLease {
  const phone: PhoneOptions = { device, events, current };
  const lost = "Android потерял подтверждение фонового звонка. Вернитесь в QUILBA и проверьте связь.";
  const presence = createNativeCallPresence({ ...phone, onEnded, onLost: () => notice(lost) });
  const videoMode = createNativeCallVideoMode(phone);
  const route = createCallAudioRoute(phone);
  let lease: Lease | null = null;

  const isOffered = () => typeof device?.beginActiveCall === "function" && typeof device.endActiveCall === "function";

  // A confirmation may still come after a failure: with no answer for 5000 ms the state is failed,
  // and a yes at 6000 ms makes it confirmed.
  function hearAnswer(own: Lease, isConfirmed: boolean): void {
    // a late refusal never stops a service that already runs
    if (lease !== own || !current(own.job) || own.state === "confirmed") return;
    clearTimeout(own.timer);
    own.state = isConfirmed ? "confirmed" : "failed";
    own.settle(isConfirmed);
    if (isConfirmed || own.hasWarned) return;
    own.hasWarned = true;
    notice("Android не подтвердил работу звонка в фоне. Держите QUILBA открытым.");
  }

  function askPhone(own: Lease): void {
    clearTimeout(own.timer);
    own.state = "asked";
    // State and timer are set before the phone is called, so that an answer given during the call
    // itself finds them ready.
    own.timer = setTimeout(hearAnswer, answerMs, own, false);
    try {
      device?.beginActiveCall?.(own.id, own.job.mode === "video");
    } catch {
      hearAnswer(own, false);
    }
  }

  function askAgain(): void {
    if (lease?.state === "failed" && !document.hidden && current(lease.job)) askPhone(lease);
  }

  function confirmedLease(job: CallJob): string | null {
    return lease?.job === job && lease.state === "confirmed" ? lease.id : null;
  }

  function needLease(job: CallJob): string {
    const id = confirmedLease(job);
    if (!id) throw new Error("Android ещё не подтвердил работу звонка");
    return id;
  }

  function end(job: CallJob): void {
    // Told before the lease is checked, so they end even for a job that holds none.
    for (const part of [presence, route, videoMode]) part.end(job);
    if (lease?.job !== job) return;
    const own = lease;
    // Cleared first, so that an answer still on its way no longer matches. `settle(false)` then
    // frees a `begin` that is waiting, and does nothing if the promise already has its answer.
    lease = null;
    clearTimeout(own.timer);
    own.settle(false);
    askDevice(device, "endActiveCall", own.id);
  }

  events.addEventListener("quilba-active-call-service", ({ detail }) => {
    if (!lease || !isRecord(detail) || detail.id !== lease.id) return;
    if (detail.phase === "confirmed" || detail.phase === "failed") hearAnswer(lease, detail.phase === "confirmed");
  });
  events.addEventListener("pageshow", askAgain);
  document.addEventListener("visibilitychange", askAgain);

  return {
    async begin(job) {
      if (!current(job)) return false;
      // A device without this service has nothing to confirm, so the call may go on; no lease is
      // made, and `bindPresence` answers false.
      if (!isOffered()) return true;
      if (lease?.job === job) return lease.granted;
      if (lease) end(lease.job);
      let settle: Lease["settle"] = () => undefined;
      const granted = new Promise<boolean>((resolve) => {
        settle = resolve;
      });
      // Set before `askPhone`, because `hearAnswer` drops answers for a lease that isn't the
      // current one.
      lease = { job, id: uuid(), state: "asked", hasWarned: false, granted, settle };
      askPhone(lease);
      return granted;
    },
    end,

    async bindPresence(job) {
      const id = confirmedLease(job);
      return id !== null && presence.bind(job, id);
    },
    presenceConfirmed: presence.confirmed,

    speakerSupported: () => isOffered() && route.supported(),
    // Being async turns the throw of `needLease` into a rejected promise.
    speaker: async (job, isLoud) => route.set(job, needLease(job), isLoud),
    videoSupported: videoMode.supported,
    video: async (job, upgrade, phase) => videoMode.change(job, needLease(job), upgrade, phase),
  };
}
