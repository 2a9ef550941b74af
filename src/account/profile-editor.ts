import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { createTickets } from "../kit/ticket";
import { untilDialogsClose } from "../kit/until-dialogs-close";
import { createOwnPhoto } from "./own-photo";
import { openProfileForm, type ProfileFormOptions } from "./profile-form";

export { askForProfile, fillInProfile } from "./profile-wish";

const findTitle = () => document.querySelector("dialog[open] h2");

export function createProfileEditor(options: ProfileFormOptions) {
  const { app } = options;
  const presses = createTickets(() => app.state.me);
  let opening: Promise<boolean> | null = null;
  /** Where the reader has asked for the form: there it may take the place of what he sees. */
  let place: Element | null = null;
  const isTaken = () => ![null, place].includes(findTitle());

  return async function editProfile(field?: string): Promise<void> {
    const press = presses.take();
    place = findTitle();
    // a second press while the form is on its way must not wipe what was typed into the first one
    opening ??= openProfileForm({ ...options, isTaken }, field).finally(() => {
      opening = null;
    });
    if ((await opening) || app.state.me?.profile) return;
    // a newcomer's form comes by itself, and on a slow line he has begun something else. Nothing waits for the end of that
    void untilDialogsClose()
      .then(() => (press.isCurrent() ? editProfile() : undefined))
      .catch(unheard);
  };
}

export const openSection = (app: App) => ({
  actions: {
    editProfile: createProfileEditor({ app }),
    ownPhoto: createOwnPhoto(app),
  },
});
