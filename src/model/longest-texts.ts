/** The longest texts that the service takes, counted as the `maxlength` of a field counts. */

/** Any message: in a chat, a group or a topic, a post of a channel and the comments on it, a reply to a call. */
export const longestMessage = 4000;

/** The same, because a message can be saved as a note. */
export const longestNote = longestMessage;

/** A post or a status in the feed. */
export const longestPost = 4000;

/** A reply to a listing, a comment on it, a review of its seller. */
export const longestAnswer = 2000;

/** A message to the owner of the service. */
export const longestFeedback = 4000;
