import type { InboxRow } from "../model/chat-records";

/** The name that this device knows somebody by, else the fallback. */
export type PeerName = (peer: string, fallback: string) => string;

let peerName: PeerName = (_, fallback) => fallback;

/** Inside the Android app the phone's own book has names for some of the peers. */
export function namePeersBy(name: PeerName): void {
  peerName = name;
}

/** The name that this device knows a conversation by. */
export const displayChatName = ({ scope, peer, name }: InboxRow): string =>
  scope === "chat" && peer ? peerName(peer, name) : name;
