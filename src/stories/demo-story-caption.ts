import { signsOf } from "../kit/signs";

/** Breaks a text into lines of at most `width`, between words if possible. A text that is too long ends in "…". */
export function wrapStoryCaption(
  text: string,
  measure: (text: string) => number,
  width: number,
  maxLines = 5,
): string[] {
  if (!(width > 0) || !Number.isInteger(maxLines) || maxLines < 1) return [];
  const lines: string[] = [];
  let line = "";
  function closeLine(): void {
    if (line) lines.push(line);
    line = "";
  }

  for (const word of text.split(/\s+/).filter(Boolean)) {
    const longer = line ? `${line} ${word}` : word;
    if (measure(longer) <= width) {
      line = longer;
      continue;
    }
    closeLine();
    for (const sign of signsOf(word)) {
      if (line && measure(line + sign) > width) closeLine();
      line += sign;
    }
  }
  closeLine();
  if (lines.length <= maxLines) return lines;

  const last = signsOf(lines[maxLines - 1] ?? "");
  while (last.length > 0 && measure(`${last.join("")}…`) > width) last.pop();
  return [...lines.slice(0, maxLines - 1), `${last.join("")}…`];
}
