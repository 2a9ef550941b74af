import type { FeedMode } from "../model/publication";
import type { FeedPost } from "./feed-post";

/** The feed screens, each with its query to the service. */

export type FeedRoute = "vb" | "feed" | "reels" | "stories" | "saved" | "myposts";

export interface FeedScreen {
  title: string;
  /** The label of the button that leads here from other feed screens, and the sign before it. */
  shortcut: string;
  sign?: string;
  /** The kind of publication that can be started on this screen. */
  kind?: FeedPost["kind"];
  /** Selects from all publications. The recommendations have no query: they are a list of their own. */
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

/** The shown part of the recommendations, remembered until the page is reloaded. */
export interface FeedPlace {
  mode: FeedMode;
  offset: number;
}
