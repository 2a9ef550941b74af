import { isRecord, recordsOf, textOf } from "../kit/records";

/** What people have said and done about a listing, as the server tells it to one of them. */

export interface ListingReply {
  id: string;
  author: string;
  name: string;
  price: number;
  body: string;
  status: string;
}

export interface ListingComment {
  name: string;
  body: string;
  created: number;
}

export interface ListingReview {
  author: string;
  name: string;
  rating: number;
  body: string;
  updated: number;
}

export interface ListingActivity {
  liked: boolean;
  likes: number;
  /** The listing takes no more answers, messages or calls. */
  closed: boolean;
  /** All replies for the owner of the listing, only their own for everybody else. */
  replies: readonly ListingReply[];
  comments: readonly ListingComment[];
  reviews: readonly ListingReview[];
  ratingAverage: number;
  ratingCount: number;
}

const numberOf = (value: unknown): number => (typeof value === "number" ? value : 0);

export function readActivity(reply: unknown): ListingActivity {
  if (!isRecord(reply)) throw new Error("Не удалось загрузить данные");
  const { liked, likes, closed, replies, comments, reviews, ratingAverage, ratingCount } = reply;
  const said = (row: Record<string, unknown>) => ({ name: textOf(row.name), body: textOf(row.body) });
  const by = (row: Record<string, unknown>) => ({ author: textOf(row.author), ...said(row) });
  return {
    liked: liked === true,
    likes: numberOf(likes),
    closed: closed === true,
    replies: recordsOf(replies).map((row) => ({
      id: textOf(row.id),
      ...by(row),
      price: numberOf(row.price),
      status: textOf(row.status),
    })),
    comments: recordsOf(comments).map((row) => ({ ...said(row), created: numberOf(row.created) })),
    reviews: recordsOf(reviews).map((row) => ({
      ...by(row),
      rating: numberOf(row.rating),
      updated: numberOf(row.updated),
    })),
    ratingAverage: numberOf(ratingAverage),
    ratingCount: numberOf(ratingCount),
  };
}
