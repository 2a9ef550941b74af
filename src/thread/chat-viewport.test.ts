/*
 * Checks that restoring an unchanged place leaves a running smooth scroll alone, in a list of 60
 * rows with a height of 200 pixels.
 */
import { expect, test } from "vitest";
import { elementOf, html } from "../kit/html";
import { captureChatViewport, restoreChatViewport } from "./chat-viewport";

test("a poll that moves nothing does not end the smooth way to a message", async () => {
  const rows = Array.from({ length: 60 }, (_, index) => html`<p data-message-id="m${index}">${index}</p>`);
  const list = elementOf(html`<div style="height: 200px; overflow: auto">${rows}</div>`);
  document.body.replaceChildren(list);
  const wanted = list.querySelector('[data-message-id="m30"]') as HTMLElement;
  const place = captureChatViewport(list);
  wanted.scrollIntoView({ behavior: "smooth", block: "center" });
  // The place was captured before the scroll began, so the list is still there and nothing may be
  // written: setting scrollTop would stop the scroll on its way to m30.
  restoreChatViewport(list, place);
  const isInView = () => {
    const [row, frame] = [wanted.getBoundingClientRect(), list.getBoundingClientRect()];
    return row.top >= frame.top && row.bottom <= frame.bottom;
  };
  await expect.poll(isInView).toBe(true);
});
