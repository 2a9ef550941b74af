/*
 * Opens the panel of a channel's post when one of its buttons is pressed, and leads from there to
 * the personal chat with its author. Owner and channel are taken at the press and passed on, so a
 * later change of the open chat doesn't alter what the panel shows.
 */
import type { App } from "../app/app";
import { findMemberChat } from "../contacts/member-chat";
import { mountChannelPostActions } from "./channel-post-panel";
import { openChatPanel } from "./chat-panel";

export function openSection(app: App) {
  const { state, api, getOwner, notice, route } = app;

  /** Opens the panel of a post in the open channel, with the view that the pressed button names. */
  async function openChannelPublication(post: string, action: string): Promise<void> {
    const owner = getOwner();
    const channel = state.chats.find(({ id }) => id === state.chat);
    const isShown = state.messages.some(({ id, deleted }) => id === post && !deleted);
    // A post that is deleted or not among the loaded messages, or a chat that isn't a channel,
    // makes the press do nothing.
    if (!owner || channel?.scope !== "group" || channel.format !== "Канал" || !isShown) return;
    const { id: group, name } = channel;
    const panel = openChatPanel(app, { title: "Публикация канала", owner, chat: group });
    panel.root.id = "channelPostPanel";
    await mountChannelPostActions({
      panel,
      api,
      notice,
      address: { group, post },
      initialAction: action,
      async onDirect({ peer, source }) {
        const chat = await findMemberChat({ api, owner }, peer, { context: `По публикации канала ${name}` });
        // Whoever closed the panel during the search isn't moved to another chat.
        if (!panel.isCurrent()) return;
        panel.close();
        // Set before the route, so the chats open with this one chosen.
        state.chat = chat;
        await route("chats");
        // The route takes time too; the notice would be wrong after a switch of account or chat.
        if (getOwner() === owner && state.chat === chat)
          notice(`Личная переписка с автором. Публикация: ${source.message}`);
      },
    });
  }

  return {
    actions: {
      channelPublication: (post: string, { dataset }: HTMLElement) =>
        openChannelPublication(post, dataset.channelAction ?? ""),
    },
  };
}
