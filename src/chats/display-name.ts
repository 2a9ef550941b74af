import type { InboxRow } from "../model/chat-records";
import { memberName } from "../model/person";

/** The name that this device knows somebody by, else the fallback. */
export type PeerName = (peer: string, fallback: string) => string;

let peerName: PeerName = (_, fallback) => fallback;

/** Inside the Android app the phone's own book has names for some of the peers. */
export function namePeersBy(name: PeerName): void {
  peerName = name;
}

/** The name that this device knows a conversation by. Somebody without a profile has no name yet. */
export function displayChatName({ scope, peer, name, nickname }: InboxRow): string {
  const known = memberName(name || nickname);
  return scope === "chat" && peer ? peerName(peer, known) : known;
}
