/** The release that this build is. Raise all three together: they order the releases for caches, users and support. */
export const SHELL = "quilba-shell-20261103-343-ice-retry";
export const version = "3.0";
export const versionCode = 341;
