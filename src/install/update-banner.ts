/*
 * Keeps a card at the end of the chat list that offers a newer Android release and follows its
 * installation. Two streams feed it: `check` asks the server and passes the answer to
 * `offerRelease`, and the shell's events reach `showPhase`. They share `release`, `phase` and
 * `workingSince`, which decide whether an offer may replace the text of a phase. The installed
 * build is read from the phone again before the card is removed or a release offered, so a
 * reported phase alone never counts as an installed update. All listeners, timers and the card
 * belong to one lifetime, which `destroy` ends.
 */
import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { askDevice, isInsideApp } from "../kit/native-device";
import { isRecord, messageOf } from "../kit/records";
import { placeChatUpdateCard, styleChatUpdateCard } from "../offline/chat-update-card";
import { type MobileRelease, readOfferedRelease } from "./android-release-read";
import {
  type InstalledAndroidBuild,
  installedAndroidRelease,
  isBuildCode,
  isDemoUpdateContext,
  newerAndroidRelease,
  readyAndroidUpdate,
} from "./android-settings";
import { showAppUpdateDialog } from "./app-update-dialog";

/** In the Android app the chat list ends with a card about the next release, and about how its installation goes on. */

export interface UpdateBannerOptions {
  document?: Document;
  events?: Window;
  device?: QuilbaDevice;
  readRelease?: () => Promise<Partial<MobileRelease> | null>;
}

/**
 * `check` also resolves when reading the release fails; the error is reported and the card stays
 * as it is. After `destroy` it does nothing.
 */
export interface UpdateBanner {
  check(): Promise<void>;
  destroy(): void;
}

/** The phases during which the button is disabled. `endLostWork` ends one whose end the shell never reports. */
const working = new Map<unknown, string>([
  ["downloading", "Загружаем и проверяем обновление Android…"],
  ["installing", "Android устанавливает обновление…"],
  ["update-busy", "Обновление уже подготавливается."],
]);

/**
 * The button stays enabled during these phases, because the next step is up to the reader.
 */
const waiting = new Map<unknown, string>([
  ["verified", "Пакет QUILBA скачан и проверен. Можно установить обновление."],
  ["installer", "Подтвердите обновление в установщике Android."],
  ["confirmation-required", "Android ожидает подтверждения. Нажмите «Обновить», чтобы продолжить."],
  ["media-busy", "Завершите звонок или запись, затем нажмите «Обновить»."],
  ["install-permission", "Разрешите Android установку обновления QUILBA и вернитесь."],
  ["install-permission-denied", "Android не разрешил установку. Нажмите «Обновить», чтобы повторить."],
  ["cancelled", "Установка отменена. Обновление ещё не установлено."],
  ["deferred", "Установка отложена. Обновление ещё не установлено."],
  ["failed", "Не удалось скачать или проверить обновление. Повторите попытку."],
]);

/** The phases whose text stays when the server offers the release again. */
const lasting = new Set<unknown>([
  "downloading",
  "installing",
  "installer",
  "confirmation-required",
  "install-permission",
]);

const patienceMs = 180_000;
const pauseMs = 60_000;

/** The pages that have a card. It can't be looked for in the page, which holds it only while the chat list is shown. */
const installed = new WeakSet<Document>();

export function installUpdateBanner({
  document: page = document,
  events = window,
  device = events.QuilbaDevice,
  readRelease = readOfferedRelease,
}: UpdateBannerOptions = {}): UpdateBanner | undefined {
  // The page is marked only after all three conditions hold, so a refused call doesn't block a
  // later one.
  if (isDemoUpdateContext(events) || !isInsideApp(events, device) || installed.has(page)) return undefined;
  installed.add(page);

  const life = createLifetime();
  const card = elementOf(html`<section data-native-update-banner="1" role="status" aria-live="polite"></section>`);
  const label = elementOf(html`<small></small>`);
  const button = elementOf(html`<button></button>`) as HTMLButtonElement;
  styleChatUpdateCard(card, label, button);
  // the chat list is drawn anew under the card
  const observer = new MutationObserver(() => placeChatUpdateCard(card, page));

  let release: Partial<MobileRelease> | null = null;
  let isChecking = false;
  let phase: unknown = "";
  // Zero means that no work is running; otherwise it is the time at which the current working
  // phase was reported.
  let workingSince = 0;
  let patience: ReturnType<typeof setTimeout> | undefined;
  let acknowledged = 0;

  function showCard(text: string, isPressable = true): void {
    // a screen reader reads every change aloud
    if (label.textContent !== text) label.textContent = text;
    button.disabled = !isPressable;
    // Observing the same page again doesn't add a second observation, so this may run at every
    // change of text. The observer reacts to later changes only, hence the direct placing below.
    observer.observe(page, { childList: true, subtree: true });
    placeChatUpdateCard(card, page);
  }

  function hideCard(): void {
    // If it went on observing, the removal itself would count as a change and bring the card back.
    observer.disconnect();
    card.remove();
  }

  function endWork(): void {
    clearTimeout(patience);
    workingSince = 0;
    phase = "";
  }

  function readInstalled(): InstalledAndroidBuild {
    const build = installedAndroidRelease(device);
    const { code = 0, completedCode } = build;
    // An update counts as seen once the installed build has reached it: 342 with a completed 342
    // is acknowledged, 300 with 342 is not. `acknowledged` keeps later readings from repeating the
    // call.
    if (isBuildCode(completedCode) && code >= completedCode && completedCode !== acknowledged) {
      acknowledged = completedCode;
      askDevice(device, "acknowledgeAppUpdate", completedCode);
    }
    return build;
  }

  async function check(): Promise<void> {
    // Several events can announce one return to the page; `isChecking` lets a single read run for
    // them.
    if (isChecking || page.hidden || life.ended) return;
    isChecking = true;
    // Done before the read, so a finished update is acknowledged even without a network.
    readInstalled();
    try {
      const offered = await readRelease();
      // The banner may have been destroyed during the read, and showing the card now would start
      // the observer again.
      if (!life.ended) offerRelease(offered);
    } catch (error) {
      reportFault(error);
      // the next return to the page, or the next minute, asks again
    } finally {
      isChecking = false;
    }
  }

  function offerRelease(offered: Partial<MobileRelease> | null): void {
    // The build is read anew, since an installation may have finished while the server was
    // answering.
    const build = readInstalled();
    release = offered;
    // With nothing newer to install the card goes, whatever phase it was showing.
    if (!newerAndroidRelease(release, build)) {
      endWork();
      hideCard();
    } else if (!lasting.has(phase)) {
      const { url = "", sha256 = "", version } = release ?? {};
      const isReady = readyAndroidUpdate({ url, sha256 }, device);
      showCard(
        isReady ? `Исправление QUILBA ${version} скачано и проверено.` : `Доступно обновление QUILBA ${version}`,
      );
    }
  }

  function endLostWork(): void {
    // The patience timer does nothing on a hidden page, so `checkAgain` calls this too. Work begun
    // at 0 and looked at after 200 seconds is past the 180 and ends then.
    if (life.ended || page.hidden || workingSince === 0 || Date.now() - workingSince < patienceMs) return;
    endWork();
    const build = readInstalled();
    if (!release) return;
    if (newerAndroidRelease(release, build))
      showCard("Установка ещё не подтверждена Android. Проверьте системное окно или повторите обновление.");
    else hideCard();
  }

  function finishUpdate(): void {
    endWork();
    const build = readInstalled();
    // The phone's build decides. If it is still the old one and no completed update is reported,
    // the card says that the installation is unconfirmed.
    if (release && !newerAndroidRelease(release, build)) hideCard();
    else if (!build.completedCode) showCard("Установка ещё не подтверждена Android.");
    void check();
  }

  function showPhase({ detail }: CustomEvent<unknown>): void {
    const next = isRecord(detail) ? detail.phase : undefined;
    const text = working.get(next) ?? waiting.get(next);
    if (next === "updated") finishUpdate();
    // An unknown phase stops here and changes nothing; `updated` has no text either and is done by
    // now.
    if (!text) return;
    // This must come before the new phase is stored, because it clears `phase` along with the old
    // timer.
    endWork();
    phase = next;
    if (working.has(next)) {
      workingSince = Date.now();
      patience = setTimeout(endLostWork, patienceMs);
    }
    showCard(text, !working.has(next));
  }

  function checkAgain(): void {
    if (page.hidden) return;
    // Lost work ends first; otherwise its lasting phase would keep the coming check from offering
    // the release again.
    endLostWork();
    void check();
  }

  button.onclick = () => {
    try {
      if (release) showAppUpdateDialog(release, { events, device });
    } catch (error) {
      showCard(messageOf(error));
    }
  };
  // Once the banner ends, another one can be installed on this page.
  life.own(() => installed.delete(page));
  life.own(hideCard);
  life.own(endWork);
  life.listen(events, "quilba-update-result", showPhase);
  life.listen(events, ["online", "quilba-online", "focus"], checkAgain);
  life.listen(page, "visibilitychange", checkAgain);
  const timer = setInterval(checkAgain, pauseMs);
  life.own(() => clearInterval(timer));
  void check();
  return { check, destroy: life.end };
}
