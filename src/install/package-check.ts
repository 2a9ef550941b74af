/*
 * Fills the Android section of a page: it asks for the current release and shows its link, version
 * and checksum, or a status text that says why there is none. `check` first clears what an earlier
 * answer left, then reads, then calls `showRelease` or writes the reason. `running` holds the
 * controller of the check in progress, and after the read a check writes only while it is still
 * that one. `stop` empties this place, so a late answer is dropped and a new check can start.
 */
import { renderReleaseState } from "../offline/release-state";
import { type MobileRelease, type ReleaseReadOptions, readAndroidRelease } from "./android-release-read";

export interface PackageCheckOptions {
  /** The page runs inside the app, which needs no package. */
  isNative: boolean;
  isDemo: boolean;
  readRelease?: (options: ReleaseReadOptions) => Promise<MobileRelease | null>;
}

const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/**
 * The size is rounded up to whole mebibytes: 5,000,000 / 1,048,576 is about 4.77 and reads as 5
 * МБ.
 */
const describe = ({ version, size }: MobileRelease): string =>
  `Android 7 и новее · версия ${version} · ${Math.ceil(size / 1_048_576)} МБ`;

/** The Android package on the download page. Its link is there only while the server confirms the file. */
export function createPackageCheck({ isNative, isDemo, readRelease = readAndroidRelease }: PackageCheckOptions) {
  const section = part("android");
  const status = part("androidStatus");
  const link = part<HTMLAnchorElement>("apk");
  const checksum = part("checksum");
  const retry = document.createElement("button");
  retry.id = "apkCheckRetry";
  retry.type = "button";
  retry.className = "secondary";
  retry.textContent = "Повторить проверку APK";
  retry.hidden = true;
  retry.onclick = () => void check();
  status.after(retry);

  /** The check that may write on the page. */
  let running: AbortController | null = null;

  function showRelease(release: MobileRelease): void {
    renderReleaseState(section, release);
    link.href = release.url;
    link.hidden = isNative;
    status.textContent = isNative
      ? "QUILBA уже установлен. Обновление доступно через настройки приложения."
      : describe(release);
    checksum.textContent = `SHA-256: ${release.sha256}`;
  }

  async function check(): Promise<void> {
    if (running) return;
    const own = new AbortController();
    running = own;
    retry.disabled = true;
    retry.hidden = true;
    // The old link goes before the read, so a failed or empty answer can't leave it standing
    // beside the new status.
    link.hidden = true;
    link.removeAttribute("href");
    checksum.textContent = "";
    section.querySelector("[data-release-state]")?.remove();
    status.textContent = "Проверяем доступность сборки…";
    try {
      if (isDemo) {
        part("androidInstallGuide").hidden = true;
        status.textContent =
          "Это отдельная демо-версия QUILBA. Тестовый APK на этой странице не опубликован. Уже установленное демо обновляется отдельно; удалять приложение и его данные не нужно.";
        return;
      }
      const release = await readRelease({ origin: location.origin, signal: own.signal });
      if (running !== own) return;
      part("androidInstallGuide").hidden = !release;
      if (release) showRelease(release);
      else status.textContent = "Приложение для Android пока не опубликовано. QUILBA работает и в браузере.";
    } catch (error) {
      if (running !== own) return;
      // A check ended by `stop` has already left above, so its abort is not told as a failure.
      const isLate = error instanceof DOMException && error.name === "TimeoutError";
      status.textContent = `${isLate ? "Проверка заняла слишком много времени" : "Не удалось проверить сборку"}. Проверьте интернет и повторите.`;
      retry.hidden = false;
    } finally {
      // After an outside `stop`, `running` may belong to a newer check, which this one must not
      // abort.
      if (running === own) stop();
    }
  }

  /** Ends a running check and drops its result. */
  function stop(): void {
    running?.abort();
    running = null;
    retry.disabled = false;
  }

  return { check, stop };
}
