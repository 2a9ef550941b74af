import { deleteDB } from "idb";
import { type SoundSection, soundSections } from "./sound-sections";

/** Where the device stores the sounds of an account, separately for each section. */

const storagePrefix = "quilba-section-sounds-v1:";
const databasePrefix = "quilba-section-tones-v1:";

export const soundStoragePrefix = (owner: string, section: SoundSection): string =>
  `${storagePrefix}${encodeURIComponent(owner)}:${section}:`;

export const toneDatabaseName = (owner: string, section: SoundSection): string =>
  `${databasePrefix}${encodeURIComponent(owner)}:${section}`;

/** Doesn't wait until the database is deleted: another window may keep it open for a moment. */
const deleteDatabase = (name: string): Promise<void> =>
  new Promise((resolve, reject) => {
    deleteDB(name, { blocked: () => resolve() }).then(resolve, reject);
  });

/** Deletes the audio files of an account that leaves this device. */
export async function forgetTones(owner: string): Promise<void> {
  await Promise.all(soundSections.map((section) => deleteDatabase(toneDatabaseName(owner, section))));
}
