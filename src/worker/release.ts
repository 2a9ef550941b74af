/**
 * Name, build and version of this release. Raise all of them together: caches, users and support order the releases by
 * them.
 */
export const SHELL = "quilba-shell-20261103-343-ice-retry";
export const version = "3.0";
export const versionCode = 341;
