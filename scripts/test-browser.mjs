/** A window would bring a page of its own for what opens below the address, and with it half of all the work. */
const unseen = ["WebUIOmniboxPopup", "WebUIOmniboxAimPopup"];

/** Playwright switches these off, too. They stand here again because only the last list counts. */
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

/** How the tests start Chromium: with a camera and a microphone that are only pretended, and nothing of its own to do. */
export const browserArgs = [
  "--use-fake-device-for-media-stream",
  "--use-fake-ui-for-media-stream",
  "--disable-background-networking",
  `--disable-features=${[...unwanted, ...unseen]}`,
];
