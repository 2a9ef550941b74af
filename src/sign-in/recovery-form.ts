/*
 * Reads the recovery fields of the sign-in page and requests a code for the typed reserve address.
 * The key derived from that address is used both to ask whether requests are blocked and as the
 * address that is sent. Nothing here listens to the fields, so the caller has to run `update`
 * after a change.
 */
import type { AuthCall } from "./auth-request";
import { requestReserveRecovery } from "./demo-recovery-entry";
import { authRetryKey } from "./login-choice";
import { part } from "./login-view";

/** The form for users who have lost their phone and mailbox. It requests a code for the reserve address. */
export function createRecoveryForm({ call, isBlocked }: { call: AuthCall; isBlocked: (key: string) => boolean }) {
  const email = part<HTMLInputElement>("recoveryEmail");
  const terms = part<HTMLInputElement>("recoveryTerms");
  const personalData = part<HTMLInputElement>("recoveryPersonalData");
  const key = () => authRetryKey("email", email.value);
  const canAsk = () => key() !== "" && email.validity.valid && !isBlocked(key());

  return {
    key,
    canAsk,
    async ask() {
      // This check is what justifies the literal `true` values in the request below.
      if (!terms.checked || !personalData.checked) throw new Error("Подтвердите оба согласия для восстановления.");
      return requestReserveRecovery({ call, email: key(), terms: true, personalData: true });
    },
    update(): void {
      part<HTMLButtonElement>("recoveryRequest").disabled = !canAsk() || !terms.checked || !personalData.checked;
    },
    open(): void {
      // Must come before the focus, since a field inside closed details can't take it.
      part<HTMLDetailsElement>("recoveryDetails").open = true;
      email.focus();
    },
  };
}
