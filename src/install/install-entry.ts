import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import { readAndroidRelease } from "./android-release-read";
import { isNativeApp, putAway } from "./native-app";

/** The links to the Android app on a page of the site. They lead to the download page until there is a package. */

const links = [...document.querySelectorAll<HTMLAnchorElement>("[data-android-download]")];

async function offerPackage(): Promise<void> {
  const release = await readAndroidRelease();
  if (!release) return;
  const { url, version } = release;
  for (const link of links) {
    link.href = url;
    link.download = "QUILBA-Android.apk";
    fill(link, html`<span class="glyph">⬇ </span>Скачать приложение Android ${version}`);
  }
}

if (isNativeApp())
  for (const link of links) {
    const navigation = link.closest<HTMLElement>('nav[aria-label="Установка приложения"]');
    if (navigation) putAway(navigation);
  }
else offerPackage().catch(unheard);
