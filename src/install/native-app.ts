import { reportFault } from "../kit/faults";

/** Whether the page runs in an installed app: then there is nothing left to install. */

interface Place {
  navigator: { userAgent: string };
  QuilbaDevice?: QuilbaDevice;
  QuilbaPlugins?: object;
}

export const isNativeApp = ({ navigator, QuilbaDevice, QuilbaPlugins }: Place = window): boolean =>
  /(^|\s)QUILBANative\/\d+(\.\d+)*(\s|$)/.test(navigator.userAgent) ||
  QuilbaDevice?.version !== undefined ||
  QuilbaPlugins !== undefined;

/** The web app was put on the home screen, or has a window of its own. */
export function isInstalledWebApp({ matchMedia, navigator }: Window = window): boolean {
  try {
    return matchMedia("(display-mode: standalone)").matches || Reflect.get(navigator, "standalone") === true;
  } catch (error) {
    reportFault(error);
    return false;
  }
}

/** Hides an element, also from screen readers. */
export function putAway(element: HTMLElement): void {
  element.hidden = true;
  element.ariaHidden = "true";
}
