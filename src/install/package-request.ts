import { reportFault } from "../kit/faults";
import { messageOf } from "../kit/records";
import type { MobileRelease } from "./android-release-read";
import { androidUpdateAction, nativeUpdateInstallerAvailable } from "./android-settings";

/** Hands the package on the update page to the shell, or to the browser's downloads, and only once. */

export type RequestStore = Pick<Storage, "getItem" | "setItem">;

export interface PackageRequestOptions {
  page: Document;
  device?: QuilbaDevice;
  /** Remembers which packages were asked for, as long as the tab is open. */
  storage?: RequestStore;
  /** The reader comes from the app, where he has already asked for the update. */
  isWantedAtOnce: boolean;
  /** Looks whether the server has another package by now, and then offers that one. */
  renew: () => void;
}

/** Remembers that a package was asked for. Where the browser refuses the storage, every visit counts as the first. */
function createMark(sha256: string, storage?: RequestStore) {
  const key = `quilba-apk-requested-${sha256}`;
  const attempt = <Result>(work: (store: RequestStore) => Result) => {
    try {
      return work(storage ?? sessionStorage);
    } catch (error) {
      reportFault(error);
      return undefined;
    }
  };
  return {
    isSet: () => attempt((store) => store.getItem(key)) === "1",
    set: () => attempt((store) => store.setItem(key, "1")),
  };
}

/** Binds the link `download`, which leads to the package already. */
export function offerPackage(
  { url, sha256, version }: MobileRelease,
  { page, device, storage, isWantedAtOnce, renew }: PackageRequestOptions,
): void {
  const link = page.getElementById("download") as HTMLAnchorElement;
  const status = page.getElementById("status") as HTMLElement;
  const words = link.textContent;
  const hasInstaller = nativeUpdateInstallerAvailable(device);
  const mark = createMark(sha256, storage);
  let isRequested = mark.isSet();

  const repeat = page.createElement("button");
  repeat.id = "repeatAndroidDownload";
  repeat.type = "button";
  repeat.className = "secondary";
  repeat.textContent = hasInstaller ? "Повторить попытку обновления" : "Загрузить файл ещё раз";
  repeat.hidden = true;
  link.after(repeat);

  function markRequested(): void {
    isRequested = true;
    status.textContent = hasInstaller
      ? "Обновление передано Android. Дождитесь системного окна установки."
      : "Загрузка запрошена. Откройте файл в «Загрузках» браузера и подтвердите установку Android. Повторное нажатие не создаст ещё один файл.";
    link.textContent = "Показать, что делать дальше";
    repeat.hidden = false;
    mark.set();
  }

  /** True when the download is left to the browser. */
  function requestPackage(): boolean {
    markRequested();
    return !hasInstaller || !androidUpdateAction(url, device, sha256);
  }

  link.onclick = (event) => {
    if (isRequested) {
      event.preventDefault();
      page.getElementById("instructions")?.scrollIntoView({ block: "center" });
      return;
    }
    if (hasInstaller) event.preventDefault();
    try {
      requestPackage();
    } catch (error) {
      isRequested = false;
      link.textContent = words;
      status.textContent = messageOf(error, "Не удалось начать обновление. Повторите попытку.");
    }
  };

  repeat.onclick = () => {
    if (repeat.disabled) return;
    repeat.disabled = true;
    isRequested = false;
    link.click();
    renew();
    setTimeout(() => {
      repeat.disabled = false;
    }, 2000);
  };

  if (isRequested) {
    markRequested();
    status.textContent =
      "Обновление уже запрашивали. Проверьте установщик Android или «Загрузки». Если загрузка не удалась, выберите повторную попытку ниже.";
  } else if (!isWantedAtOnce) status.textContent = `Доступна Android ${version}.`;
  else if (requestPackage()) (page.getElementById("transfer") as HTMLIFrameElement).src = url;
}
