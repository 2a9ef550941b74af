import type { App } from "../app/app";
import { type AccessWatch, type ThreadAccessGuard, watchThreadViewAccess } from "../chats/thread-view-access";
import { expireThreadView } from "./expire-thread-view";

export interface GroupThreadAccessOptions {
  app: App;
  access: ThreadAccessGuard;
  /** Ends everything that the open conversation has running. */
  closeConversation: () => void;
  openChat: (id: string) => Promise<void>;
}

/**
 * Blanks the open group conversation in the moment when access to it ends, also without a network, and opens it again when
 * the server lists the group once more.
 */
export function createGroupThreadAccess({ app, access, closeConversation, openChat }: GroupThreadAccessOptions) {
  const { state, getOwner } = app;
  let watch: AccessWatch | null = null;
  /** Each opening draws a history element of its own. */
  let watched: Element | null = null;
  /** The blank screen of a group, and whether its access is open again. */
  let ended: { owner: string; group: string; history: Element; isOver: boolean; isBack: boolean } | null = null;

  /** A page of the group has come: its access is watched from now on, once for each opening. */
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

    /** What the server lists now. It may still have the group for a moment after the device has closed it. */
    followRows(owner: string, rows: readonly { id?: string }[]): void {
      if (ended?.owner !== owner) return;
      const isListed = rows.some(({ id }) => id === ended?.group);
      ended.isBack = ended.isOver && isListed;
      ended.isOver ||= !isListed;
    },

    /** True when the blank screen of a group has given way to its conversation. */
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
