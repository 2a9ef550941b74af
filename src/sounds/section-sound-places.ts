import { deleteDB } from "idb";
import { type SoundSection, soundSections } from "./sound-sections";

/** Where the device keeps the sounds of an account: apart for each section, and apart from the messages. */

const storagePrefix = "quilba-section-sounds-v1:";
const databasePrefix = "quilba-section-tones-v1:";

export const soundStoragePrefix = (owner: string, section: SoundSection): string =>
  `${storagePrefix}${encodeURIComponent(owner)}:${section}:`;

export const toneDatabaseName = (owner: string, section: SoundSection): string =>
  `${databasePrefix}${encodeURIComponent(owner)}:${section}`;

/** A window that still has it open gives it up in a moment, and then it goes: nobody waits for that. */
const deleteDatabase = (name: string): Promise<void> =>
  new Promise((resolve, reject) => {
    deleteDB(name, { blocked: () => resolve() }).then(resolve, reject);
  });

/** Somebody leaves the device for good: his own files go. */
export async function forgetTones(owner: string): Promise<void> {
  await Promise.all(soundSections.map((section) => deleteDatabase(toneDatabaseName(owner, section))));
}
