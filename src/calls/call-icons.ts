/*
 * Draws the icon of a call as inline SVG, with the path that belongs to its mode.
 */
import { html, type Markup } from "../kit/html";
import type { CallMode } from "../model/call-records";

/** SVG paths for a viewBox of 24 × 24. */
export const callShapes: Record<CallMode, string> = {
  video: "M6 6.5h6.5a3 3 0 0 1 3 3v5a3 3 0 0 1-3 3H6a3 3 0 0 1-3-3v-5a3 3 0 0 1 3-3zM15.5 10.75l5.25-3v8.5l-5.25-3",
  audio:
    "M6.25 4.25h2.4c.4 0 .75.25.9.6l1.1 2.9c.15.4 0 .8-.3 1.05L8.9 9.95a11.5 11.5 0 0 0 5.15 5.15l1.15-1.45c.25-.3.65-.45 1.05-.3l2.9 1.1c.35.15.6.5.6.9v2.4a2 2 0 0 1-2.15 2A15.6 15.6 0 0 1 4.25 6.4a2 2 0 0 1 2-2.15z",
};

/**
 * Hidden from screen readers, so whatever shows it has to say the mode in words.
 */
export const callIcon = (mode: CallMode): Markup =>
  html`<svg class="call-icon" viewBox="0 0 24 24" aria-hidden="true"><path d="${callShapes[mode]}"/></svg>`;
