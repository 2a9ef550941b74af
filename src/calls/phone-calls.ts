/*
 * Connects the call engine of a page with the Android shell. One lease covers the background work
 * of a call, and its confirmed presence is passed on to the service by `enableNativePresence`,
 * which may be called repeatedly because flags on the job hold back surplus requests. Presses on
 * the phone's notification are read separately, and only while the page can act on them.
 */
import { orElse } from "../kit/faults";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { createActiveCallLease } from "./active-call-service";
import type { CallExtras, CallJob } from "./call-job";
import type { CallEngineCore } from "./calls";
import { createNativeCallActions } from "./native-call-action";
import { type CallPage, openPageCalls } from "./page-calls";

const retryMs = 10_000;

/** Adds the abilities of the Android shell to the calls of a page. */
export function joinPhone(device: QuilbaDevice, engine: CallEngineCore): CallExtras {
  const { api, getOwner, getJob, active, finish, notice } = engine;
  const lease = createActiveCallLease({
    device,
    current: active,
    notice,
    onEnded(job) {
      if (active(job)) void finish(false);
    },
  });

  /** Tells the service, once for each call, that the phone itself reports for it. */
  async function enableNativePresence(job: CallJob): Promise<void> {
    const { id, owner } = job;
    if (!active(job)) return;
    // Once the phone has lost its promise, the earlier promotion is void, and a later run
    // announces the call anew.
    if (!lease.presenceConfirmed(job)) job.presencePromoted = false;
    if (!id || !job.pc || job.presencePending || job.presencePromoted || Date.now() < (job.presenceRetryAt ?? 0))
      return;
    job.presencePending = true;
    try {
      if (!(await lease.bindPresence(job)) || !active(job) || !job.presenceProtocol) return;
      const reply = await api("calls", { action: "presence", id, heartbeat: 1 }, owner).catch(orElse(null));
      const isRunning = isRecord(reply) && reply.id === id && ["ringing", "active"].includes(String(reply.status));
      // The call may have ended or the phone given up during the request, so both are checked
      // again. A failed request counts as null and is retried after 10 seconds at the earliest.
      job.presencePromoted = isRunning && active(job) && lease.presenceConfirmed(job);
      if (!job.presencePromoted) job.presenceRetryAt = Date.now() + retryMs;
    } finally {
      job.presencePending = false;
    }
  }

  return {
    lease,
    announcePresence: enableNativePresence,
    nativeActions: createNativeCallActions({
      device,
      getOwner,
      api,
      notice,
      // A press for "c1" is left alone while the page is hidden, has another call, or is already
      // connecting, answering or declining "c1".
      canConsume({ id }) {
        const job = getJob();
        const isRinging = job?.id === id && !job.pc && !job.accepting && !job.rejecting && !job.replying;
        return !document.hidden && (!job || isRinging);
      },
    }),
    silenceNativeIncoming({ id }) {
      if (id) askDevice(device, "silenceIncomingCall", id);
    },
  };
}

/** The calls of a page inside the Android shell. */
export const openSection = (page: CallPage) =>
  openPageCalls(page, (engine) => joinPhone(window.QuilbaDevice ?? {}, engine));
