import type { App } from "../shell/app";
import { expireThreadView } from "./expire-thread-view";
import { type AccessWatch, type ThreadAccessGuard, watchThreadViewAccess } from "./thread-view-access";

export interface GroupThreadAccessOptions {
  app: App;
  access: ThreadAccessGuard;
  /** Ends everything that the open conversation has running. */
  closeConversation: () => void;
}

/** Blanks the open group conversation in the moment when access to it ends, also without a network. */
export function createGroupThreadAccess({ app, access, closeConversation }: GroupThreadAccessOptions) {
  const { state, getOwner } = app;
  let watch: AccessWatch | null = null;
  /** Each opening draws a history element of its own. */
  let watched: Element | null = null;

  /** A page of the group has come: its access is watched from now on, once for each opening. */
  return function ensureGroupThreadAccess(owner: string, group: string): void {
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
      },
    });
  };
}
