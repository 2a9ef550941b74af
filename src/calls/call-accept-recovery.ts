/*
 * Sends the accept action for a call and returns the service's record only if it names this call
 * and this owner and has the status "active". The check for the current account and call runs
 * before each attempt and again on the reply, so an answer that comes too late for the user is not
 * taken over.
 */
import type { Api } from "../app/app";
import { withDeadline } from "../kit/deadline";
import { statusOf } from "../kit/records";
import type { CallDescription, CallRecord } from "../model/call-records";

export interface AcceptOptions {
  id: string;
  owner: string;
  answer: RTCSessionDescription | CallDescription;
  isCurrent: () => boolean;
  timeoutMs?: number;
}

/**
 * Tells the service that the call is answered. After a failure that leaves open whether it arrived, the same answer
 * is sent once more.
 */
export async function confirmCallAccept(
  api: Api,
  { id, owner, answer: { type, sdp }, isCurrent, timeoutMs = 8000 }: AcceptOptions,
): Promise<CallRecord> {
  const body = { action: "accept", id, answer: { type, sdp }, held: true };
  const needCurrent = () => {
    if (!isCurrent()) throw new Error("Аккаунт или звонок изменился");
  };
  const late = () => Object.assign(new Error("Сервер не подтвердил ответ на звонок"), { name: "TimeoutError" });

  async function post(triesLeft: number): Promise<unknown> {
    needCurrent();
    try {
      return await withDeadline(timeoutMs, () => api("calls", body, owner), late);
    } catch (error) {
      const status = statusOf(error);
      // A status from 1 to 499 is a definite answer and isn't repeated. After 503 or a status of 0
      // one try is left, so the same body goes out again.
      const isRefusal = status > 0 && status < 500;
      if (isRefusal || triesLeft === 0 || !isCurrent()) throw error;
      return post(triesLeft - 1);
    }
  }

  const reply = (await post(1)) as Partial<CallRecord> | null;
  needCurrent();
  // A null reply fails here too, because undefined never equals the id.
  if (reply?.id !== id || reply.callee !== owner || reply.status !== "active")
    throw new Error("Принятие звонка не подтверждено");
  return reply as CallRecord;
}
