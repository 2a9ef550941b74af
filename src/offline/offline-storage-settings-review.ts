import { openStorageSettings as open, type StorageSettingsOptions } from "./offline-storage-settings";

export { mediaLimits, offlineMediaMode, saveOfflineMediaMode } from "./offline-media-mode";
export { preparationText } from "./preparation-text";

/** The storage settings of the review build, which clears no copies. */
export const openStorageSettings = (options?: StorageSettingsOptions) => open({ ...options, hasCleanup: false });
