import type { App } from "../app/app";
import { createOwnPhoto } from "./own-photo";
import { openProfileForm, type ProfileFormOptions } from "./profile-form";

export { askForProfile, fillInProfile } from "./profile-wish";

export function createProfileEditor(options: ProfileFormOptions) {
  let opening: Promise<void> | null = null;

  /** A second press while the form is on its way must not wipe what was typed into the first one. */
  return function editProfile(field?: string): Promise<void> {
    opening ??= openProfileForm(options, field).finally(() => {
      opening = null;
    });
    return opening;
  };
}

export const openSection = (app: App) => ({
  actions: {
    editProfile: createProfileEditor({ app }),
    ownPhoto: createOwnPhoto(app),
  },
});
