import type { FeedPost } from "./feed-post";

/** The screens of publications, each with what it asks the service for. */

export type FeedRoute = "vb" | "feed" | "reels" | "stories" | "saved" | "myposts";

export interface FeedScreen {
  title: string;
  /** On the button that leads here from the others; a sign may stand before it. */
  shortcut: string;
  sign?: string;
  /** Of the publications that one begins to write here. */
  kind?: FeedPost["kind"];
  /** What it shows of all publications; the recommendations are a list of their own. */
  query?: Record<string, string>;
}

/** In the order of their buttons. */
export const feedScreens: Record<FeedRoute, FeedScreen> = {
  vb: { title: "Вирбала", shortcut: "Вирбала", kind: "post" },
  feed: { title: "Лента", shortcut: "Посты", kind: "post", query: { kind: "post" } },
  reels: { title: "Рилсы", shortcut: "Рилсы", kind: "reel", query: { kind: "reel" } },
  stories: { title: "Статусы", shortcut: "Сторис", kind: "story", query: { kind: "story" } },
  saved: { title: "Сохранённое", shortcut: "Сохранённое", sign: "☆", query: { kind: "post", saved: "1" } },
  myposts: {
    title: "Мои публикации",
    shortcut: "Мои публикации",
    kind: "post",
    query: { kind: "post", mine: "1" },
  },
};

export type FeedMode = "for_you" | "following" | "new";

/** Which recommendations are looked at: it holds for as long as the page does. */
export interface FeedPlace {
  mode: FeedMode;
  offset: number;
}
