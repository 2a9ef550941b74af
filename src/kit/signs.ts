const segmenter = typeof Intl.Segmenter === "function" ? new Intl.Segmenter("ru") : null;

/** Splits a text into visible signs. An emoji is one sign, but may have many characters. */
export const signsOf = (text: string): string[] =>
  segmenter ? Array.from(segmenter.segment(text), ({ segment }) => segment) : [...text];
