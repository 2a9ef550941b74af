import { reportFault } from "../kit/faults";
import { createTickets } from "../kit/ticket";
import {
  type AuthorizedTarget,
  authorizedMessageNotificationRoute,
  parseMessageNotificationRoute,
} from "../push/message-notification-route";

export interface MessageNotificationOptions {
  getOwner: () => string | null;
  /** The fragment that waits, or an empty text. */
  peek: () => string;
  /** Takes it, if it is still this one, and answers it. */
  take: (fragment: string) => string;
  /** The user is in the middle of something. */
  isBusy?: () => boolean;
  /** Saves what he leaves. False: he stays there. */
  flush?: (owner: string, isCurrent: () => boolean) => Promise<boolean>;
  /** True only when the target stands on the screen. */
  open: (target: AuthorizedTarget, owner: string, isCurrent: () => boolean) => Promise<boolean>;
  /** Offers to open it later, or takes the offer back. */
  onDeferred?: (isOffered: boolean) => void;
  onError?: (text: string) => void;
  schedule?: (work: () => void) => void;
}

export const openingFailed = "Не удалось открыть переписку. Нажмите «Открыть» для повторной попытки.";

/**
 * Opens what a pressed notification leads to: for its own account, once, and never over something that isn't finished. One
 * attempt at a time; whatever is asked for meanwhile becomes one more.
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

  /** The fragment, if it is for this account. Any other one is dropped. */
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
      // another window was faster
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
    /** True when a conversation was opened. */
    async request(): Promise<boolean> {
      isSuspended = false;
      tickets.expire();
      if (!isRunning) return attempt();
      isDue = true;
      return false;
    },

    /** The page is put away. What waits goes on waiting. */
    suspend(): void {
      isSuspended = true;
      isDue = false;
      tickets.expire();
    },
  };
}
