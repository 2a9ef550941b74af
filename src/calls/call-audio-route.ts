/*
 * Asks the phone through the app's bridge to change the sound route, and takes the change as done
 * only when an event confirms it. A second request while the first is open is rejected, not
 * queued.
 */
import { uuid } from "../kit/ids";
import type { CallJob, CallRoute } from "./call-job";
import type { PhoneOptions } from "./native-call-presence";
import { createPhoneQuestions } from "./phone-questions";

/** Switches the sound of a call between the loudspeaker and the earpiece. */
export function createCallAudioRoute({ device, events, current }: PhoneOptions) {
  const questions = createPhoneQuestions(events, "quilba-call-route");
  const supported = () => typeof device?.setCallSpeaker === "function";
  const failed = () => new Error("Не удалось переключить динамик");

  return {
    supported,
    end: questions.end,

    async set(job: CallJob, lease: string, isLoud: boolean): Promise<CallRoute> {
      if (!current(job) || !supported()) throw new Error("Управление динамиком требует обновления Android-приложения");
      if (questions.isOpen(job)) throw new Error("Дождитесь переключения звука");
      const id = uuid();
      const wanted = isLoud ? "speaker" : "private";
      const { route } = await questions.ask(job, {
        ask() {
          try {
            device?.setCallSpeaker?.(lease, id, isLoud);
          } catch {
            throw failed();
          }
        },
        // The fresh id ties the event to this request, so an answer to another one can't settle
        // it.
        isAnswer: (detail) => detail.id === id,
        late: "Телефон не подтвердил переключение динамика",
      });
      // The call may have changed during the wait, and the phone may report another route:
      // "private" after a wish for "speaker" is a failure.
      if (!current(job) || route !== wanted) throw failed();
      return wanted;
    },
  };
}
