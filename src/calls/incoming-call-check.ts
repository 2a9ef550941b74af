import type { Api } from "../app/app";
import { withDeadline } from "../kit/deadline";
import { isRecord } from "../kit/records";
import { readFailed } from "../kit/request-json";
import type { CallMode, CallRecord } from "../model/call-records";

/** Reads the list of calls out of a reply. One without a list says nothing about the calls, so it fails. */
export function callsOf(reply: unknown): CallRecord[] {
  if (!isRecord(reply) || !Array.isArray(reply.items)) throw new Error(readFailed);
  return reply.items.filter(isRecord) as unknown as CallRecord[];
}

/** The service has answered that this call can't be accepted any more. */
export class CallGone extends Error {}

/** Checks, before the microphone opens, that the call still rings and is the one on the screen. */
export async function readIncomingCall(
  api: Api,
  owner: string,
  id: string,
  mode: CallMode,
  { timeoutMs = 8000 }: { timeoutMs?: number } = {},
): Promise<CallRecord & Required<Pick<CallRecord, "offer">>> {
  const late = () => new Error("Сервер не подтвердил входящий звонок. Повторите ответ, если вызов ещё продолжается.");
  const reply = await withDeadline(timeoutMs, () => api("calls", undefined, owner), late);
  const call = callsOf(reply).find((item) => item.id === id);
  if (call?.callee !== owner || call.status !== "ringing")
    throw new CallGone("Этот звонок уже завершён или принят на другом устройстве");
  const { offer } = call;
  const isKnownMode = call.mode === "audio" || call.mode === "video";
  if (!isKnownMode || call.mode !== mode || offer?.type !== "offer" || typeof offer.sdp !== "string")
    throw new CallGone("Данные звонка изменились. Дождитесь нового вызова");
  return { ...call, offer };
}
