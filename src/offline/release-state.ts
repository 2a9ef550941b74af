/*
 * Turns the description of a beta release into a line of text and then into an element on the
 * page. An empty text means that there is nothing to tell, and then no element is made. Drawing
 * removes the earlier notice before it looks at the new description, so a repeated call replaces
 * the notice, or clears it when the release is no beta.
 */
import { elementOf, html } from "../kit/html";

/** The description of a test release of the Android app. */
export interface ReleaseState {
  channel?: unknown;
  backgroundCallsReady?: unknown;
  nativeFcmConfigured?: unknown;
  deviceAcceptancePending?: unknown;
}

export function releaseStateMessage(release?: ReleaseState | null): string {
  if (release?.channel !== "beta") return "";
  const calls =
    release.nativeFcmConfigured === true
      ? "Сервис фоновых уведомлений настроен. Надёжность звонков при закрытом приложении ещё проверяется."
      : "Готовность звонков при закрытом приложении ещё не подтверждена.";
  // A condition that fails leaves `false` in the list, which the filter drops. A description with
  // nothing but channel "beta" therefore gives the first sentence alone.
  const sentences = [
    "Тестовая версия QUILBA.",
    release.backgroundCallsReady === false && calls,
    release.deviceAcceptancePending === true && "Проверка на телефонах продолжается.",
  ];
  return sentences.filter(Boolean).join(" ");
}

export function createReleaseNotice(release?: ReleaseState | null): HTMLElement | null {
  const message = releaseStateMessage(release);
  return message ? elementOf(html`<p class="release-state" data-release-state="1" role="status">${message}</p>`) : null;
}

/** Puts the notice first in the root, in place of an earlier one. */
export function renderReleaseState(root: Element | null | undefined, release?: ReleaseState | null): void {
  root?.querySelector("[data-release-state]")?.remove();
  const notice = createReleaseNotice(release);
  if (notice) root?.prepend(notice);
}
