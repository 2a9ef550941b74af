import type { App, CurrentAccount } from "../app/app";
import { announce } from "../kit/announce";
import { orElse } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { isRecord, messageOf } from "../kit/records";

/** Looks for a profile that another window has filled in: only the server can tell that there is none. */
export async function findProfile({ state, api }: Pick<App, "state" | "api">): Promise<boolean> {
  const { me } = state;
  const account = await api("me", undefined, me?.id, { serverFirst: true }).catch(orElse(null));
  if (me && state.me === me && isRecord(account) && account.profile) {
    state.me = account as unknown as CurrentAccount;
    announce(window, "quilba-account-context-changed");
  }
  return Boolean(state.me?.profile);
}

/** For actions that need the reader's own profile: opens its form where there is none. */
export function createProfileNeed(app: Pick<App, "state" | "api" | "notice" | "press">) {
  const { state, notice, press } = app;
  const tellFailure = (error: unknown) => notice(messageOf(error));
  let asking: Promise<void> | undefined;

  async function fillIn(wish?: () => Promise<unknown>): Promise<void> {
    const code = onDemand(import("./profile-wish"));
    const [{ followProfileForm }] = await Promise.all([code, press({ editProfile: "" })]);
    followProfileForm(app, wish);
  }

  /** The form is fetched while the server is asked: hardly anybody who comes here has a profile. */
  async function goOn(wish?: () => Promise<void>): Promise<void> {
    const finding = findProfile(app).then((isThere) => {
      if (!isThere) notice("Сначала заполните профиль и город");
      return isThere;
    });
    await fillIn(async () => wish?.());
    if (!(await finding)) return;
    document.querySelector<HTMLDialogElement>("#modal")?.close();
    announce(window, "quilba-profile-ready");
  }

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
      if (state.me.profile) await goBack();
      else await (address ? fillIn(goBack) : press({ editProfile: "" })).catch(tellFailure);
    },
    /** `wish` is what the reader was about to do: it happens after the profile was saved. */
    needProfile(wish?: () => Promise<void>): boolean {
      if (state.me?.profile) return true;
      // a second press while the first one is on its way must not do everything twice
      if (!asking)
        asking = goOn(wish)
          .catch(tellFailure)
          .finally(() => {
            asking = undefined;
          });
      return false;
    },
  };
}
