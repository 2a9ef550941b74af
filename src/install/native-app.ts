/** The pages of the site inside the Android app: there is nothing to install, and the way in is another one. */

interface Place {
  navigator: { userAgent: string };
  QuilbaDevice?: QuilbaDevice;
  QuilbaPlugins?: object;
}

export const isNativeApp = ({ navigator, QuilbaDevice, QuilbaPlugins }: Place = window): boolean =>
  /(^|\s)QUILBANative\/\d+(\.\d+)*(\s|$)/.test(navigator.userAgent) ||
  QuilbaDevice?.version !== undefined ||
  QuilbaPlugins !== undefined;

/** Takes it off the page, for the eye and for who listens. */
export function putAway(element: HTMLElement): void {
  element.hidden = true;
  element.ariaHidden = "true";
}
