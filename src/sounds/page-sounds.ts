import type { App } from "../app/app";
import { menuPart } from "../kit/header-menu";
import { elementOf, html } from "../kit/html";
import { isCallInAnyWindow } from "../kit/media-in-use";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { unreadIn } from "../model/chat-records";
import { changedMessageSoundSections } from "./message-sound-routing";
import { installQuilbaSounds } from "./quilba-sounds-bootstrap";
import { createSectionSoundSettings } from "./section-sound-settings";
import type { SoundSection } from "./sound-sections";

/** Within this time, all windows of a device have learned of a message. */
const sameNewsMs = 60_000;

/** Whether this window is the first on the device to play a sound for this message. */
const isFirstToSound = (news: string): Promise<boolean> =>
  new Promise((resolve) => {
    const hold = (lock: Lock | null) => {
      resolve(lock !== null);
      return lock && new Promise((end) => setTimeout(end, sameNewsMs));
    };
    navigator.locks.request(`quilba-chime-${news}`, { ifAvailable: true }, hold).catch(() => resolve(true));
  });

/** The sounds of the app page: a chime for new messages, and the settings in the menu. */
export function openSection({ getOwner, notice }: App): void {
  const device = installQuilbaSounds();
  const { manager, open } = createSectionSoundSettings({ getOwner });
  window.quilbaSectionSounds = manager;

  function followAccount(): void {
    const owner = getOwner();
    manager.setOwner(owner);
    // created early, because the engine waits for the first press on the page
    if (owner) manager.forSection("chats");
  }

  /** `newest` is the time of the latest unread message. */
  async function playSound(section: SoundSection, newest: number): Promise<void> {
    const owner = getOwner();
    const isBusy = async () => device.ringing || (await isCallInAnyWindow());
    if (!owner || (await isBusy())) return;
    manager.setOwner(owner);
    // a window without any press can't play sounds, so it leaves them to another one
    if (navigator.userActivation?.hasBeenActive) {
      if (!(await isFirstToSound(`${owner}-${newest}`))) return;
      // the first sound of this section may come long after the first press
      await manager.forSection(section).prepare();
    }
    if (!(await isBusy()) && getOwner() === owner) manager.message(owner, section);
  }

  window.openQuilbaSectionSounds = () => {
    try {
      open();
    } catch (error) {
      notice(messageOf(error));
    }
  };
  const entry = elementOf(html`<button type="button" data-icon="melody">Мелодии звонков и сообщений</button>`);
  entry.onclick = async () => {
    if (window.openQuilbaSectionSounds) return window.openQuilbaSectionSounds();
    const { openDeviceSounds } = await onDemand(import("./device-sound-dialog"));
    openDeviceSounds(device);
  };
  menuPart("notifications")?.append(entry);

  followAccount();
  window.addEventListener("quilba-account-context-changed", followAccount);
  window.addEventListener("quilba-inbox-changed", ({ detail: { before, after } }) => {
    const [section] = changedMessageSoundSections(before, after);
    const newest = after.reduce((time, row) => (unreadIn(row) > 0 ? Math.max(time, row.updated) : time), 0);
    if (section) void playSound(section, newest);
  });
  // another window has signed in another account, so this one must fall silent
  new BroadcastChannel("quilba-offline-owner").onmessage = ({ data }: MessageEvent<unknown>) => {
    if (data !== getOwner()) manager.setOwner(null);
  };
}
