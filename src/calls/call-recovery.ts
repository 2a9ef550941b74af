import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import type { CallConfig, RestartState } from "../model/call-records";
import { waitForCallIce } from "./call-ice";
import type { CallContext, CallJob } from "./call-job";
import { canRenegotiateCall } from "./call-recovery-media-gate";
import { createCallRecovery } from "./demo-call-recovery";

/** Shorter than the limit for the whole step, to leave time for another try. */
const gatherMs = 4000;
/** One side can notice a dead relay this much earlier than the other. */
const noticeMs = 3000;

type Context = Pick<CallContext, "api" | "active">;

function readState(reply: unknown): RestartState {
  if (!isRecord(reply) || !Number.isSafeInteger(reply.revision)) throw new Error("Invalid restart state");
  const restart = isRecord(reply.restart) ? (reply.restart as unknown as RestartState["restart"]) : null;
  return {
    supported: reply.supported === true,
    requested: reply.requested === true,
    revision: Number(reply.revision),
    restart,
  };
}

/** Waits until this side has noticed the loss too. Before that, a renegotiation would reuse the dead relay. */
async function noticeLoss(pc: RTCPeerConnection): Promise<void> {
  const life = createLifetime();
  await new Promise<void>((resolve) => {
    const check = () => {
      if (pc.connectionState !== "connected") resolve();
    };
    const timer = setTimeout(resolve, noticeMs);
    life.own(() => clearTimeout(timer));
    life.listen(pc, "connectionstatechange", check);
    check();
  });
  life.end();
}

/** Connects the repair of this call with the service and with the next relay. */
function openRecovery({ api, active }: Context, job: CallJob, pc: RTCPeerConnection) {
  const { id, owner } = job;
  const isCurrent = () => active(job);

  async function post(action: string, more: object = {}): Promise<unknown> {
    if (!isCurrent()) throw Object.assign(new Error("Звонок отменён"), { name: "AbortError" });
    return api("calls/restart", { id, action, ...more }, owner);
  }

  return createCallRecovery({
    protocol: 2,
    role: job.outgoing ? "caller" : "callee",
    pc,
    isCurrent,
    canRenegotiate: () => canRenegotiateCall(job),
    transport: {
      advertise: async () => post("advertise"),
      read: async () => readState(await post("read")),
      request: async () => post("request"),
      offer: async (revision, description) => post("offer", { revision, description }),
      answer: async (revision, description) => post("answer", { revision, description }),
      settled: async (revision) =>
        (await post("settled", { revision, stable: true })) as { ok: boolean; revision: number },
    },
    async refreshIceServers({ revision }) {
      const [config] = await Promise.all([
        api("calls/config", undefined, owner) as Promise<CallConfig>,
        noticeLoss(pc),
      ]);
      if (!config.enabled || config.iceRestartProtocol !== 2)
        throw Object.assign(new Error("Восстановление больше недоступно"), { status: 409 });
      return job.turnRoutes?.restartConfiguration(config, pc, revision).iceServers ?? config.iceServers;
    },
    gather: async (connection, { signal }) =>
      waitForCallIce(connection, { timeoutMs: gatherMs, awaitNewCandidates: true, isCurrent, signal }),
  });
}

/** Makes the repair for calls that support it: answered ones, on a service that passes the offers on. */
export function createRecoveryFor(context: Context) {
  return (job: CallJob): CallJob["recovery"] | null => {
    const { id, pc, answer, iceRestartProtocol } = job;
    if (iceRestartProtocol !== 2 || !id || !pc || !answer || !context.active(job)) return null;
    job.recovery ??= openRecovery(context, job, pc);
    return job.recovery;
  };
}
