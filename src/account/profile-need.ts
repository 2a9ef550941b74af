import type { App } from "../app/app";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";

/** For actions that need the reader's own profile: opens its form where there is none. */
export function createProfileNeed({ state, notice, press }: Pick<App, "state" | "notice" | "press">) {
  const tellFailure = (error: unknown) => notice(messageOf(error));

  /** Puts the reader to the first field that he was sent here for. */
  function showMissing(): void {
    const needed = ["[name=nickname]", "[name=name]", ".territory-city"];
    const fields = needed.map((field) => document.querySelector<HTMLInputElement>(`#profileForm ${field}`));
    const missing = fields.find((field) => field?.value === "");
    missing?.focus({ preventScroll: true });
    missing?.scrollIntoView({ block: "center" });
  }

  /** Goes on once the profile is saved, unless its form is closed before. */
  function keepWish(wish: () => Promise<void>): void {
    const dialog = document.querySelector("#profileForm")?.closest("dialog");
    if (!dialog) return;
    const life = createLifetime();
    life.listen(dialog, ["close", "replaced"], () => {
      if (!state.me?.profile) life.end();
    });
    life.listen(window, "quilba-profile-ready", () => {
      life.end();
      wish().catch(tellFailure);
    });
  }

  return {
    /** After the start: a new account begins with its profile. Ends when the form is shown. */
    async greetNewAccount(): Promise<void> {
      if (state.me && !state.me.profile) await press({ editProfile: "" }).catch(tellFailure);
    },
    /** `wish` is what the reader was about to do: it happens after the profile was saved. */
    needProfile(wish?: () => Promise<void>): boolean {
      if (state.me?.profile) return true;
      const goOn = () => {
        showMissing();
        if (wish) keepWish(wish);
      };
      void press({ editProfile: "" }).then(goOn, tellFailure);
      notice("Сначала заполните профиль и город");
      return false;
    },
  };
}
