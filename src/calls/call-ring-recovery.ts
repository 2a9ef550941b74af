import type { CallRecord } from "../model/call-records";
import type { CallJob } from "./call-job";

/** Resumes the ringing after an outage, if the call still rings. Answers whether that is settled. */
export function resumeCallRinging(
  job: CallJob,
  record: CallRecord | undefined,
  { incoming, outgoing }: { incoming: () => void; outgoing: () => void },
): boolean {
  if (record?.status !== "ringing" || job.answer || job.accepting || (!job.outgoing && job.pc)) return true;
  if (job.rejecting) return false;
  if (job.declined) return true;
  if (job.outgoing) outgoing();
  else incoming();
  return true;
}
