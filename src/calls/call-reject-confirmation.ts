import type { Api } from "../app/app";
import { withDeadline } from "../kit/deadline";
import type { CallRecord } from "../model/call-records";

/** Declines a call. It counts as declined only when the service has confirmed it. */
export async function confirmCallReject(
  api: Api,
  { id, owner, timeoutMs = 8000 }: { id: string; owner: string; timeoutMs?: number },
): Promise<void> {
  const late = () =>
    Object.assign(new Error("Отклонение не подтверждено. Проверьте связь и повторите."), { name: "TimeoutError" });
  const reply = await withDeadline(timeoutMs, () => api("calls", { action: "reject", id }, owner), late);
  const call = reply as Partial<CallRecord> | null;
  if (call?.id !== id || call.callee !== owner || call.status !== "rejected")
    throw new Error("Отклонение не подтверждено сервером");
}
