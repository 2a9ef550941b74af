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
    fields.find((field) => field?.value === "")?.focus();
  }

  /** Goes on once the profile is saved, unless its form is closed before. */
  function keepWish(wish: () => Promise<unknown>): void {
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

  async function fillIn(wish?: () => Promise<unknown>): Promise<void> {
    await press({ editProfile: "" });
    showMissing();
    if (wish) keepWish(wish);
  }

  /** Where a page beside the app has sent the reader from, because he needs a profile there. */
  function takeWayBack(): URL | null {
    const way = new URLSearchParams(location.search).get("after-profile");
    if (!way) return null;
    history.replaceState(history.state, "", location.pathname + location.hash);
    const address = new URL(way, location.origin);
    return address.origin === location.origin ? address : null;
  }

  return {
    /** After the start: a new account begins with its profile. Ends when the form is shown. */
    async greetNewAccount(): Promise<void> {
      if (!state.me) return;
      const address = takeWayBack();
      const goBack = async () => address && location.replace(address);
      if (state.me.profile) await goBack();
      else await (address ? fillIn(goBack) : press({ editProfile: "" })).catch(tellFailure);
    },
    /** `wish` is what the reader was about to do: it happens after the profile was saved. */
    needProfile(wish?: () => Promise<void>): boolean {
      if (state.me?.profile) return true;
      fillIn(wish).catch(tellFailure);
      notice("Сначала заполните профиль и город");
      return false;
    },
  };
}
