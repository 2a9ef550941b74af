import type { Lifetime } from "../kit/lifetime";

/** Where a file is shown. */
export interface PreviewStage {
  area: HTMLElement;
  /** Writes the line of text above it; nothing once the file has gone. */
  tell: (text: string) => void;
  /** Ends when another file takes the place. */
  life: Lifetime;
}
