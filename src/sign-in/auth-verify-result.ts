import { isRecord } from "../kit/records";

/** The answer to a confirmed contact: signed in, or the step that is still missing. */
export interface AuthVerifyResult {
  /** Signed in: the session is there already. */
  ok: boolean;
  newAccount: boolean;
  /** To be shown before going on. */
  warning: string;
  /** The account has a PIN; `pinTicket` goes with it. */
  pinRequired: boolean;
  pinTicket: string;
  /** The telephone number belongs to an account already. */
  accountChoiceRequired: boolean;
  choiceTicket: string;
  existingWithPin: boolean;
  /** Only for a call: it has not come yet. */
  pending: boolean;
}

export const notConfirmed = "Вход не подтверждён сервером.";

/** Anything unknown reads as "nothing confirmed". */
export function readVerifyResult(value: unknown): AuthVerifyResult {
  const reply = isRecord(value) ? value : {};
  const text = (name: string) => {
    const field = reply[name];
    return typeof field === "string" ? field : "";
  };
  return {
    ok: reply.ok === true,
    newAccount: reply.newAccount === true,
    warning: text("warning"),
    pinRequired: reply.pinRequired === true,
    pinTicket: text("pinTicket"),
    accountChoiceRequired: reply.accountChoiceRequired === true,
    choiceTicket: text("choiceTicket"),
    existingWithPin: reply.existingWithPin === true,
    pending: reply.pending === true,
  };
}
