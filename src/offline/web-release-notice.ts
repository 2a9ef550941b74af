import { askOverPort } from "../kit/ask-over-port";
import { elementOf, html } from "../kit/html";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { followWorker, requestActivation, shellActivationIdle } from "../worker/shell-activation";
import { placeChatUpdateCard, styleChatUpdateCard } from "./chat-update-card";

/** The first release that is offered by this notice. */
const firstOfferedCode = 305;

const isCode = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/** The release code of a worker; null when it doesn't answer. */
export async function readWorkerRelease(worker: ServiceWorker | null): Promise<number | null> {
  if (!worker) return null;
  const reply = await askOverPort(worker, { type: "quilba-release-version" }, 700);
  return isRecord(reply) && isCode(reply.versionCode) ? reply.versionCode : null;
}

/**
 * Whether a reload would lose text or interrupt writing. Text in the message field is saved, and counts only while it
 * has the focus.
 */
export function isWriting(page: Document): boolean {
  const fields = page.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>("input, textarea");
  return [...fields].some(
    (field) => field === page.activeElement || (field.id !== "messageInput" && field.value !== field.defaultValue),
  );
}

export interface ReleaseNoticeOptions {
  document?: Document;
  events?: Window;
  navigator?: { serviceWorker: ServiceWorkerContainer };
  readVersion?: (worker: ServiceWorker | null) => Promise<number | null>;
  isIdle?: () => boolean;
  reload?: () => void;
  /** How long to wait before the next try of a reload that would disturb the user. */
  patienceMs?: number;
}

export interface ReleaseNotice {
  refresh(): Promise<void>;
  close(): void;
}

const notices = new WeakMap<ServiceWorkerRegistration, ReleaseNotice>();

/** Offers a newer release that waits, and reloads the page once the release that the user asked for has taken over. */
export function watchWebReleaseNotice(
  registration: ServiceWorkerRegistration,
  {
    document: page = document,
    events = window,
    navigator: { serviceWorker } = navigator,
    readVersion = readWorkerRelease,
    isIdle = shellActivationIdle,
    reload = () => events.location.reload(),
    patienceMs = 5000,
  }: ReleaseNoticeOptions = {},
): ReleaseNotice | null {
  const known = notices.get(registration);
  if (known) return known;
  if (events.QuilbaDevice || !serviceWorker.controller) return null;

  const life = createLifetime();
  const tickets = createTickets();
  const followed = new WeakSet<ServiceWorker>();
  const card = elementOf(html`<section data-web-release-notice="305" role="status"></section>`);
  const label = elementOf(html`<small></small>`);
  const button = elementOf(html`<button></button>`) as HTMLButtonElement;
  styleChatUpdateCard(card, label, button);
  const place = () => placeChatUpdateCard(card, page);
  const observer = new MutationObserver(place);

  let offered: { worker: ServiceWorker; code: number } | null = null;
  let requestedCode: number | null = null;
  let later: ReturnType<typeof setTimeout> | undefined;

  function hideCard(): void {
    offered = null;
    observer.disconnect();
    card.remove();
  }

  function offerRelease(worker: ServiceWorker, code: number): void {
    if (!offered) {
      label.textContent = "Доступно обновление QUILBA 3.0.";
      // the chat list under the card is drawn anew, which removes the card
      observer.observe(page, { childList: true, subtree: true });
      place();
    }
    offered = { worker, code };
  }

  async function refresh(): Promise<void> {
    const ticket = tickets.take();
    const isStale = () => life.ended || !ticket.isCurrent();
    clearTimeout(later);
    const currentCode = await readVersion(serviceWorker.controller);
    if (isStale()) return;
    if (requestedCode !== null && currentCode !== null && currentCode >= requestedCode) {
      hideCard();
      if (isIdle() && !isWriting(page)) {
        requestedCode = null;
        reload();
      } else later = setTimeout(refresh, patienceMs);
      return;
    }
    const worker = registration.waiting ?? registration.installing;
    if (!worker || !["installed", "installing"].includes(worker.state)) return hideCard();
    const code = await readVersion(worker);
    if (isStale()) return;
    if (currentCode !== null && code !== null && code >= firstOfferedCode && code > currentCode)
      offerRelease(worker, code);
    else hideCard();
  }

  function followInstalling(): void {
    const worker = registration.installing;
    if (!worker || followed.has(worker)) return;
    followed.add(worker);
    life.own(followWorker(worker, refresh));
  }

  button.onclick = () => {
    const { waiting } = registration;
    if (!isIdle()) label.textContent = "Для обновления завершите звонок и сохраните выбранные файлы.";
    else if (offered && waiting?.state === "installed" && waiting === offered.worker) {
      requestedCode = offered.code;
      requestActivation(waiting);
      label.textContent = "Обновление готово. Если открыты другие вкладки QUILBA, закройте их.";
    }
  };

  const notice = { refresh, close: life.end };
  notices.set(registration, notice);
  life.own(() => notices.delete(registration));
  life.own(hideCard);
  life.own(() => clearTimeout(later));
  life.listen(registration, "updatefound", followInstalling);
  life.listen(serviceWorker, "controllerchange", refresh);
  life.listen(events, "pageshow", ({ persisted }) => {
    if (!persisted) return;
    // a release may have been installed while the browser kept the page for Back
    followInstalling();
    void refresh();
  });
  endWithPage(life, events);
  followInstalling();
  void refresh();
  return notice;
}
