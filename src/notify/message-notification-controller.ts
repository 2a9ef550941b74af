import { reportFault } from "../kit/faults";
import { createTickets } from "../kit/ticket";
import {
  type AuthorizedTarget,
  authorizedMessageNotificationRoute,
  parseMessageNotificationRoute,
} from "../push/message-notification-route";

export interface MessageNotificationOptions {
  getOwner: () => string | null;
  /** The fragment that is waiting, or an empty text. */
  peek: () => string;
  /** Removes the fragment and returns it, if it is still the one that is waiting. */
  take: (fragment: string) => string;
  /** Whether the user is in the middle of something. */
  isBusy?: () => boolean;
  /** Saves the user's work before leaving the screen. Answers false when the user has to stay there. */
  flush?: (owner: string, isCurrent: () => boolean) => Promise<boolean>;
  /** Answers true only when the target is on the screen. */
  open: (target: AuthorizedTarget, owner: string, isCurrent: () => boolean) => Promise<boolean>;
  /** Offers to open the notification later, or withdraws the offer. */
  onDeferred?: (isOffered: boolean) => void;
  onError?: (text: string) => void;
  schedule?: (work: () => void) => void;
}

export const openingFailed = "Не удалось открыть переписку. Нажмите «Открыть» для повторной попытки.";

/**
 * Opens the target of a pressed notification: only for the right account, only once, and never while the user is
 * busy. One attempt runs at a time; requests during it cause one more.
 */
export function createMessageNotificationController({
  getOwner,
  peek,
  take,
  isBusy = () => false,
  flush = async () => true,
  open,
  onDeferred = () => undefined,
  onError = () => undefined,
  schedule = queueMicrotask,
}: MessageNotificationOptions) {
  const tickets = createTickets(getOwner);
  let isSuspended = false;
  let isRunning = false;
  let isDue = false;

  /** The waiting fragment, if it is for this account. One for another account is dropped. */
  function readPending(owner: string): { fragment: string; target: AuthorizedTarget } | null {
    const fragment = peek();
    const target = authorizedMessageNotificationRoute(fragment, owner);
    if (target) return { fragment, target };
    onDeferred(false);
    if (fragment) take(fragment);
    if (parseMessageNotificationRoute(fragment)) onError("Уведомление относится к другому аккаунту.");
    return null;
  }

  async function openPending(owner: string, fragment: string, target: AuthorizedTarget): Promise<boolean> {
    const { isCurrent } = tickets.take();
    const defer = () => {
      onDeferred(true);
      return false;
    };
    try {
      if (!(await flush(owner, isCurrent))) return defer();
      if (!isCurrent()) {
        isDue = getOwner() === owner;
        return false;
      }
      if (isBusy() || peek() !== fragment) return defer();
      const isOpen = await open(target, owner, isCurrent);
      if (!isCurrent()) return false;
      if (!isOpen) return defer();
      // another window has taken it first
      if (take(fragment) !== fragment) {
        isDue = true;
        return false;
      }
      onDeferred(false);
      return true;
    } catch (error) {
      reportFault(error);
      if (!isCurrent()) return false;
      onError(openingFailed);
      return defer();
    }
  }

  async function attempt(): Promise<boolean> {
    const owner = getOwner();
    if (isSuspended || isRunning || !owner) return false;
    let pending: ReturnType<typeof readPending>;
    try {
      pending = readPending(owner);
    } catch (error) {
      reportFault(error);
      onError("Не удалось прочитать уведомление.");
      return false;
    }
    if (!pending) return false;
    if (isBusy()) {
      onDeferred(true);
      return false;
    }
    isRunning = true;
    try {
      return await openPending(owner, pending.fragment, pending.target);
    } finally {
      isRunning = false;
      if (isDue && !isSuspended) schedule(attempt);
      isDue = false;
    }
  }

  return {
    /** Answers true when a conversation was opened. */
    async request(): Promise<boolean> {
      isSuspended = false;
      tickets.expire();
      if (!isRunning) return attempt();
      isDue = true;
      return false;
    },

    /** Stops the current attempt because the page is hidden. The notification keeps waiting. */
    suspend(): void {
      isSuspended = true;
      isDue = false;
      tickets.expire();
    },
  };
}
