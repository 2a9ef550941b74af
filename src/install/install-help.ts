import { isIosDevice } from "./android-settings";

export interface InstallHelpOptions {
  navigator: Navigator;
  /** The line that is read aloud. */
  status: HTMLElement;
  /** The place of the steps. Older ones are replaced: they may be meant for another device. */
  help: HTMLElement;
}

/** Shows how to install by hand, for browsers that don't offer it. */
export function showInstallHelp({ navigator: browser, status, help }: InstallHelpOptions): void {
  const text = isIosDevice(browser)
    ? "На iPhone и iPad откройте QUILBA в Safari. Нажмите «Поделиться» → «На экран Домой» → «Добавить». Если страница открыта внутри мессенджера, сначала скопируйте ссылку и откройте её в Safari."
    : "Откройте меню браузера и выберите «Установить приложение» или «Добавить на главный экран». Если страница открыта внутри мессенджера, сначала откройте её во внешнем браузере.";
  status.role = "status";
  status.ariaLive = "polite";
  status.textContent = text;
  const words = help.ownerDocument.createElement("p");
  words.textContent = text;
  help.replaceChildren(words);
  help.hidden = false;
  help.scrollIntoView({ block: "nearest" });
}
