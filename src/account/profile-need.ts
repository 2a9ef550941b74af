import type { App } from "../app/app";
import { messageOf } from "../kit/records";

/** For actions that need the reader's own profile: opens its form where there is none. */
export function createProfileNeed({ state, notice, press }: Pick<App, "state" | "notice" | "press">) {
  const askForProfile = () => press({ editProfile: "" }).catch((error: unknown) => notice(messageOf(error)));

  return {
    /** After the start: a new account begins with its profile. Ends when the form is shown. */
    async greetNewAccount(): Promise<void> {
      if (state.me && !state.me.profile) await askForProfile();
    },
    needProfile(): boolean {
      if (state.me?.profile) return true;
      void askForProfile();
      notice("Сначала заполните профиль и город");
      return false;
    },
  };
}
