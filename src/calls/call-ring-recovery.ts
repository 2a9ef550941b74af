import type { CallJob } from "./call-job";
import type { CallRecord } from "./call-records";

/** After an outage the call rings on, if it still does. Answers whether that is settled. */
export function resumeCallRinging(
  job: CallJob,
  record: CallRecord | undefined,
  { incoming, outgoing }: { incoming: () => void; outgoing: () => void },
): boolean {
  if (record?.status !== "ringing" || job.answer || job.accepting || (!job.outgoing && job.pc)) return true;
  if (job.rejecting) return false;
  if (job.outgoing) outgoing();
  else incoming();
  return true;
}
