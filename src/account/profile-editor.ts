import { messageOf } from "../kit/records";
import { readFailed } from "../kit/request-json";
import type { ProfileFormOptions } from "./profile-form";

export type ProfileEditorOptions = Omit<ProfileFormOptions, "site"> & { site?: string };

/** The way to the own profile. Its form comes when it is first opened. */
export function createProfileEditor({ site = location.origin, ...options }: ProfileEditorOptions) {
  const { app } = options;
  let opening: Promise<void> | null = null;

  async function open(): Promise<void> {
    const { openProfileForm } = await import("./profile-form").catch(() => {
      throw new Error(readFailed);
    });
    await openProfileForm({ ...options, site });
  }

  /** A second press while the form is on its way must not wipe what was typed into the first one. */
  async function editProfile(): Promise<void> {
    opening ??= open().finally(() => {
      opening = null;
    });
    return opening;
  }

  function askForProfile(): void {
    editProfile().catch((error: unknown) => app.notice(messageOf(error)));
  }

  return {
    editProfile,
    /** After the start: a new account begins with its profile. */
    greetNewAccount(): void {
      if (app.state.me && !app.state.me.profile) askForProfile();
    },
    /** Asks for the profile where a screen cannot do without. */
    needProfile(): boolean {
      if (app.state.me?.profile) return true;
      askForProfile();
      app.notice("Сначала заполните профиль и город");
      return false;
    },
  };
}
