/*
 * Draws the choice of a post's buttons as four ticks and a list of polls, and turns the form back
 * into the same `ChannelPostActions` shape. Both directions rely on the same field names, so a
 * change in the markup needs one in the reader.
 */
import { html, type Markup } from "../kit/html";
import type { ChannelPostActions } from "../model/chat-records";

/** The fields for choosing the buttons under a post, for new posts and published ones. */

const switches = ["comments", "discuss", "question", "direct"] as const;

export interface ButtonFieldsOptions {
  actions: ChannelPostActions;
  labels: Record<(typeof switches)[number] | "poll", string>;
  polls: readonly { id: string; question: string; closed?: boolean }[];
}

/**
 * When `polls` lacks the `pollId` of the actions, no option is marked, the browser picks the first
 * one, and reading the form gives null.
 */
export const buttonFields = ({ actions, labels, polls }: ButtonFieldsOptions): Markup =>
  html`<div class="ticks">${switches.map(
    (name) =>
      html`<label><input type="checkbox" name="${name}"${actions[name] && html` checked`}><span>${labels[name]}</span></label>`,
  )}</div>
    <label>${labels.poll}<select name="pollId" autocomplete="off"><option value="">Без опроса</option>${polls.map(
      ({ id, question, closed }) =>
        html`<option value="${id}"${id === actions.pollId && html` selected`}>${question}${closed && " · завершён"}</option>`,
    )}</select></label>`;

/** Reads the fields directly, because `FormData` leaves out disabled ones. */
export function readButtonFields({ elements }: HTMLFormElement): ChannelPostActions {
  // Throws when the form has no such field, so the form must hold the markup of `buttonFields`.
  const isOn = (name: (typeof switches)[number]) => (elements.namedItem(name) as HTMLInputElement).checked;
  return {
    comments: isOn("comments"),
    discuss: isOn("discuss"),
    question: isOn("question"),
    direct: isOn("direct"),
    pollId: (elements.namedItem("pollId") as HTMLSelectElement).value || null,
  };
}
