import { reportFault } from "../kit/faults";

/** Where there is nothing left to install. */

interface Place {
  navigator: { userAgent: string };
  QuilbaDevice?: QuilbaDevice;
  QuilbaPlugins?: object;
}

export const isNativeApp = ({ navigator, QuilbaDevice, QuilbaPlugins }: Place = window): boolean =>
  /(^|\s)QUILBANative\/\d+(\.\d+)*(\s|$)/.test(navigator.userAgent) ||
  QuilbaDevice?.version !== undefined ||
  QuilbaPlugins !== undefined;

/** It was put on the home screen, or into a window of its own. */
export function isInstalledWebApp({ matchMedia, navigator }: Window = window): boolean {
  try {
    return matchMedia("(display-mode: standalone)").matches || Reflect.get(navigator, "standalone") === true;
  } catch (error) {
    reportFault(error);
    return false;
  }
}

/** Takes it off the page, for the eye and for who listens. */
export function putAway(element: HTMLElement): void {
  element.hidden = true;
  element.ariaHidden = "true";
}
