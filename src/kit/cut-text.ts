/** The first `most` characters. Half an emoji is left out, at the cut and elsewhere: nothing can encode it. */
export const cutText = (text: string, most: number): string => text.slice(0, most).replace(/\p{Surrogate}/gu, "");
