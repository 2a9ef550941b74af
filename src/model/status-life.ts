import { counted } from "../kit/formats";

const dayMs = 86_400_000;

/** For how many days a status can be shown. Its author chooses; the default is the first. */
export const statusDays = [1, 3] as const;
export type StatusDays = (typeof statusDays)[number];

/** "24 часа" */
export const statusHours = (days: StatusDays = statusDays[0]): string => counted(days * 24, ["час", "часа", "часов"]);

/** Reads the choice from a form, a request or a record. */
export const readStatusDays = (value: unknown): StatusDays | undefined =>
  statusDays.find((days) => String(days) === String(value));

export const statusEnd = (published: number, days: StatusDays = statusDays[0]): number => published + days * dayMs;

/** After this time any status has ended. One day more than the longest, because the device's clock may be wrong. */
export const longestStatusLifeMs = (Math.max(...statusDays) + 1) * dayMs;

/** How many statuses one can publish within 24 hours. */
export const mostStatusesADay = 5;
