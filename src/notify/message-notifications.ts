import type { App } from "../app/app";
import type { ChatList } from "../inbox/chat-list";
import { withDeadline } from "../kit/deadline";
import { createLifetime } from "../kit/lifetime";
import { recordingMark } from "../kit/media-in-use";
import { type AuthorizedTarget, notificationInboxTarget } from "../push/message-notification-route";
import { trustedWorkerMessage } from "../push/web-push-route";
import type { Conversation } from "../thread/conversation";
import { createDeferredMessage } from "./deferred-message";
import { createMessageNotificationController } from "./message-notification-controller";
import { refreshMessageNotification } from "./message-notification-refresh";
import type { PendingNotification } from "./pending-notification";

export interface MessageNotificationsOptions {
  app: App;
  pending: PendingNotification;
  conversation: Pick<Conversation, "draftSaved" | "flushThreadPosition" | "openAddress">;
  loadRows: ChatList["loadRows"];
}

/** A file that is being stored may take its time: then the user decides when to go. */
const savingMs = 3000;

/** A call that was put aside goes on beside any conversation; else it is an open dialog. */
const isBusy = () => document.hidden || document.querySelector(`dialog[open], ${recordingMark}`) !== null;

/** Waits until a conversation stands on the screen. Its history may take longer, and the next notification may come. */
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

/** From a pressed notification to its conversation, whatever the user is doing. */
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
    const find = () => notificationInboxTarget(target, state.chats);
    // the first message of somebody new is in no list yet
    if (!find()) await loadRows();
    const row = find();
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

  /** A window in the background is brought forward only after it has taken a target. */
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
