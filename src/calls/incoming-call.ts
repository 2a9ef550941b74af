import { reportFault, unheard } from "../kit/faults";
import { html } from "../kit/html";
import { messageOf, statusOf } from "../kit/records";
import type { CallConfig, CallRecord } from "../model/call-records";
import { confirmCallAccept } from "./call-accept-recovery";
import type { CallCore } from "./call-core";
import type { CallJob } from "./call-job";
import { confirmCallReject } from "./call-reject-confirmation";
import { mountCallReplyPanel } from "./call-reply-panel";
import { callTitle } from "./call-screen";
import { callControl, labelControl } from "./demo-call-controls";
import { readIncomingCall } from "./incoming-call-check";

/** Handles an incoming call: it rings until the user, the caller or another device of the user decides. */
export function createIncomingCall(core: CallCore) {
  const { api, getOwner, getJob, hold, active, phase, finish, notice, ring, screen, peers } = core;
  const button = (name: string) => screen.dialog.querySelector<HTMLButtonElement>(`[data-${name}]`);

  function hush(job: CallJob): void {
    ring.stop();
    core.silenceNativeIncoming?.(job);
  }

  function setAnswerable(isAnswerable: boolean): void {
    for (const name of ["accept", "reject", "call-reply"]) {
      const control = button(name);
      if (control) control.disabled = !isAnswerable;
    }
  }

  /** Declines the call; answers whether it is gone. */
  async function reject(job: CallJob): Promise<boolean> {
    const { id, owner } = job;
    if (!active(job) || job.rejecting || job.replying || !id) return false;
    if (job.accepting) {
      await finish();
      return true;
    }
    job.rejecting = true;
    job.declined = true;
    hush(job);
    setAnswerable(false);
    phase(job, "Отклоняем звонок…");
    try {
      await confirmCallReject(api, { id, owner });
      if (!active(job)) return false;
      await finish(false);
      return true;
    } catch (error) {
      reportFault(error);
      if (!active(job)) return false;
      // the caller was faster
      if (statusOf(error) === 409) {
        await finish(false);
        return true;
      }
      notice("Отклонение не подтверждено. Проверьте связь и повторите.");
      phase(job, "Входящий звонок · не удалось подтвердить отклонение");
      void core.ends.tell({ id, owner, action: "reject" });
      return false;
    } finally {
      job.rejecting = false;
      if (active(job)) setAnswerable(true);
    }
  }

  async function connect(job: CallJob, { id, offer }: CallRecord, asked: Promise<CallConfig>): Promise<void> {
    const { owner } = job;
    await peers.peer(job, asked);
    phase(job, "Готовим защищённое соединение…");
    const { localDescription } = await peers.preparePeer(job, offer);
    if (!active(job) || !localDescription) throw new Error("Аккаунт изменился. Звонок отменён");
    await confirmCallAccept(api, { id, owner, answer: localDescription, isCurrent: () => active(job) });
    job.answer = true;
    void core.announcePresence?.(job);
    screen.controls(job);
  }

  async function accept(job: CallJob): Promise<void> {
    const { id, owner, mode } = job;
    if (!active(job) || job.accepting || job.rejecting || job.replying || !id) return;
    job.accepting = true;
    job.declined = false;
    core.ends.takeBack(id);
    job.keepReply?.();
    for (const control of [button("accept"), button("call-reply")]) if (control) control.disabled = true;
    const no = button("reject");
    if (no) labelControl(no, "Завершить");
    hush(job);
    phase(job, "Проверяем доступность связи…");

    // both requests run at the same time, to save a round trip on a slow line
    const asked = core.settings(owner);
    asked.catch(unheard);
    let record: CallRecord;
    try {
      record = await readIncomingCall((_path, _body, account) => core.readSignal(account ?? owner), owner, id, mode);
    } catch (error) {
      if (getJob() !== job) return;
      notice(messageOf(error));
      return finish(false);
    }
    if (!active(job)) return;
    try {
      await connect(job, record, asked);
    } catch (error) {
      if (getJob() !== job) return;
      await core.explain(job, error);
      // 409 means that another device may have accepted the call: then it must not be ended for everybody
      if (getJob() === job) await finish(statusOf(error) !== 409);
    }
  }

  function offerReply(job: CallJob, call: CallRecord): void {
    const opener = button("call-reply");
    if (!opener || !core.createReplySender) return;
    const { owner } = job;
    const isCurrent = () => active(job);
    const isSignedIn = () => getOwner() === owner;
    try {
      // who has pressed has sent, even if the caller hangs up at that moment
      const sender = core.createReplySender({ owner, call, isCurrent: isSignedIn });
      const { leave } = mountCallReplyPanel({
        root: screen.dialog,
        opener,
        save: sender.save,
        async keep(text) {
          const said = await sender.keep(text).then(() => "Ответ остался в черновике переписки.", messageOf);
          if (isSignedIn()) notice(said);
        },
        isCurrent,
        onQueued: core.onReplyQueued,
        setBusy(isBusy) {
          job.replying = isBusy;
          setAnswerable(!isBusy);
        },
        async reject() {
          job.replying = false;
          return reject(job);
        },
      });
      job.keepReply = leave;
    } catch (error) {
      reportFault(error);
      // this call can't be answered by message
      opener.remove();
    }
  }

  function incoming(call: CallRecord): void {
    const { id, mode = "audio", name, notification_section } = call;
    const owner = getOwner();
    if (getJob() || !owner) return;
    const job: CallJob = { id, owner, mode, name, notification_section, answer: false };
    hold(job);
    const buttons = html`${callControl("accept", "Ответить", "Ответить на входящий звонок")}${callControl("reject", "Отклонить")}${
      core.createReplySender &&
      html`<button class="secondary" type="button" data-call-reply>Ответить сообщением</button>`
    }`;
    screen.render(callTitle(mode), buttons);
    screen.bindCameraSwitch(job);
    phase(job, "Входящий звонок");
    const [yes, no] = [button("accept"), button("reject")];
    if (yes) yes.onclick = () => accept(job);
    if (no) no.onclick = () => reject(job);
    offerReply(job, call);
    ring.start(job);
  }

  return { incoming, accept, reject };
}

export type IncomingCall = ReturnType<typeof createIncomingCall>;
