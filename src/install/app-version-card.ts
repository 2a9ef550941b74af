/*
 * Works out what is installed on the device, compares it with the published Android release and
 * writes the result into a card of two lines and a link. Mounting first settles the devices that
 * need no release: a shell without its bridge, demos, iPhones and installed web apps. The others
 * show a provisional text, read the release and are then described by it. The describing functions
 * return plain `Words`, and `showWords` inside the mount puts them on the page. After each wait
 * `isCurrent` is asked before anything more is written.
 */
import { orElse, reportFault } from "../kit/faults";
import { shellVersion } from "../kit/native-device";
import { say } from "../kit/say";
import {
  isPackagePath,
  isSha256,
  type MobileRelease,
  maxVersionCode,
  noPackageYet,
  readOfferedRelease,
} from "./android-release-read";
import {
  type InstalledAndroidBuild,
  installedAndroidRelease,
  isBuildCode,
  isDemoUpdateContext,
  isIosDevice,
  isNativeDemo,
  newerAndroidRelease,
} from "./android-settings";
import { showAppUpdateDialog } from "./app-update-dialog";
import { isInstalledWebApp } from "./native-app";

/** Which version this device has, which one there is, and the way from one to the other. */

export interface VersionCardOptions {
  /**
   * Falls back to the `QuilbaDevice` of `events`, so a caller that passes another window gets that
   * window's device too.
   */
  device?: QuilbaDevice;
  events?: Window;
  /** False once the screen or the account is another one: then nothing is written any more. */
  isCurrent?: () => boolean;
  /**
   * Null means that there is no package, a rejection that nobody knows. The card words the two
   * differently, and only the rejection is tried again when the connection returns.
   */
  readRelease?: () => Promise<Partial<MobileRelease> | null>;
}

/** What the card says. Without an action its link is hidden. */
interface Words {
  installed: string;
  available: string;
  /**
   * With `press`, a click runs it and doesn't follow `href`; without it the link is an ordinary
   * one.
   */
  action?: { text: string; href: string; press?: () => void };
}

/** The surroundings of the card. */
interface Place {
  events: Window;
  device: QuilbaDevice | undefined;
  /** The version of the Android app; "" when it is unknown. */
  version: string;
}

/**
 * Accepts one to four groups of digits, at most 40 characters, with no group above
 * `maxVersionCode`. "3.0" passes; "3.0.0.0.1" has five groups and "3.0 beta" has letters, so both
 * are refused.
 */
function isVersion(version: unknown): version is string {
  if (typeof version !== "string" || version.length > 40 || !/^\d+(\.\d+){0,3}$/.test(version)) return false;
  return version.split(".").every((group) => Number(group) <= maxVersionCode);
}

/**
 * A missing release is treated as an empty object and fails at its path. The build code may be
 * absent, but one that is present has to be valid.
 */
function isOffer(release: Partial<MobileRelease> | undefined): release is Partial<MobileRelease> {
  const { url, sha256, version, versionCode } = release ?? {};
  return (
    isPackagePath(url) &&
    isSha256(sha256) &&
    isVersion(version) &&
    (versionCode === undefined || isBuildCode(versionCode))
  );
}

/** The words for devices without a package to look for: all but the Android app and a browser's tab. */
function describeOther({ events, device, version }: Place): Words | null {
  // The first match wins, so the order counts. The user agent names the app's shell while no
  // device object exists, so neither the version nor the notifications can be vouched for, and no
  // action is offered.
  if (!device && shellVersion(events.navigator.userAgent) !== undefined)
    return {
      installed: "Обнаружен признак Android-приложения, но его системный интерфейс не подключён.",
      available:
        "Версию и фоновые уведомления сейчас нельзя подтвердить. Полностью закройте QUILBA и откройте снова. Если повторится, сообщите об ошибке; данные не очищайте.",
    };
  if (isNativeDemo(events))
    return {
      installed: `Установлено Android-демо QUILBA: ${version || "версия не определена"}`,
      available:
        "Отдельная тестовая сборка. Обновление до рабочего APK 2.0 из демо отключено. Фоновые звонки требуют отдельной проверки на телефоне.",
    };
  // Comes after the native demo, which has words of its own. Here a device object still tells a
  // demo app from a demo in the browser.
  if (isDemoUpdateContext(events))
    return {
      installed: device
        ? `Демо QUILBA · установленная версия: ${version || "не определена"}`
        : "Открыта веб-демо-версия QUILBA.",
      available: "Тестовые сборки обновляются отдельно; рабочий APK 2.0 здесь не предлагается.",
    };
  if (isIosDevice(events.navigator))
    return {
      installed: "Открыта веб-версия QUILBA для iPhone / iPad.",
      available: "Интерфейс обновляется при подключении к интернету. Нативная версия iOS ещё не опубликована.",
      action: { text: "Как установить на iPhone", href: "/download.html#ios" },
    };
  // Null sends the caller on to the installed web app and then to the release.
  return null;
}

/**
 * The name is preferred to the code: an app that knows only code 300 is shown as "сборка 300". The
 * caller may add a sentence to the result, which is why it ends without a full stop in that case.
 */
function describeInstalled({ device, version }: Place, { code }: InstalledAndroidBuild): string {
  if (!device) return "Открыта веб-версия QUILBA. Номер установленного APK здесь недоступен.";
  if (!version && !isBuildCode(code))
    return "Установленная версия Android не определена. Проверьте сведения о приложении в настройках телефона.";
  return `Установленная версия Android: ${version || `сборка ${code}`}`;
}

/** The words for the Android app, and for a browser's tab that leads to it. Without an answer `release` is undefined. */
function describeRelease(
  place: Place,
  build: InstalledAndroidBuild,
  release: Partial<MobileRelease> | null | undefined,
): Words {
  const { events, device, version } = place;
  const installed = describeInstalled(place, build);
  // Has to come before `isOffer`, which would turn null into a failed check, although the server
  // did answer.
  if (release === null) return { installed, available: noPackageYet };
  if (!isOffer(release))
    return {
      installed,
      available:
        "Не удалось проверить обновление. Установленный номер указан выше; проверку можно повторить на странице версий.",
    };
  const available = `Доступная версия Android: ${release.version}`;
  // When neither name nor code is known, nothing proves that the app is current, so the card
  // offers the release instead of calling the app up to date.
  const isKnown = version !== "" || isBuildCode(build.code);
  // `version` replaces the one in `build`, because it may have come from the user agent when the
  // device gave none. For code 300 against 305 the update is offered; for 305 against 305 the link
  // stays away.
  if (device && isKnown && !newerAndroidRelease(release, { ...build, version }))
    return { installed: `${installed}. Версия актуальна.`, available };
  const text = `${device ? "Обновить Android до" : "Установить приложение Android"} ${release.version}`;
  const press = () => showAppUpdateDialog(release, { events, device });
  return { installed, available, action: { text, href: "/android-update.html", press } };
}

/**
 * Checks the files of an installed web app. New ones take over later: by the card in the chat list, or at the next opening.
 */
async function checkInterface({ navigator }: Window): Promise<string> {
  try {
    const registration = await navigator.serviceWorker.getRegistration();
    if (!registration)
      return "Обновление интерфейса пока не подтверждено. Подключитесь к интернету и откройте QUILBA повторно.";
    await registration.update();
    // Read after the update, since that is what may bring in a new worker. One that is still
    // installing isn't waiting yet and gets the second, more careful sentence.
    return registration.waiting
      ? "Новый интерфейс готов. Завершите запись и сохраните черновики, затем закройте и снова откройте QUILBA."
      : "Проверка интерфейса выполнена. Новый интерфейс может подготовиться в фоне; отдельный APK не устанавливается.";
  } catch (error) {
    reportFault(error);
    return "Не удалось проверить интерфейс. Повторите после восстановления связи.";
  }
}

/** Fills the card in `root` and binds its buttons. Never fails: the card itself says what went wrong. */
export async function mountAppVersionCard(root: HTMLElement, options: VersionCardOptions = {}): Promise<void> {
  // The default `isCurrent` looks at the document on each call, so taking the card off the page is
  // enough to silence a late answer.
  const { events = window, isCurrent = () => root.isConnected, readRelease = readOfferedRelease } = options;
  const { device = events.QuilbaDevice } = options;
  const installedLine = root.querySelector("[data-installed-version]");
  const availableLine = root.querySelector("[data-available-version]");
  const link = root.querySelector<HTMLAnchorElement>("[data-version-action]");
  // The two lines and the link are required, and without them the card is left as it is. The
  // button for another check is optional.
  if (!installedLine || !availableLine || !link) return;

  const again = root.querySelector<HTMLButtonElement>("[data-version-check]");
  if (again)
    again.onclick = async () => {
      // The button stays disabled until the repeated mount has finished, so presses can't start
      // overlapping checks. That mount binds the button anew with the same options.
      if (again.disabled || !isCurrent()) return;
      again.disabled = true;
      await mountAppVersionCard(root, options);
      again.disabled = false;
      // the check that runs by itself is there to be read
      if (isCurrent()) say(availableLine.textContent ?? "");
    };

  // Sets all parts of the card each time, so nothing of an earlier state survives: without an
  // action the link loses its text, address and handler.
  const showWords = ({ installed, available, action }: Words) => {
    installedLine.textContent = installed;
    availableLine.textContent = available;
    link.hidden = !action;
    link.textContent = action?.text ?? "";
    link.removeAttribute("href");
    if (action) link.href = action.href;
    const press = action?.press;
    link.onclick = press
      ? (event) => {
          event.preventDefault();
          // The words may stay visible after the account has changed, so the press asks once more.
          if (isCurrent()) press();
        }
      : null;
  };

  const build = installedAndroidRelease(device);
  // The device's own answer comes first, then the version in the user agent, then the empty string
  // that stands for unknown.
  const version = build.version || shellVersion(events.navigator.userAgent) || "";
  const place = { events, device, version };
  const other = describeOther(place);
  if (other) return showWords(other);

  // An installed web app is updated through its service worker, so it needs no release and returns
  // before one is read.
  if (!device && isInstalledWebApp(events)) {
    const checkFiles = async () => {
      // A link has no `disabled` of its own, so the ARIA state serves as the lock against a second
      // check while one is running.
      if (link.ariaDisabled === "true") return;
      link.ariaDisabled = "true";
      const result = await checkInterface(events);
      // Unlocked before the look at `isCurrent`; the other way round, a screen that becomes
      // current again would keep a dead link.
      link.ariaDisabled = null;
      if (!isCurrent()) return;
      availableLine.textContent = result;
      say(result);
    };
    return showWords({
      installed: "Установлено веб-приложение QUILBA. Номер APK к нему не относится.",
      available: "Обновляется интерфейс веб-приложения. Установка Android APK создаёт отдельное приложение.",
      action: { text: "Проверить обновление веб-приложения", href: "#web-update", press: checkFiles },
    });
  }

  // Without an action the link is hidden, so nothing can be pressed before the release is known.
  showWords({ installed: describeInstalled(place, build), available: "Проверяем доступную версию…" });
  // A failure becomes undefined and stays distinct from null, which is a real answer.
  const release = await readRelease().catch(orElse(undefined));
  if (!isCurrent()) return;
  showWords(describeRelease(place, build, release));
  const readAgain = () => isCurrent() && mountAppVersionCard(root, options);
  // Waits for the connection only after a failed reading. `once` removes the listener when it
  // fires, and a further failure adds a new one through the repeated mount.
  if (release === undefined) events.addEventListener("quilba-online", readAgain, { once: true });
}
