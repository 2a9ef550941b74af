/** The texts of the separate profile for dating, in the order on the screen, with the most characters of each. */
export const datingFieldLengths = { name: 80, about: 1500, country: 100, city: 100 } as const;

export type DatingFields = Record<keyof typeof datingFieldLengths, string>;
