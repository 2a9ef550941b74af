import { isRecord } from "../kit/records";
import { consentRecord } from "../model/consent-record";
import type { AuthCall } from "./auth-request";
import { normalizeReserveEmail } from "./reserve-email-link";

export interface RecoveryRequest {
  call: AuthCall;
  email: string;
  terms: boolean;
  personalData: boolean;
}

/**
 * Requests a code for a confirmed reserve address. The server answers every address alike, so that nobody can find
 * out which ones exist; only a confirmed one receives the code.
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
  // the other fields are checked by the code window
  return { ...reply, contact, challenge };
}
