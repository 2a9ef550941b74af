import type { Lifetime } from "../kit/lifetime";

/** The place where a file is shown. */
export interface PreviewStage {
  area: HTMLElement;
  /** Writes the line of text above the file. It does nothing once another file is shown. */
  tell: (text: string) => void;
  /** Ends when another file is shown. */
  life: Lifetime;
}
