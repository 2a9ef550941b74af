/** What becomes of somebody's offer for a listing. */

export const replyStatuses = ["pending", "selected", "completed", "declined", "withdrawn"] as const;
export type ReplyStatus = (typeof replyStatuses)[number];

interface ReplyDecision {
  by: "owner" | "author";
  from: ReplyStatus;
  to: ReplyStatus;
}

/** What the owner of the listing and the author of the reply can do, in the order of the buttons. */
export const replyDecisions = {
  select: { by: "owner", from: "pending", to: "selected" },
  decline: { by: "owner", from: "pending", to: "declined" },
  complete: { by: "owner", from: "selected", to: "completed" },
  withdraw: { by: "author", from: "pending", to: "withdrawn" },
} as const satisfies Record<string, ReplyDecision>;

export const replyActions = Object.keys(replyDecisions) as (keyof typeof replyDecisions)[];
