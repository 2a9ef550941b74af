/*
 * Arranges the download page for the device that opened it and binds its buttons.
 * `startDownloadPage` finds out the device first, then starts the package check, and then lets the
 * rules for iPhone, installed apps and Android change the page in that order. Later steps
 * overwrite what earlier ones set, so their order is part of the result. The package link, the
 * package check and the page's own show and hide events share one `check` function.
 */
import { elementOf, html } from "../kit/html";
import { showWaiting } from "../kit/show-waiting";
import { createShellRegistration } from "../offline/shell-registration";
import { isDemoUpdateContext, isIosDevice } from "./android-settings";
import { mountInvitation } from "./invitation";
import { renderIosSteps } from "./iphone-steps";
import { isInstalledWebApp, isNativeApp } from "./native-app";
import { createPackageCheck, type PackageCheckOptions } from "./package-check";
import { bindWebInstall } from "./web-install";

/** The one page that tells every device how to get the app: what suits the device in hand comes first. */

const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/**
 * The section lands directly below the heading, above anything moved there before. An element that
 * is already on the page is moved, not copied.
 */
const moveToTop = (section: HTMLElement) => document.querySelector("main > h1")?.after(section);

/** An iPhone has one way only; those for other devices are folded away. */
function arrangeForIphone(): void {
  // The button, the status and the help are moved into the new entry before the section's old
  // content is replaced and `web` is hidden. They stay the same elements, so references that the
  // caller took earlier remain valid.
  const section = part("ios");
  const button = part("installApp");
  const entry = elementOf(html`<div id="ios-install-entry"></div>`);
  entry.append(button, part("installStatus"), part("installHelp"));
  section.replaceChildren(elementOf(html`<h2>Установить QUILBA на iPhone</h2>`), entry);
  moveToTop(section);
  part("web").hidden = true;
  button.hidden = false;
  button.textContent = "Показать шаги установки";
  button.className = "secondary";
  button.setAttribute("aria-controls", "installHelp");

  const others = elementOf(html`<details><summary>Установка на других устройствах</summary></details>`);
  others.append(part("windows"), part("mac"), part("android"));
  // The section is already at the top, so the folded list follows right below it.
  section.after(others);
  document.querySelector<HTMLElement>(".platforms")?.toggleAttribute("hidden", true);
}

/** Makes one file of several presses, because browsers are slow to show that a download has begun. */
function bindPackageLink(isNative: boolean, check: () => Promise<void>): void {
  // The first press goes through to the browser and locks the link; further ones are cancelled
  // until the visitor asks for a repeat. Inside the native app each press is cancelled.
  const link = part("apk");
  link.onclick = (event) => {
    if (isNative || link.ariaDisabled === "true") return event.preventDefault();
    link.ariaDisabled = "true";
    const again = elementOf(
      html`<button class="text-button" type="button">Повторить загрузку, если она не началась</button>`,
    );
    // Unlocks the link but starts no download: the visitor presses the link again.
    again.onclick = () => {
      link.ariaDisabled = null;
      again.remove();
      // there may be another package by now
      void check();
    };
    part("status").replaceChildren(
      "Загрузка передана браузеру. Не нажимайте повторно: откройте загруженный APK в уведомлениях или загрузках браузера. Загрузка сама по себе ещё не подтверждает установку.",
      document.createElement("br"),
      again,
    );
  };
}

export function startDownloadPage({ readRelease }: Pick<PackageCheckOptions, "readRelease"> = {}): void {
  const isNative = isNativeApp();
  const isAndroid = /android/i.test(navigator.userAgent);
  const isIos = isIosDevice();
  const isInstalled = isNative || isInstalledWebApp();
  const isDemo = isDemoUpdateContext();
  const button = part<HTMLButtonElement>("installApp");
  const status = part("installStatus");
  const help = part("installHelp");
  const showStatus = (text: string) => {
    status.textContent = text;
  };

  mountInvitation();
  const { check, stop } = createPackageCheck({ isNative, isDemo, readRelease });
  bindPackageLink(isNative, check);
  // An iPhone can't use the package, so its link is hidden and no check is started, neither here
  // nor when the page is shown again.
  if (isIos) part("apk").hidden = true;
  else void check();
  window.addEventListener("pagehide", stop);
  // `persisted` means that the browser brought the page back from its cache without running the
  // script again. The check was stopped when the page was hidden, so it has to be started anew.
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted && !isIos) void check();
  });

  // Only a first setting: the iPhone arrangement shows the button again, and the block for
  // installed apps hides it for good.
  button.hidden = isInstalled || isAndroid;
  if (isIos) {
    arrangeForIphone();
    const drawSteps = () => renderIosSteps({ button, status, help });
    drawSteps();
    // Draws the steps afresh, which also clears the message left by an earlier copying, and brings
    // them into view.
    button.onclick = () => {
      drawSteps();
      help.scrollIntoView({ block: "nearest" });
    };
  } else bindWebInstall({ button, status, help, isOffered: !isInstalled && !isAndroid });

  // Must follow the iPhone arrangement, which shows the button and the help and writes the heading
  // that is replaced here.
  if (isInstalled) {
    button.hidden = true;
    showStatus("QUILBA уже открыт как приложение.");
    if (isIos) {
      help.hidden = true;
      part("ios").querySelector("h2")?.replaceChildren("QUILBA на iPhone");
    }
    if (isNative || isIos)
      status.after(
        elementOf(
          html`<a id="installedUpdateRoute" class="text-button" href="/android-update.html">Обновление приложения</a>`,
        ),
      );
  }
  // Runs last, so on Android its status replaces the general one for installed apps.
  if (isAndroid) {
    moveToTop(part("android"));
    if (isDemo)
      showStatus("Открыта демо-версия. Уже установленное приложение обновляется отдельно, без удаления данных.");
    else if (isNative) showStatus("QUILBA уже установлен. Для проверки версии нажмите «Обновление приложения».");
    else
      showStatus(
        "Для Android используйте кнопку загрузки Android-приложения выше. Веб-версия — отдельный способ установки, она может создать дополнительный значок.",
      );
  }
  showWaiting();
  // the section that the address names may have moved
  if (location.hash) document.getElementById(location.hash.slice(1))?.scrollIntoView();

  // Service workers exist only in a secure context; elsewhere the page works without registering
  // one.
  const workers = isSecureContext ? navigator.serviceWorker : undefined;
  if (workers) void createShellRegistration({ workers, watchUpdates: () => undefined })();
}
