/** What a publication can be, and for whom. */

export const publicationKinds = ["post", "reel", "story"] as const;
export type PublicationKind = (typeof publicationKinds)[number];

/** From the widest to the narrowest. */
export const publicationAudiences = ["all", "contacts", "contacts_except"] as const;
export type PublicationAudience = (typeof publicationAudiences)[number];

/** The author chooses one for his post, and readers those that interest them. */
export const publicationTopics = [
  "Бьюти",
  "Стиль",
  "Бизнес",
  "Образование",
  "Творчество",
  "Спорт",
  "Путешествия",
  "Автомобили",
  "Дом",
  "Другое",
] as const;

/** The feed chooses from so many of the newest publications. */
export const newestInFeed = 300;

/** The orders in which the feed can be read. */
export const feedModes = ["for_you", "following", "new"] as const;
export type FeedMode = (typeof feedModes)[number];
