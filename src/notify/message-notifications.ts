import type { App } from "../app/app";
import type { ChatList } from "../inbox/chat-list";
import { withDeadline } from "../kit/deadline";
import { elementOf, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { recordingMark } from "../kit/media-in-use";
import { type AuthorizedTarget, notificationInboxTarget } from "../push/message-notification-route";
import { trustedWorkerMessage } from "../push/web-push-route";
import type { Conversation } from "../thread/conversation";
import { createMessageNotificationController, openingFailed } from "./message-notification-controller";
import { refreshMessageNotification } from "./message-notification-refresh";
import type { PendingNotification } from "./pending-notification";

/**
 * Makes a bar that offers to open a notification later. `open` answers whether that has worked. The returned
 * function shows or hides the bar.
 */
function createDeferredMessage(
  open: () => Promise<boolean>,
  notice: (text: string) => void,
): (isOffered: boolean) => void {
  let bar: HTMLElement | undefined;

  function createBar(): HTMLElement {
    const bar =
      elementOf(html`<section data-message-notification-pending role="status"><span>Сообщение из уведомления</span>
      <button type="button">Открыть</button><button type="button">Позже</button></section>`);
    const [now, later] = bar.getElementsByTagName("button");
    if (now)
      now.onclick = async () => {
        now.disabled = true;
        const isOpen = await open();
        now.disabled = false;
        if (!isOpen && !bar.hidden) notice(openingFailed);
      };
    if (later)
      later.onclick = () => {
        bar.hidden = true;
      };
    document.querySelector(".shell")?.prepend(bar);
    return bar;
  }

  return function showDeferredMessage(isOffered) {
    if (isOffered) bar ??= createBar();
    if (bar) bar.hidden = !isOffered;
  };
}

export interface MessageNotificationsOptions {
  app: App;
  pending: PendingNotification;
  conversation: Pick<Conversation, "draftSaved" | "flushThreadPosition" | "openAddress">;
  loadRows: ChatList["loadRows"];
}

/** How long to wait for the draft. Storing a file may take longer, and then the user decides when to leave. */
const savingMs = 3000;

/** A running call whose screen is put aside doesn't count as busy; otherwise its screen is an open dialog. */
const isBusy = () => document.hidden || document.querySelector(`dialog[open], ${recordingMark}`) !== null;

/**
 * Waits until the conversation is on the screen. It doesn't wait for the history, so that the next notification can
 * be handled.
 */
async function untilShown(chat: string, main: HTMLElement, opening: Promise<void>): Promise<void> {
  const life = createLifetime();
  const shown = new Promise<void>((resolve) => {
    const observer = new MutationObserver(() => {
      if (main.querySelector<HTMLElement>("#sendForm")?.dataset.target === chat) resolve();
    });
    observer.observe(main, { childList: true, subtree: true });
    life.own(() => observer.disconnect());
  });
  await Promise.race([opening, shown]).finally(life.end);
}

/** Opens the conversation of a pressed notification. */
export function openMessageNotifications({ app, pending, conversation, loadRows }: MessageNotificationsOptions): void {
  const { state } = app;

  async function openChat(target: AuthorizedTarget, isCurrent: () => boolean): Promise<boolean> {
    const isOpen = () => {
      const address = conversation.openAddress();
      return (
        address?.target === target.chat &&
        notificationInboxTarget(target, [{ ...address, id: address.target }]) !== null
      );
    };
    if (isOpen()) return true;
    const findRow = () => notificationInboxTarget(target, state.chats);
    // a conversation that has just begun isn't in the list yet
    if (!findRow()) await loadRows();
    const row = findRow();
    if (!row || !isCurrent()) return false;
    await untilShown(row.id, app.main, app.route("chats", { chat: row.id }));
    return isOpen();
  }

  const controller = createMessageNotificationController({
    getOwner: app.getOwner,
    ...pending,
    isBusy,
    async flush(_owner, isCurrent) {
      const { isCurrent: isHere } = app.takeTicket();
      const isSaved = await withDeadline(savingMs, conversation.draftSaved, () => new Error("too late"));
      await conversation.flushThreadPosition();
      return isSaved && isCurrent() && isHere();
    },
    async open(target, owner, isCurrent) {
      const { canOpen } = await refreshMessageNotification({ owner, isCurrent });
      if (!canOpen || !isCurrent()) return false;
      if (target.route === "chats") return openChat(target, isCurrent);
      await app.route(target.route);
      return state.route === target.route && !app.main.querySelector("#retry");
    },
    onDeferred: createDeferredMessage(() => controller.request(), app.notice),
    onError: app.notice,
  });

  /** Set when a hidden window has received a target: it is opened as soon as the window is visible. */
  let isWanted = false;
  function request(): void {
    isWanted = document.hidden;
    if (!isWanted) void controller.request();
  }

  document.addEventListener("visibilitychange", () => isWanted && request());
  window.addEventListener("quilba-message-notification", request);
  const container = navigator.serviceWorker;
  container?.addEventListener("message", (event) => {
    if (!trustedWorkerMessage(event, container.controller)) return;
    pending.hold(event.data.target);
    event.ports[0]?.postMessage({ accepted: true });
    request();
  });
  window.addEventListener("pagehide", () => {
    window.quilbaMessageNotificationReady = false;
    controller.suspend();
  });
  window.addEventListener("pageshow", ({ persisted }) => {
    if (!persisted) return;
    window.quilbaMessageNotificationReady = true;
    request();
  });
  window.quilbaMessageNotificationReady = true;
  request();
}
