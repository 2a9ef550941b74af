import type { App } from "../app/app";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";

/** For actions that need the reader's own profile: opens its form where there is none. */
export function createProfileNeed(app: Pick<App, "state" | "api" | "notice" | "press">) {
  const { state, notice, press } = app;
  const tellFailure = (error: unknown) => notice(messageOf(error));
  const loadForm = () => onDemand(import("./profile-editor"));
  let isAsking = false;

  /** Where a page beside the app has sent the reader from, because he needs a profile there. */
  function takeWayBack(): string | null {
    const way = new URLSearchParams(location.search).get("after-profile");
    if (way) history.replaceState(history.state, "", location.pathname + location.hash);
    // anything else could lead to another site
    return way?.startsWith("/") ? location.origin + way : null;
  }

  return {
    /** After the start: a new account begins with its profile. Ends when the form is shown. */
    async greetNewAccount(): Promise<void> {
      if (!state.me) return;
      const address = takeWayBack();
      const goBack = async () => address && location.replace(address);
      const fillIn = async () => (await loadForm()).fillInProfile(app, goBack);
      if (state.me.profile) await goBack();
      else await (address ? fillIn() : press({ editProfile: "" })).catch(tellFailure);
    },
    /** `wish` is what the reader was about to do: it happens after the profile was saved. */
    needProfile(wish?: () => Promise<void>): boolean {
      if (state.me?.profile) return true;
      // a second press while the first one is on its way must not do everything twice
      if (isAsking) return false;
      isAsking = true;
      loadForm()
        .then(({ askForProfile }) => askForProfile(app, wish))
        .catch(tellFailure)
        .finally(() => {
          isAsking = false;
        });
      return false;
    },
  };
}
