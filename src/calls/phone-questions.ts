import { withDeadline } from "../kit/deadline";
import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import type { CallJob } from "./call-job";

interface Question {
  /** Sends the question over the bridge. */
  ask: () => unknown;
  isAnswer: (detail: Record<string, unknown>) => boolean;
  late: string;
}

/**
 * Asks the phone questions that it answers with an event. Each call has at most one open question, and none after
 * its end.
 */
export function createPhoneQuestions(events: EventTarget, answer: "quilba-call-route" | "quilba-call-video-mode") {
  const open = new Map<CallJob, (reason: Error) => void>();
  return {
    isOpen: (job: CallJob) => open.has(job),

    async ask(job: CallJob, { ask, isAnswer, late }: Question): Promise<Record<string, unknown>> {
      const life = createLifetime();
      const answered = new Promise<Record<string, unknown>>((resolve, reject) => {
        open.set(job, reject);
        life.listen(events, answer, ({ detail }) => {
          if (isRecord(detail) && isAnswer(detail)) resolve(detail);
        });
      });
      async function wait() {
        ask();
        return answered;
      }
      try {
        return await withDeadline(5000, wait, () => new Error(late));
      } finally {
        open.delete(job);
        life.end();
      }
    },

    end(job: CallJob, reason = "Звонок завершён"): void {
      open.get(job)?.(new Error(reason));
    },
  };
}
