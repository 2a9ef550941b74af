import type { PublicationAudience } from "../model/publication";
import type { StatusDays } from "../model/status-life";

/** The longest part of a film that one status shows. */
export const STORY_SECONDS = 90;

/** The place of a status, and how far around it the status counts. */
export interface StoryTerritory {
  country: string;
  city: string;
  district: string;
  lat: number | null;
  lng: number | null;
  /** km */
  radius: number | null;
}

/** A part of a film, in seconds; `duration` is the length of the whole film. */
export interface StoryClip {
  start: number;
  end: number;
  duration: number;
}

/** A status saved from its form. The record never changes. */
export interface StoryDraft {
  /** Also the id of its upload and of its publication. */
  id: string;
  body: string;
  audience: PublicationAudience;
  blobPath: string | null;
  name: string;
  mime: string;
  size: number;
  clip: StoryClip | null;
  territory: StoryTerritory;
  allowComments: boolean;
  /** ms */
  created: number;
  status: "draft";
}

/** A status in the queue. Each field that is set is a step that need not be repeated. */
export interface StoryQueueEntry {
  id: string;
  draft: StoryDraft;
  duration: StatusDays;
  /** `cancelled`: the server still has to be told. */
  status: "queued" | "published" | "cancelled";
  preparedPath: string | null;
  media: string | null;
  error: string | null;
  /** ms; known once it is published. */
  expires?: number | null;
}
