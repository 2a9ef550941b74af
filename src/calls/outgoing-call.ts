import { orElse } from "../kit/faults";
import { isRecord, statusOf } from "../kit/records";
import type { CallMode } from "../model/call-records";
import type { CallCore } from "./call-core";
import type { CallJob } from "./call-job";
import { callsOf } from "./incoming-call-check";

export interface CallTarget {
  peer: string;
  name: string;
  mode: CallMode;
  /** The open conversation with this person, if there is one. */
  notificationChat?: string;
}

const isBusy = (error: unknown) =>
  statusOf(error) === 409 && isRecord(error) && error.message === "Вы или собеседник уже участвуете в звонке";

/** Calls somebody. The service hears of the call only when microphone and connection are ready on this side. */
export function createOutgoingCall(core: CallCore) {
  const { api, getOwner, getJob, hold, active, phase, finish, notice, ring, screen, peers } = core;

  /**
   * Registers the call and returns its id. If only the reply was lost, the call already rings, so the request is
   * repeated and not given up.
   */
  async function register(owner: string, body: { offer: { sdp: string } }): Promise<string> {
    try {
      const reply = await api("calls", body, owner);
      return isRecord(reply) && typeof reply.id === "string" ? reply.id : "";
    } catch (error) {
      const status = statusOf(error);
      if (status > 0 && status < 500) throw error;
      const calls = await core.readSignal(owner, "").then(callsOf).catch(orElse([]));
      const own = calls.find(({ caller, offer }) => caller === owner && offer?.sdp === body.offer.sdp);
      if (!own) throw error;
      return own.id;
    }
  }

  async function ringOut(job: CallJob, peer: string): Promise<void> {
    await peers.peer(job);
    phase(job, "Готовим защищённое соединение…");
    const { localDescription } = await peers.preparePeer(job);
    // an earlier call that isn't quite over would keep the line busy
    await core.ends.tellNow();
    const alone = await core.ends.isAlone(job.owner);
    // after the last wait: what the user has ended by now must not ring
    if (!active(job) || !localDescription) throw new Error("Аккаунт изменился. Звонок отменён");
    screen.bindCameraSwitch(job);
    const { type, sdp } = localDescription;
    const chat = job.notificationChat && { notification_chat: job.notificationChat };
    const body = { action: "start", peer, mode: job.mode, offer: { type, sdp }, held: true, alone, ...chat };
    const id = await register(job.owner, body);
    if (!id) throw new Error("Сервер не подтвердил вызов. Повторите звонок.");
    if (!active(job)) {
      // the user has cancelled meanwhile, so the other side must stop ringing
      void core.ends.tell({ id, owner: job.owner, action: "end" });
      if (getJob() === job) await finish(false);
      return;
    }
    job.id = id;
    job.outgoing = true;
    screen.controls(job);
    void core.announcePresence?.(job);
    ring.startRingback();
    phase(job, "Вызов зарегистрирован · ожидаем ответа…");
  }

  return async ({ peer, name, mode, notificationChat }: CallTarget): Promise<void> => {
    const owner = getOwner();
    if (!owner) return;
    ring.unlock();
    if (getJob()) return notice("Сначала завершите текущий звонок");
    const job: CallJob = { owner, name, mode, notificationChat, answer: false };
    hold(job);
    screen.showPreparation(job);
    try {
      await ringOut(job, peer);
    } catch (error) {
      if (getJob() !== job) return;
      await core.explain(job, error);
      if (getJob() === job) await finish();
      if (isBusy(error) && !getJob() && getOwner() === owner) ring.busy();
    }
  };
}
