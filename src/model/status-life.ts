const dayMs = 86_400_000;

/** For how many days a status is shown: its author chooses, and the first is the usual one. */
export const statusDays = ["1", "3"] as const;

export const statusEnd = (published: number, days: (typeof statusDays)[number] = "1"): number =>
  published + Number(days) * dayMs;

/** After this a status is gone for certain: the clocks of device and server may differ by a day. */
export const longestStatusLifeMs = 4 * dayMs;
