import { isRecord } from "../kit/records";
import type { AuthCall } from "./auth-request";
import { consentRecord } from "./consent-record";
import { normalizeReserveEmail } from "./reserve-email-link";

export interface RecoveryRequest {
  call: AuthCall;
  email: string;
  terms: boolean;
  personalData: boolean;
}

/**
 * Asks for a code to a confirmed reserve address. Every address gets a challenge, so that nobody learns which ones exist:
 * the code itself reaches only a confirmed one.
 */
export async function requestReserveRecovery({ call, email, terms, personalData }: RecoveryRequest) {
  const contact = normalizeReserveEmail(email);
  if (!terms || !personalData) throw new Error("Подтвердите отдельно условия сервиса и согласие на обработку данных.");
  const reply = await call("request", {
    channel: "email",
    contact,
    purpose: "recover",
    consents: consentRecord(terms, personalData),
  });
  const challenge = isRecord(reply) ? reply.challenge : null;
  if (!isRecord(reply) || typeof challenge !== "string" || !challenge || challenge.length > 128)
    throw new Error("Сервер не подтвердил запрос восстановления.");
  // the rest is for the code window, which checks it
  return { ...reply, contact, challenge };
}
