import type { App, CurrentAccount } from "../app/app";
import { announce } from "../kit/announce";
import { orElse } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { isRecord, messageOf } from "../kit/records";

/** What happens when somebody wants to do something that needs his profile, and has none. */

type Wish = () => Promise<unknown>;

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

/** Opens the form at the first field that is missing. The wish comes true once it is saved, unless it is closed before. */
export async function fillInProfile({ state, notice, press }: Pick<App, "state" | "notice" | "press">, wish?: Wish) {
  await press({ editProfile: "" });
  const form = document.querySelector("#profileForm");
  const needed = ["[name=nickname]", "[name=name]", ".territory-city"];
  const fields = needed.map((field) => form?.querySelector<HTMLInputElement>(field));
  fields.find((field) => field?.value === "")?.focus();
  const dialog = form?.closest("dialog");
  if (!dialog || !wish) return;
  const life = createLifetime();
  life.listen(dialog, ["close", "replaced"], () => {
    if (!state.me?.profile) life.end();
  });
  life.listen(window, "quilba-profile-ready", () => {
    life.end();
    wish().catch((error: unknown) => notice(messageOf(error)));
  });
}

/** The same for whoever may have a profile by now. The form comes meanwhile: hardly anybody has one. */
export async function askForProfile(app: Pick<App, "state" | "api" | "notice" | "press">, wish?: Wish): Promise<void> {
  const finding = findProfile(app).then((isThere) => {
    if (!isThere) app.notice("Сначала заполните профиль и город");
    return isThere;
  });
  await fillInProfile(app, wish);
  if (!(await finding)) return;
  // on a slow line he may have begun something else instead
  document.querySelector("#profileForm")?.closest("dialog")?.close();
  announce(window, "quilba-profile-ready");
}
