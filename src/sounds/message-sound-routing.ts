/*
 * Compares the unread counts of two inbox states and names the sections where a conversation that
 * may sound has gained some.
 */
import { serverNow } from "../kit/server-time";
import { type InboxRow, unreadIn } from "../model/chat-records";
import { type SoundSection, soundSectionOf } from "./sound-sections";

/** Fields as the server sends them. */
type SoundRow = Pick<InboxRow, "id" | "unread" | "unread_entries" | "mute_until" | "notification_section"> & {
  scope?: string;
};

const keyOf = ({ scope = "chat", id }: SoundRow) => `${scope}:${id}`;

/** The sections with new messages. Muted conversations and the open one don't count. */
export function changedMessageSoundSections(
  before: readonly SoundRow[],
  after: readonly SoundRow[],
  now = serverNow(),
): SoundSection[] {
  const known = new Map(before.map((row) => [keyOf(row), unreadIn(row)]));
  const isNews = (row: SoundRow) => {
    const { mute_until: until = 0 } = row;
    const unread = unreadIn(row);
    // A mute of -1 has no end. Another one holds only while it is later than `now`, so a mute that
    // ends exactly now no longer silences.
    if (!Number.isSafeInteger(unread) || unread <= 0 || until === -1 || until > now) return false;
    // A conversation that is missing from `before` counts as 0, so its first unread message is
    // news.
    return unread > (known.get(keyOf(row)) ?? 0);
  };
  return [...new Set(after.filter(isNews).map(soundSectionOf))];
}
