import { orElse } from "../kit/faults";
import { askDevice } from "../kit/native-device";
import { messageOf } from "../kit/records";
import { renderReleaseState } from "../offline/release-state";
import { bindWebUpdate } from "../offline/web-update";
import {
  isPackagePath,
  isSamePackage,
  isSha256,
  type MobileRelease,
  noPackageYet,
  readAndroidRelease,
} from "./android-release-read";
import {
  compareVersions,
  installedAndroidRelease,
  isBuildCode,
  isDemoUpdateContext,
  isIosDevice,
  stagedAndroidUpdate,
} from "./android-settings";
import { showAppUpdateDialog } from "./app-update-dialog";
import { offerPackage, type RequestStore } from "./package-request";

/** The update page: it compares the installed Android app with the published one and offers the one step that is left. */

export interface UpdatePageOptions {
  document?: Document;
  location?: Pick<Location, "origin" | "search">;
  /** Remembers which packages were asked for. */
  storage?: RequestStore;
  device?: QuilbaDevice;
  navigator?: Navigator;
  readRelease?: () => Promise<MobileRelease | null>;
}

/** "3.1 (бета)" is 3 and 1; null for a name that tells no order. */
const readVersionName = (name: string): number[] | null =>
  /^(\d+(?:\.\d+){1,3})(?:\s*\((?:бета|beta)\))?$/i.exec(name)?.[1]?.split(".").map(Number) ?? null;

/** Above 0 when the installed one is the newer one; null when the names don't tell. */
export function compareVersionNames(installed: string, offered: string): number | null {
  const own = readVersionName(installed);
  const next = readVersionName(offered);
  return own && next && compareVersions(own, next);
}

function reasonOf(error: unknown, isOnline: boolean): string {
  if (error instanceof DOMException && error.name === "TimeoutError") return error.message;
  return messageOf(error, isOnline ? "Не удалось проверить обновление" : "Нет интернета");
}

/** Fills the page. Called again when the check is repeated. */
export async function prepareAndroidUpdate(options: UpdatePageOptions = {}): Promise<void> {
  const {
    document: page = document,
    location: address = location,
    navigator: browser = navigator,
    device = window.QuilbaDevice,
    readRelease = () => readAndroidRelease({ origin: address.origin }),
  } = options;
  const part = <Kind extends HTMLElement = HTMLElement>(id: string) => page.getElementById(id) as Kind;
  const link = part<HTMLAnchorElement>("download");
  const transfer = part<HTMLIFrameElement>("transfer");
  const setText = (id: string, text: string) => {
    part(id).textContent = text;
  };
  const hideAndroid = () => {
    for (const element of page.querySelectorAll<HTMLElement>("[data-android-only]")) element.hidden = true;
  };

  bindWebUpdate({ document: page, navigator: browser });
  for (const id of ["retryAndroidUpdate", "repeatAndroidDownload"]) page.getElementById(id)?.remove();
  link.hidden = true;
  link.removeAttribute("href");
  link.onclick = null;

  const isIos = isIosDevice(browser);
  const version = String(askDevice(device, "version") ?? "");
  const unknown = isIos ? "iPhone / iPad: веб-версия QUILBA." : "Версия Android на этом устройстве не определена.";
  setText("installed", version ? `Установленная версия Android: ${version}` : unknown);

  if (isDemoUpdateContext({ navigator: browser, location: address })) {
    hideAndroid();
    setText("available", "Открыта отдельная демо-версия QUILBA.");
    setText("status", "Демо обновляется отдельной тестовой сборкой. Рабочий APK 2.0 здесь не устанавливается.");
    setText(
      "instructions",
      "Если демо уже установлено, не удаляйте его и не очищайте данные. Следующее обновление демо будет установлено отдельно; веб-интерфейс можно проверить кнопкой выше.",
    );
    transfer.removeAttribute("src");
    return;
  }
  if (isIos) {
    hideAndroid();
    setText("available", "Веб-версия обновляется при следующем открытии с интернетом.");
    setText("status", "Для проверки нажмите «Проверить обновление веб-версии» выше. Нужен интернет.");
    setText(
      "instructions",
      "Для установки: откройте сайт в Safari → Поделиться → На экран «Домой». Данные приложения удалять не нужно.",
    );
    return;
  }

  async function offerNewer(release: MobileRelease): Promise<void> {
    const next = await readRelease().catch(orElse(null));
    if (next && !isSamePackage(next, release)) await prepareAndroidUpdate(options);
  }

  /** Offers the release in the way that suits this device, or says why no update is needed. */
  function offerRelease(release: MobileRelease): void {
    renderReleaseState(part("installed").closest("section"), release);
    setText("available", `Доступная версия Android: ${release.version || "не указана"}`);
    link.href = release.url;
    link.download = release.url.slice(1);
    link.hidden = false;
    link.textContent = `Загрузить Android ${release.version}`;

    const { code: installedCode } = installedAndroidRelease(device);
    const offeredCode = Number(release.versionCode);
    if (isBuildCode(installedCode) && isBuildCode(offeredCode)) {
      if (installedCode >= offeredCode) {
        link.hidden = true;
        const isSame = installedCode === offeredCode;
        const found = isSame
          ? "Установлена доступная версия Android."
          : "Установленная сборка Android новее доступной.";
        setText("status", `${found} Обновление не требуется.`);
        setText("instructions", "Удалять приложение не нужно. Веб-версию можно проверить кнопкой выше.");
        return;
      }
      if (device) link.textContent = `Обновить QUILBA ${release.version}`;
    } else {
      const order = compareVersionNames(version, release.version);
      if (order !== null && order >= 0) {
        link.textContent = "Скачать APK повторно";
        const found = order === 0 ? "совпадает с доступной" : "новее доступной";
        setText("status", `Номер установленной версии ${found}. Автоматическая загрузка не требуется.`);
        setText(
          "instructions",
          "Системный номер сборки не определён. При необходимости можно вручную скачать APK. Приложение удалять не нужно.",
        );
        return;
      }
    }

    if (stagedAndroidUpdate(device)) {
      link.textContent = "Проверить обновление";
      setText("status", `Доступно обновление QUILBA ${release.version}.`);
      link.onclick = (event) => {
        event.preventDefault();
        showAppUpdateDialog(release, { device });
      };
      return;
    }
    offerPackage(release, {
      page,
      device,
      storage: options.storage,
      isWantedAtOnce: new URLSearchParams(address.search).get("start") === "1",
      renew: () => void offerNewer(release),
    });
  }

  try {
    const release = await readRelease();
    if (!release) {
      setText("available", "");
      setText("status", noPackageYet);
      setText("instructions", "Удалять приложение не нужно. Веб-версию можно проверить кнопкой выше.");
      return;
    }
    if (!isPackagePath(release.url) || !isSha256(release.sha256))
      throw new Error("Не удалось проверить пакет обновления");
    offerRelease(release);
  } catch (error) {
    setText("status", `${reasonOf(error, browser.onLine)}. Приложение пока не обновлено.`);
    const retry = page.createElement("button");
    retry.id = "retryAndroidUpdate";
    retry.type = "button";
    retry.className = "primary";
    retry.textContent = "Повторить проверку Android-версии";
    retry.onclick = () => {
      if (retry.disabled) return;
      retry.disabled = true;
      setText("status", "Повторно проверяем доступную версию…");
      void prepareAndroidUpdate(options);
    };
    part("status").after(retry);
  }
}
