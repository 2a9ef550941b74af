import type { CardRevisions } from "../chats/chat-records";
import type { CardKind, ChatCard } from "./chat-card";

export type CardKinds = Partial<Record<keyof CardRevisions, CardKind<ChatCard>>>;

/** What can live inside a message, by the name under which the history counts its changes. */
export const cardKinds: CardKinds = {};
