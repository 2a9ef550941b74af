/*
 * Builds the table through which the chat's polls, events and live locations become cards. Each
 * entry gives `cardKind` a path, a rule for announcing messages, a reader built around a type
 * guard, and a drawing function. Presses in a drawn card go back through what `draw` receives:
 * `change` for polls and events, `act` for live locations.
 */
import { onDemand } from "../kit/on-demand";
import type { CardName } from "../model/conversation-cards";
import { type CardKind, type ChatCard, cardKind } from "./chat-card";
import { type ChatEvent, isChatEvent } from "./chat-event-records";
import { announcedBy, announcesEvent } from "./chat-event-rule";
import { chatEventCard } from "./chat-event-ui";
import { type ChatPoll, isChatPoll } from "./chat-poll-records";
import { pollCard } from "./chat-poll-ui";
import { isSharing, type ShownSharing, withOwnStops } from "./live-location-records";
import { liveLocationCard, liveLocationChangesAt } from "./live-location-ui";
import { readCards } from "./read-cards";

export type CardKinds = Partial<Record<CardName, CardKind<ChatCard>>>;

/** The kinds of cards, by the names under which the history counts their revisions. */
export const cardKinds: CardKinds = {
  polls: cardKind<ChatPoll>({
    path: "chat-polls",
    announces: announcedBy("Опрос: "),
    read: readCards("chat-polls", isChatPoll),
    // The selections stand in the order of the options, so the same choice in another order makes
    // a different value.
    own: ({ closed, options }) => [closed, options.map(({ selected }) => selected)],
    draw: (poll, { change, isManager, isCurrent, draw }) =>
      pollCard(poll, {
        vote: (id, selection) => change({ action: "vote", id, selection }),
        close: (id) => change({ action: "close", id }),
        canClose: isManager,
        isCurrent,
        draw,
      }),
  }),
  events: cardKind<ChatEvent>({
    path: "chat-events",
    announces: announcesEvent,
    read: readCards("chat-events", isChatEvent),
    own: ({ cancelled, response }) => [cancelled, response],
    // An event changes by itself once, at its end. With `endsAt` 2000, a `now` of 1500 gives 2000,
    // and a `now` of 2000 gives null, as the comparison is strict.
    changesAt: ({ endsAt }, now) => (endsAt > now ? endsAt : null),
    draw: (event, { change, isManager, isCurrent, isOnline, draw }) =>
      chatEventCard(event, {
        respond: (id, status) => change({ action: "respond", id, status }),
        cancel: (id) => change({ action: "cancel", id }),
        canCancel: isManager,
        online: isOnline,
        isCurrent,
        draw,
      }),
  }),
  places: cardKind<ShownSharing>({
    path: "chat-live-locations",
    announces: announcedBy("Геопозиция в реальном времени"),
    // The guard checks the plain records first; `withOwnStops` then works on the checked list.
    read: async (...question) => withOwnStops(await readCards("chat-live-locations", isSharing)(...question)),
    // A pending stop counts like a finished one, so the value stays true when the first turns into
    // the second.
    own: ({ stopped, pendingStop = false }) => stopped || pendingStop,
    changesAt: liveLocationChangesAt,
    draw: (sharing, { app, owner, act, isCurrent, isOnline, now, draw }) =>
      liveLocationCard(sharing, {
        stop: (running) =>
          act(async () => {
            // Loaded at the press, inside the callback, so a failed import rejects the action that
            // `act` runs.
            const { liveSharingOf } = await onDemand(import("./live-sharing"));
            return liveSharingOf(app).stop(running);
          }),
        canStop: sharing.owner === owner,
        online: isOnline,
        now,
        isCurrent,
        draw,
      }),
  }),
};
