const segmenter = typeof Intl.Segmenter === "function" ? new Intl.Segmenter("ru") : null;

/** A text sign by sign, as people see them: an emoji may consist of many characters. */
export const signsOf = (text: string): string[] =>
  segmenter ? Array.from(segmenter.segment(text), ({ segment }) => segment) : [...text];
