/** Put in by the build: every file of the shell with its SHA-256. */
declare const __SHELL_HASHES__: Record<string, string>;

export const shellHashes = __SHELL_HASHES__;

/** The paths of all files that open without a network after the first visit. */
export const offlineAssets: readonly string[] = Object.keys(shellHashes);
