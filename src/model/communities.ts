/** What groups, forums and channels can be, and what belongs to them. */

export const groupFormats = ["Чат", "Форум", "Канал"] as const;
export type GroupFormat = (typeof groupFormats)[number];

/** Whoever wants to join a closed one has to ask. */
export const groupAccesses = ["open", "closed"] as const;
export type GroupAccess = (typeof groupAccesses)[number];

/** What has become of a wish to join. */
export const memberships = ["accepted", "pending", "rejected"] as const;
export type Membership = (typeof memberships)[number];

/** What readers write under a post of a channel. */
export const postLanes = ["comments", "discussion", "questions"] as const;
export type PostLane = (typeof postLanes)[number];

export const topicKinds = ["materials", "discussion"] as const;
export type TopicKind = (typeof topicKinds)[number];
