const dayMs = 86_400_000;

/** For how many days a status can be shown. Its author chooses; the default is the first. */
export const statusDays = ["1", "3"] as const;

export const statusEnd = (published: number, days: (typeof statusDays)[number] = "1"): number =>
  published + Number(days) * dayMs;

/** After this time any status has ended. One day more than the longest, because the device's clock may be wrong. */
export const longestStatusLifeMs = 4 * dayMs;
