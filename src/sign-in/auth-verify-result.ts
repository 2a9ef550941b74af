import { isRecord } from "../kit/records";

/** The server's reply to a confirmed contact: the user is signed in, or a further step is needed. */
export interface AuthVerifyResult {
  /** The user is signed in, and the session exists already. */
  ok: boolean;
  newAccount: boolean;
  /** A text to show before going on. */
  warning: string;
  /** What is left of it once a reserve address is confirmed. */
  warningAfterReserve: string;
  /** The account has a PIN; the request for it needs `pinTicket`. */
  pinRequired: boolean;
  pinTicket: string;
  /** The phone number already belongs to an account, so the user has to choose. */
  accountChoiceRequired: boolean;
  choiceTicket: string;
  existingWithPin: boolean;
  /** Only for confirmation by a call: the call hasn't arrived yet. */
  pending: boolean;
}

export const notConfirmed = "Вход не подтверждён сервером.";

/** Anything unknown counts as not confirmed. */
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
    warningAfterReserve: text("warningAfterReserve" in reply ? "warningAfterReserve" : "warning"),
    pinRequired: reply.pinRequired === true,
    pinTicket: text("pinTicket"),
    accountChoiceRequired: reply.accountChoiceRequired === true,
    choiceTicket: text("choiceTicket"),
    existingWithPin: reply.existingWithPin === true,
    pending: reply.pending === true,
  };
}
