import type { Fetcher } from "../kit/request-json";
import type { AuthCall } from "./auth-request";
import { readOwner } from "./auth-session";
import { type AuthVerifyResult, notConfirmed } from "./auth-verify-result";
import { createDemoPinEntry } from "./demo-pin-entry";
import { type LoginView, part, say } from "./login-view";
import { requestPhoneAccountChoice } from "./phone-account-choice-ui";
import { offerReserveEmail } from "./reserve-email-link";

export interface AccountEntryOptions {
  call: AuthCall;
  fetcher?: Fetcher;
  view: LoginView;
  /** Removes the code that has been used. */
  dropCode: () => void;
  openRecovery: () => void;
  /** Whether the contact was confirmed for a registration and not for signing in. */
  isRegistration: () => boolean;
  /** The confirmed contact; the reserve address must be a different one. */
  getContact: () => string;
  leave: (address: string) => void;
}

/**
 * The steps between a confirmed contact and the app: the choice of the account, its PIN, and the offer of a reserve
 * address.
 */
export function createAccountEntry(options: AccountEntryOptions) {
  const { call, fetcher, view, dropCode, openRecovery, isRegistration, getContact, leave } = options;
  const pinCode = part<HTMLInputElement>("pinCode");
  const pin = createDemoPinEntry({
    call,
    onComplete: () => finish(isRegistration()),
    onState({ pending, seconds, message }) {
      pinCode.disabled = pending || seconds > 0;
      part<HTMLButtonElement>("pinSubmit").disabled = pinCode.disabled;
      part<HTMLButtonElement>("pinBack").disabled = pending;
      say("pinStatus", message);
    },
  });

  async function finish(offersReserve: boolean, warningAfterReserve = ""): Promise<void> {
    dropCode();
    view.show("none");
    if (offersReserve) {
      const primaryContact = getContact();
      const reserve = await offerReserveEmail({ call, readOwner: () => readOwner(fetcher), primaryContact });
      if ("confirmed" in reserve) view.tell(warningAfterReserve);
    }
    leave("/app");
  }

  /** Lets the user choose when the phone number already has an account, because a number alone must not open it. */
  async function chooseAccount(result: AuthVerifyResult): Promise<AuthVerifyResult | null> {
    dropCode();
    view.clearLines();
    view.show("none");
    const choice = await requestPhoneAccountChoice({ result, call });
    if (choice && !choice.recover) return choice;
    view.show("start");
    if (choice) {
      view.tell("Введите ранее подтверждённую резервную почту ниже.");
      openRecovery();
    }
    return null;
  }

  return {
    pin,
    /** Opens the app, or the step that is still missing. */
    async goOn(result: AuthVerifyResult): Promise<void> {
      const answer = result.accountChoiceRequired ? await chooseAccount(result) : result;
      if (!answer) return;
      if (answer.pinRequired) {
        pin.begin(answer);
        dropCode();
        view.clearLines();
        view.show("pin");
        pinCode.focus();
        return;
      }
      if (!answer.ok) throw new Error(notConfirmed);
      view.tell(answer.warning);
      await finish(isRegistration() || answer.newAccount, answer.warningAfterReserve);
    },
    async submitPin(): Promise<void> {
      const text = pinCode.value;
      pinCode.value = "";
      if (!(await pin.submit(text))) pinCode.focus();
    },
  };
}
