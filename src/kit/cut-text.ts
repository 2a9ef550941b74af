/**
 * The first `most` characters, without halves of emoji: the cut can leave one, and `encodeURIComponent` fails on it.
 */
export const cutText = (text: string, most: number): string => text.slice(0, most).replace(/\p{Surrogate}/gu, "");
