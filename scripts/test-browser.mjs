/**
 * Chromium would open additional pages for the list below the address bar, which costs as much again as the test's
 * own page.
 */
const unseen = ["WebUIOmniboxPopup", "WebUIOmniboxAimPopup"];

/** Features that Playwright switches off, too. They are repeated here because only the last list counts. */
const unwanted = [
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsUpgrades",
  "HttpsFirstBalancedModeAutoEnable",
  "LensOverlay",
  "MediaRouter",
  "PaintHolding",
  "SuppressFullscreenFromUnfocusedView",
  "ThirdPartyStoragePartitioning",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "TcpPortRandomizationWin",
  "OptimizationHints",
  "NetworkTimeServiceQuerying",
  "AimEnabled",
  "PreconnectToSearch",
];

export const withoutUnseen = `--disable-features=${unseen}`;

/**
 * The options with which the tests start Chromium: with a simulated camera and microphone, and without background
 * work.
 */
export const browserArgs = [
  "--use-fake-device-for-media-stream",
  "--use-fake-ui-for-media-stream",
  "--disable-background-networking",
  `--disable-features=${[...unwanted, ...unseen]}`,
];
