/*
 * Builds the section sound manager on one window's storage, document and events, so that all of
 * them belong to the same page.
 */
import { createQuilbaSounds } from "./notification-sounds";
import { createNotificationToneStore } from "./notification-tone-store";
import { createSectionSounds, type SectionSoundManager } from "./section-sounds";

/** The sounds that the signed-in account has chosen. Changes from other windows take effect at once. */
export function createAccountSounds(events: Window = window): SectionSoundManager {
  const manager = createSectionSounds({
    storage: {
      // Storage is looked up at each call, so a browser that denies access fails there and not
      // while the manager is being created.
      getItem: (key) => events.localStorage.getItem(key),
      setItem: (key, value) => events.localStorage.setItem(key, value),
    },
    createEngine: (options) => createQuilbaSounds({ ...options, events, document: events.document }),
    createToneStore: createNotificationToneStore,
  });
  // Browsers send this event only to the other windows of the site; the key is null when the whole
  // storage was cleared.
  events.addEventListener("storage", ({ key }) => manager.followStorage(key));
  events.addEventListener("pagehide", manager.destroy);
  return manager;
}
