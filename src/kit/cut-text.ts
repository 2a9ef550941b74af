/** The first `most` characters, without halves of emoji, on which `encodeURIComponent` would fail. */
export const cutText = (text: string, most: number): string => text.slice(0, most).replace(/\p{Surrogate}/gu, "");
