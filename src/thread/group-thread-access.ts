import type { App } from "../app/app";
import { type AccessWatch, type ThreadAccessGuard, watchThreadViewAccess } from "../chats/thread-view-access";
import { recordsOf } from "../kit/records";
import { expireThreadView } from "./expire-thread-view";

export interface GroupThreadAccessOptions {
  app: App;
  access: ThreadAccessGuard;
  /** Closes the open conversation and ends everything that it has started. */
  closeConversation: () => void;
  openChat: (id: string) => Promise<void>;
}

/**
 * Blanks the open group conversation in the moment when access to it ends, also without a network, and opens it again
 * when the server lists the group once more.
 */
export function createGroupThreadAccess({ app, access, closeConversation, openChat }: GroupThreadAccessOptions) {
  const { state, getOwner } = app;
  let watch: AccessWatch | null = null;
  /** The history element of the watched opening. Each opening draws a new one. */
  let watched: Element | null = null;
  /**
   * The group whose screen was blanked. `isOver`: the server doesn't list it any more. `isBack`: it is listed again.
   */
  let ended: { owner: string; group: string; history: Element; isOver: boolean; isBack: boolean } | null = null;

  /** Begins to watch the access to a group after its first page has come, once for each opening. */
  function ensureGroupThreadAccess(owner: string, group: string): void {
    const pane = document.querySelector<HTMLElement>("#chatSpace");
    const history = pane?.querySelector("#messages");
    const isOpen = () => getOwner() === owner && state.route === "chats" && state.chat === group;
    if (!pane || !history || history === watched || !isOpen()) return;
    watch?.close();
    watched = history;
    watch = watchThreadViewAccess({
      access,
      owner,
      scope: "group",
      target: group,
      isCurrent: () => history.isConnected && isOpen(),
      onExpired() {
        closeConversation();
        expireThreadView(pane);
        ended = { owner, group, history, isOver: false, isBack: false };
      },
    });
  }

  return {
    ensureGroupThreadAccess,

    /** Checks a new chat list. It may still contain the group for a moment after the device has ended the access. */
    followRows(owner: string, rows: readonly unknown[]): void {
      if (ended?.owner !== owner) return;
      const isListed = recordsOf(rows).some(({ id }) => id === ended?.group);
      ended.isBack = ended.isOver && isListed;
      ended.isOver ||= !isListed;
    },

    /** Opens the conversation again if its group is back. Returns whether it did. */
    async reopen(): Promise<boolean> {
      if (!ended?.isBack) return false;
      const { owner, group, history } = ended;
      ended = null;
      if (!history.isConnected || getOwner() !== owner || state.route !== "chats" || state.chat !== group) return false;
      await openChat(group);
      return true;
    },
  };
}
