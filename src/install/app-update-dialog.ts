import { dismiss, openDialog } from "../kit/dialogs";
import { orElse } from "../kit/faults";
import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { isInsideApp, shellVersion } from "../kit/native-device";
import { isRecord, messageOf } from "../kit/records";
import { createReleaseNotice } from "../offline/release-state";
import { isWriting } from "../offline/web-release-notice";
import { bindWebUpdate } from "../offline/web-update";
import {
  isPackagePath,
  isSamePackage,
  isSha256,
  type MobileRelease,
  noPackageYet,
  readOfferedRelease,
} from "./android-release-read";
import {
  androidUpdateAction,
  installedAndroidRelease,
  isDemoUpdateContext,
  isIosDevice,
  nativeUpdateInstallerAvailable,
  newerAndroidRelease,
  readyAndroidUpdate,
  refuseDuringMedia,
  stagedAndroidUpdate,
  updateMediaBusy,
} from "./android-settings";

export interface UpdateDialogOptions {
  events?: Window;
  device?: QuilbaDevice;
}

const updatePage = "/android-update.html";

const protection =
  "Проверка пакета QUILBA не заменяет антивирусную проверку Google. Android может отдельно предложить проверить приложение и подтвердить установку. Вид и кнопки этого системного окна определяет Android. Не удаляйте установленный QUILBA: обновление сохраняет его данные.";
const openPackage = "После загрузки откройте APK на телефоне и подтвердите установку Android.";

const findDialog = () => document.querySelector<HTMLDialogElement>("[data-app-update-dialog]");

const hasChosenFile = (): boolean =>
  [...document.querySelectorAll<HTMLInputElement>('input[type="file"]')].some((field) => field.files?.length);

/** The dialog on an iPhone: its app comes from the site, and is updated without a package. */
function showWebUpdate(): HTMLDialogElement {
  const dialog = openDialog(html`<dialog class="sheet" data-app-update-dialog aria-labelledby="appUpdateTitle">
      <h2 id="appUpdateTitle">Обновить приложение</h2>
      <p id="webUpdateStatus" role="status">Обновление с сайта. Удалять приложение с экрана iPhone не нужно.</p>
      <button id="checkWebUpdate" class="primary" type="button">Обновить QUILBA</button>
      <a id="openWebVersion" class="text-button" href="/app" hidden>Открыть обновлённый QUILBA</a>
      <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  bindWebUpdate({ isIdle: () => !updateMediaBusy() && !hasChosenFile() });
  const [action] = dialog.getElementsByTagName("button");
  // `bindWebUpdate` has bound the button where the page can check for updates itself
  if (action && !action.dataset.bound)
    action.onclick = () => {
      dismiss(dialog);
      location.assign(`${updatePage}#web-update`);
    };
  const { serviceWorker } = navigator;
  const own = serviceWorker?.controller;
  // parts that this page loads from now on would come from the next release, and not fit
  const giveWay = () => {
    if (!own || dialog.open || serviceWorker.controller === own) return;
    if (isWriting(document)) setTimeout(giveWay, 5000);
    else location.reload();
  };
  dialog.addEventListener("close", giveWay);
  serviceWorker?.addEventListener("controllerchange", giveWay);
  return dialog;
}

/** The main link: its text, where it leads, and what to expect of it. Without `action` there is nothing to do. */
interface Offer {
  action?: string;
  href?: string;
  explanation: string;
}

/** Offers this release in the way that suits the device. There is one such dialog at most, whatever release it shows. */
export function showAppUpdateDialog(
  release: Partial<MobileRelease> | null,
  { events = window, device = events.QuilbaDevice }: UpdateDialogOptions = {},
): HTMLDialogElement {
  if (isDemoUpdateContext(events)) throw new Error("Обновление рабочего APK из демо отключено");
  const { url, sha256, version } = release ?? {};
  if (!isPackagePath(url) || !isSha256(sha256)) throw new Error("Не удалось проверить пакет обновления");
  const shown = findDialog();
  if (shown) return shown;
  if (isIosDevice(events.navigator)) return showWebUpdate();

  const wanted = { url, sha256 };
  const { userAgent } = events.navigator;
  const isNative = isInsideApp(events, device);
  const hasInstaller = nativeUpdateInstallerAvailable(device);
  const isStaged = hasInstaller && stagedAndroidUpdate(device);
  const installed = installedAndroidRelease(device);
  const isCurrent = isNative && !newerAndroidRelease(release, installed);
  const installedVersion = installed.version || shellVersion(userAgent);

  function makeOffer(): Offer {
    if (isCurrent) return { explanation: "Установлена актуальная сборка QUILBA 3.0. Обновление не требуется." };
    if (isStaged && readyAndroidUpdate(wanted, device))
      return {
        action: "Установить обновление",
        explanation: "Пакет скачан. Проверены целостность, подпись и версия. Нажмите «Установить обновление».",
      };
    if (isStaged)
      return {
        action: "Скачать и проверить",
        explanation:
          "Сначала QUILBA скачает пакет и проверит целостность, подпись и версию. Затем появится отдельная кнопка установки.",
      };
    if (hasInstaller)
      return {
        action: "Обновить приложение",
        explanation: "QUILBA проверит пакет и передаст его Android. Если появится системное окно, нажмите «Обновить».",
      };
    if (isNative)
      return {
        action: "Обновить приложение",
        // the first shells keep their own host inside the app, where nothing can be installed
        href: `${__OPERATOR__.otherSite}${updatePage}?start=1`,
        explanation:
          "Для первого обновления откроется браузер. После загрузки откройте APK и нажмите «Обновить» в окне Android. Текущее приложение не удаляйте.",
      };
    const href = /Android/.test(userAgent) ? `${updatePage}?start=1` : undefined;
    return { action: "Скачать приложение Android", href, explanation: openPackage };
  }

  const dialog = openDialog(html`<dialog class="sheet" data-app-update-dialog aria-labelledby="appUpdateTitle">
      <h2 id="appUpdateTitle">Обновление Android ${version}</h2>
      <p>${installedVersion ? `Установленная версия Android: ${installedVersion}` : "Версия установленного Android-модуля не определена."}</p>
      <div><p role="status"></p></div>
      <p class="hint">${protection}</p>
      <a class="primary"></a>
      <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  const plate = dialog.querySelector("div") as HTMLElement;
  const explanation = dialog.querySelector("div > p") as HTMLElement;
  const action = dialog.querySelector("a") as HTMLAnchorElement;
  const notice = createReleaseNotice(release);
  if (notice) plate.before(notice);

  const explain = (text: string) => {
    explanation.textContent = text;
  };

  function drawOffer(): void {
    const offer = makeOffer();
    action.hidden = !offer.action;
    action.textContent = offer.action ?? "";
    action.href = offer.href ?? wanted.url;
    // as a download, a missing package can't replace the app's page by an error page
    action.toggleAttribute("download", !offer.href);
    explain(offer.explanation);
  }

  action.onclick = (event) => {
    const isBusy = action.ariaDisabled === "true";
    if (isBusy || hasInstaller) event.preventDefault();
    if (isBusy) return;
    try {
      if (hasInstaller) {
        if (androidUpdateAction(url, device, sha256) && !isStaged) dismiss(dialog);
      } else if (isNative)
        explain(
          "В браузере дождитесь загрузки, затем откройте APK и подтвердите «Обновить». Приложение удалять не нужно.",
        );
      else {
        // the link leads away from this page
        refuseDuringMedia();
        dismiss(dialog);
      }
    } catch (error) {
      event.preventDefault();
      explain(messageOf(error, "Не удалось начать обновление. Повторите."));
    }
  };

  const life = createLifetime();
  dialog.addEventListener("close", life.end);
  /** The package may have failed because the server has another one by now. */
  async function offerNewer(): Promise<void> {
    const next = await readOfferedRelease().catch(orElse(null));
    const isOffer = isPackagePath(next?.url) && isSha256(next.sha256);
    if (!isOffer || isSamePackage(next, wanted) || life.ended || action.ariaDisabled === "true") return;
    dialog.close();
    dialog.remove();
    showAppUpdateDialog(next, { events, device });
  }

  const showPhase = ({ detail }: CustomEvent<unknown>) => {
    const phase = isRecord(detail) ? detail.phase : undefined;
    const isDownloading = phase === "downloading";
    if (isDownloading) explain("Скачиваем и проверяем пакет…");
    else if (phase === "verified") drawOffer();
    else if (phase === "failed") {
      explain("Не удалось проверить пакет. Повторите попытку.");
      void offerNewer();
    } else if (confirmedByAndroid.has(phase))
      explain("Продолжите в системном окне Android. Установка требует вашего подтверждения.");
    else return;
    action.ariaDisabled = isDownloading ? "true" : null;
    plate.ariaBusy = action.ariaDisabled;
  };
  if (isStaged) life.listen(events, "quilba-update-result", showPhase);

  drawOffer();
  return dialog;
}

const confirmedByAndroid = new Set<unknown>(["installer", "installing", "confirmation-required", "install-permission"]);

/** Opens the dialog with the release that the server offers now. */
export async function openAppUpdateDialog(options: UpdateDialogOptions = {}): Promise<HTMLDialogElement> {
  const { events = window } = options;
  if (isDemoUpdateContext(events))
    throw new Error("Демо обновляется отдельной тестовой сборкой. Рабочий APK здесь не устанавливается.");
  if (isIosDevice(events.navigator)) return findDialog() ?? showWebUpdate();
  const release = await readOfferedRelease();
  if (!release) throw new Error(noPackageYet);
  return showAppUpdateDialog(release, options);
}
