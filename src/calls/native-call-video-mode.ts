/*
 * Asks the Android shell, one step at a time, to change the camera mode of a running call and
 * waits for its verdict. The request goes out over the bridge, and the answer comes back as a
 * window event that `createPhoneQuestions` matches to the call. `change` resolves only on a
 * confirmation; a refusal, silence or the end of the call makes it throw.
 */
import { isId, uuid } from "../kit/ids";
import { askDevice } from "../kit/native-device";
import type { CallJob, CallVideoPhase } from "./call-job";
import type { PhoneOptions } from "./native-call-presence";
import { createPhoneQuestions } from "./phone-questions";

/** Android lets a call use the camera in the background only when that was announced before. */
export function createNativeCallVideoMode({ device, events, current }: PhoneOptions) {
  const questions = createPhoneQuestions(events, "quilba-call-video-mode");
  const supported = () =>
    typeof device?.setCallVideoMode === "function" && askDevice(device, "callVideoModeVersion") === 1;

  return {
    supported,
    end: questions.end,

    async change(job: CallJob, lease: string, upgrade: string, phase: CallVideoPhase): Promise<void> {
      if (!supported() || !current(job) || !isId(upgrade)) throw new Error("Переключение камеры Android недоступно");
      if (questions.isOpen(job)) throw new Error("Android ещё выполняет переключение камеры");
      const id = uuid();
      // A refusal counts as an answer too, so it is reported at once and not only when the
      // deadline passes.
      const { phase: outcome } = await questions.ask(job, {
        ask: () => device?.setCallVideoMode?.(lease, id, upgrade, phase),
        isAnswer: (detail) =>
          detail.lease === lease &&
          detail.id === id &&
          detail.upgrade === upgrade &&
          detail.modePhase === phase &&
          (detail.phase === "confirmed" || detail.phase === "failed") &&
          current(job),
        late: "Android не ответил на запрос камеры",
      });
      if (outcome !== "confirmed") throw new Error("Android не подтвердил переключение камеры");
    },
  };
}
