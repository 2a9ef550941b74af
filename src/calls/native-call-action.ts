import type { Api } from "../app/app";
import { unheard } from "../kit/faults";
import { isId } from "../kit/ids";
import { askDevice, askDeviceRecord } from "../kit/native-device";
import { isRecord } from "../kit/records";
import type { CallMode, CallRecord } from "../model/call-records";
import { CallGone, readIncomingCall } from "./incoming-call-check";

/** A press on a button of the phone's own notification of a call. */
export interface NativeCallAction {
  /** The call. */
  id: string;
  /** The id of this press. */
  nonce: string;
  action: "answer" | "reject";
  mode: CallMode;
  /** When the press stops being valid, in ms. */
  expires: number;
}

export interface NativeCallActionsOptions {
  device: QuilbaDevice;
  getOwner: () => string | null;
  api: Api;
  notice: (text: string) => void;
  /** Whether the page is ready to act on the press. */
  canConsume: (action: NativeCallAction) => boolean;
  now?: () => number;
}

const longestMs = 120_000;

function readAction(value: Record<string, unknown> | null, now: number): NativeCallAction | null {
  if (!value) return null;
  const { id, nonce, action, mode, expires } = value;
  if (!isId(id) || !isId(nonce) || typeof expires !== "number" || !Number.isSafeInteger(expires)) return null;
  if ((action !== "answer" && action !== "reject") || (mode !== "audio" && mode !== "video")) return null;
  return expires > now && expires <= now + longestMs ? { id, nonce, action, mode, expires } : null;
}

/** Reads presses on the phone's own notification of a call. Each press counts once, and only while the call rings. */
export function createNativeCallActions({
  device,
  getOwner,
  api,
  notice,
  canConsume,
  now = Date.now,
}: NativeCallActionsOptions) {
  type Taken = { action: NativeCallAction["action"]; call: CallRecord };
  let reading: Promise<Taken | null> | null = null;

  const readPending = () => readAction(askDeviceRecord(device, "pendingIncomingCallAction"), now());
  const acknowledge = ({ nonce }: NativeCallAction) => askDevice(device, "ackIncomingCallAction", nonce) === true;

  /**
   * The call as the service reports it, or null when it is over. The press is then removed, so that it can't affect
   * the next call.
   */
  async function readCall(pressed: NativeCallAction, owner: string): Promise<CallRecord | null> {
    try {
      return await readIncomingCall(api, owner, pressed.id, pressed.mode);
    } catch (error) {
      if (!(error instanceof CallGone)) throw error;
      if (getOwner() === owner && acknowledge(pressed) && pressed.action === "answer") notice(error.message);
      return null;
    }
  }

  async function reject({ id }: CallRecord, owner: string): Promise<void> {
    const reply = await api("calls", { action: "reject", id }, owner);
    if (!isRecord(reply) || reply.status !== "rejected") throw new Error("Отклонение звонка не подтверждено сервером");
  }

  async function takePress(isCurrent: () => boolean): Promise<Taken | null> {
    const owner = getOwner();
    const pressed = readPending();
    if (!owner || !pressed || !device.ackIncomingCallAction || !canConsume(pressed)) return null;
    const call = await readCall(pressed, owner);
    const isSame = () => getOwner() === owner;
    if (!call || !isCurrent() || !isSame() || !canConsume(pressed)) return null;
    // there is a newer press, or this one has expired meanwhile
    if (readPending()?.nonce !== pressed.nonce) return null;
    const { action } = pressed;
    if (action === "reject") {
      await reject(call, owner);
      acknowledge(pressed);
    } else if (!acknowledge(pressed)) return null;
    return isSame() ? { action, call } : null;
  }

  return {
    /** If several read at the same time, only the first gets the press. */
    async read({ isCurrent }: { isCurrent: () => boolean }): Promise<Taken | null> {
      if (!isCurrent()) return null;
      if (reading) {
        await reading.catch(unheard);
        return null;
      }
      reading = takePress(isCurrent);
      try {
        return await reading;
      } finally {
        reading = null;
      }
    },
  };
}
