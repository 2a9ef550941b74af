import { isMediaInUse } from "../kit/media-in-use";
import { askDevice, askDeviceRecord } from "../kit/native-device";
import { isPackagePath, isSha256, type MobileRelease, maxVersionCode } from "./android-release-read";

/**
 * What the pages know of the installed Android app, and the one way to update it. Shells differ: the first had no
 * installer and leaves the update to the phone's browser, later ones take the path of the package, the newest fetch and
 * check it first and install it at a second word.
 */

/** What the shell reports; any field may be missing. */
export interface AppUpdateStatus {
  installedCode?: unknown;
  installedVersion?: unknown;
  /** The build whose installation has just ended. */
  completedCode?: unknown;
  /** True: the package with this `path` and `sha256` is fetched and checked. */
  ready?: unknown;
  path?: unknown;
  sha256?: unknown;
  /** "demo-manual-only": this shell is never updated by a page. */
  reason?: unknown;
}

export interface InstalledAndroidBuild {
  code?: number;
  /** "" when the shell doesn't tell. */
  version: string;
  completedCode?: unknown;
}

/** The window, or what a page puts in its place. */
export interface Surroundings {
  navigator: { userAgent: string };
  location?: { origin: string };
}

const pickDevice = (): QuilbaDevice | undefined => window.QuilbaDevice;

export const isBuildCode = (code: unknown): code is number => Number.isSafeInteger(code) && Number(code) > 0;

/** The demo is an app of its own, and updated by hand. */
export const isNativeDemo = ({ navigator }: Surroundings = window): boolean =>
  /(^|\s)QUILBADemo\/\d+(\.\d+)*(\s|$)/.test(navigator.userAgent);

export const isDemoUpdateContext = (events: Surroundings = window): boolean =>
  isNativeDemo(events) || (__OPERATOR__.reviewOrigin !== "" && events.location?.origin === __OPERATOR__.reviewOrigin);

/**
 * Whether a call or a recording is running: an update would end it with the app. A call behind another screen counts, too.
 */
export const updateMediaBusy = (page = document): boolean =>
  page.querySelector("[data-recording]") !== null || isMediaInUse(page);

/** Refuses a step that would end a call or a recording. */
export function refuseDuringMedia(): void {
  if (updateMediaBusy()) throw new Error("Завершите звонок или запись перед обновлением приложения");
}

/** An iPad calls itself a Mac, but no Mac is touched with two fingers. */
export const isIosDevice = ({ userAgent, platform, maxTouchPoints } = navigator): boolean =>
  /iPhone|iPad|iPod/.test(userAgent) || (platform === "MacIntel" && maxTouchPoints > 1);

const readStatus = (device: QuilbaDevice | undefined): AppUpdateStatus =>
  askDeviceRecord(device, "appUpdateStatus") ?? {};

export const nativeUpdateInstallerAvailable = (device = pickDevice()): boolean =>
  readStatus(device).reason !== "demo-manual-only" &&
  (device?.installAppUpdate !== undefined || device?.openAppUpdate !== undefined);

export const stagedAndroidUpdate = (device = pickDevice()): boolean =>
  device?.prepareAppUpdate !== undefined && device.installPreparedAppUpdate !== undefined;

/** Whether the package that is offered lies on the phone, fetched and checked. */
export function readyAndroidUpdate(release: Pick<MobileRelease, "url" | "sha256">, device = pickDevice()): boolean {
  const { ready, path, sha256 } = readStatus(device);
  return ready === true && path === release.url && sha256 === release.sha256;
}

export function installedAndroidRelease(device = pickDevice()): InstalledAndroidBuild {
  const { installedCode, installedVersion, completedCode, reason } = readStatus(device);
  const version = String(askDevice(device, "version") ?? "");
  if (isBuildCode(installedCode))
    return { code: installedCode, version: String(installedVersion || version), completedCode };
  // the first demo reported no code
  if (reason === "demo-manual-only" && version === "3.0") return { code: 300, version };
  const code = Number(askDevice(device, "versionCode"));
  return isBuildCode(code) ? { code, version } : { version };
}

/** "3.1 бета" is 3 and 1; null for what is no version. */
function readVersionName(name: unknown): number[] | null {
  const [, digits] = /^(\d+(?:\.\d+){0,3})(?:\s|$)/.exec(String(name ?? "")) ?? [];
  const groups = digits?.split(".").map(Number);
  return groups?.every((group) => group <= maxVersionCode) ? groups : null;
}

/** Above 0 when the first is the newer one. "3" and "3.0" are the same. */
export function compareVersions(one: readonly number[], other: readonly number[]): number {
  const places = Array.from({ length: Math.max(one.length, other.length) }, (_, place) => place);
  const differences = places.map((place) => (one[place] ?? 0) - (other[place] ?? 0));
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0);
}

function isNewerName(offered: unknown, installed: unknown): boolean {
  const next = readVersionName(offered);
  const own = readVersionName(installed);
  return next !== null && (own === null || compareVersions(next, own) > 0);
}

/**
 * Whether the release is newer than the installed app. The build numbers decide, or the names when one side has no number.
 */
export function newerAndroidRelease(
  release: Partial<MobileRelease> | null | undefined,
  installed: InstalledAndroidBuild | string,
): boolean {
  if (!release || !isPackagePath(release.url) || !isSha256(release.sha256)) return false;
  if (typeof installed === "string") return isNewerName(release.version, installed);
  const { versionCode } = release;
  if (typeof versionCode === "number" && Number.isInteger(versionCode) && Number.isInteger(installed.code))
    return versionCode > Number(installed.code);
  return isNewerName(release.version, installed.version);
}

/**
 * Lets the shell update itself: true when that has begun, false when the shell can't do it. A staged shell fetches the
 * package at the first call and installs it at the next.
 */
export function androidUpdateAction(path: unknown, device = pickDevice(), sha256?: unknown): boolean {
  if (isDemoUpdateContext()) throw new Error("Обновление рабочего APK из демо отключено");
  refuseDuringMedia();
  if (!isPackagePath(path)) throw new Error("Неверная ссылка обновления");
  if (!device || !nativeUpdateInstallerAvailable(device)) return false;

  const isStaged = stagedAndroidUpdate(device);
  if (!isStaged && !device.installAppUpdate) {
    device.openAppUpdate?.(path);
    return true;
  }
  if (!isSha256(sha256)) throw new Error("Нет контрольной суммы обновления");
  if (isStaged) {
    const step = readyAndroidUpdate({ url: path, sha256 }, device) ? "installPreparedAppUpdate" : "prepareAppUpdate";
    if (askDevice(device, step, path, sha256) !== true)
      throw new Error("Действие не началось. Повторите проверку обновления.");
  } else device.installAppUpdate?.(path, sha256);
  return true;
}
