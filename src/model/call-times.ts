/** When page and service take a call for over, in ms. */

/** A page that hasn't reached the other side by then gives up and says so. */
export const connectingMs = 60_000;

/** A call that still rings then was missed: its page is gone, or the service can't hear it. */
export const longestRingMs = connectingMs + 5000;

/** How long a page goes on with a call while the service doesn't answer. */
export const outageMs = 15_000;

/** How long the devices in a call may stay silent, because a hidden page can sleep for a minute. */
export const forgottenMs = 120_000;

/** How long the invitation to add video to a call stays open. */
export const videoQuestionMs = 30_000;
