import { isRecord } from "../kit/records";
import type { PublicationAudience, PublicationKind } from "../model/publication";

/** A publication as its readers get it: a post, a reel or a status. */
export interface FeedPost {
  id: string;
  /** The author's account id. */
  author: string;
  /** ms */
  created: number;
  kind: PublicationKind;
  body: string;
  name?: string;
  city?: string;
  topic?: string;
  /** Why the post was recommended. */
  reason?: string;
  following?: boolean;
  /** The id of the uploaded file. */
  media?: string | null;
  media_mime?: string;
  audience?: PublicationAudience;
  /** ms; only statuses expire. */
  expires?: number | null;
  likes?: number;
  liked?: boolean;
  comments?: number;
  saved?: boolean;
  pinned?: boolean | 0 | 1;
  /** The publication that this one reposts. */
  shared_id?: string | null;
  /** The author takes personal messages. */
  allow_messages?: boolean;
  allow_comments?: boolean;
  /** The titles of the author's folders that keep this status beyond its end. */
  folders?: string[];
  deleted?: boolean;
}

/** The body of POST `posts`. `client_id` becomes the id. */
export interface PostCreateRequest {
  kind: FeedPost["kind"];
  client_id: string;
  body: string;
  audience: string;
  topic?: string;
  /** Days; only statuses have it. */
  duration?: string | number;
  allow_comments: boolean;
  media: string | null;
  country: string;
  city: string;
  district: string;
  lat: number | null;
  lng: number | null;
  radius?: number | null;
}

const isPost = (value: unknown): value is FeedPost =>
  isRecord(value) && [value.id, value.author, value.body].every((field) => typeof field === "string") && !value.deleted;

export const readPosts = (reply: unknown): FeedPost[] => (Array.isArray(reply) ? reply.filter(isPost) : []);

/** Whether the publication shows a video rather than a photo. */
export const isVideo = ({ kind, media_mime }: Pick<FeedPost, "kind" | "media_mime">): boolean =>
  kind === "reel" || media_mime?.startsWith("video/") === true;

export const mediaAddress = (media: string): string => `/api/files/${encodeURIComponent(media)}`;
