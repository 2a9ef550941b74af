/** Put in by the build: every file of the shell with its SHA-256. */
declare const __SHELL_HASHES__: Record<string, string>;

export const shellHashes = __SHELL_HASHES__;

/** The paths of all that opens without a network from the first visit on. */
export const offlineAssets: readonly string[] = Object.keys(shellHashes);
