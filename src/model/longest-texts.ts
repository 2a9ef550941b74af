/** The longest texts that the service takes, counted as the `maxlength` of a field counts. */

/** Wherever it is written: in a chat, a group or a topic, under a post of a channel, in answer to a call. */
export const longestMessage = 4000;

/** A message can be kept as a note, and a note be sent as a message. */
export const longestNote = longestMessage;

/** A publication in the feed, statuses among them. */
export const longestPost = 4000;

/** What somebody writes to the owner of the service. */
export const longestFeedback = 4000;
