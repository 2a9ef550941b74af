/*
 * Mounts a list of 5000 cards in a real scroller and checks it by measured positions and by the
 * number of cards in the page. The steps share one list and one scroller, so each begins where the
 * one before has left them.
 */
import { afterEach, expect, test } from "vitest";
import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { mountNearCards } from "./near-cards";

const life = createLifetime();
const scroller = document.createElement("div");
afterEach(() => {
  life.end();
  scroller.remove();
});

test("a card far away comes into view, and most others stay out of the page", async () => {
  scroller.style.cssText = "height: 300px; overflow: auto";
  const root = document.createElement("div");
  scroller.append(root);
  // Heights repeat after 7 cards and a block holds 12, so blocks differ too: the first is 705px,
  // the second 765px. A place reckoned from one block's height is therefore only near the right
  // one.
  document.body.append(scroller);
  // no two neighbours are equally high
  const items = Array.from({ length: 5000 }, (_, index) => ({ id: `m${index}`, height: 20 + (index % 7) * 15 }));
  const list = mountNearCards<(typeof items)[number]>({
    root,
    scroller,
    life,
    attribute: "data-id",
    key: ({ id }) => id,
    card: ({ id, height }) => html`<p data-id="${id}" style="margin: 0; height: ${height}px">${id}</p>`,
  });
  list.set(items);
  for (const index of [4999, 2500, 0]) {
    list.reveal(items[index] as (typeof items)[number]);
    const card = root.querySelector(`[data-id=m${index}]`)?.getBoundingClientRect();
    const view = scroller.getBoundingClientRect();
    expect([index, card && card.top >= view.top - 1 && card.bottom <= view.bottom + 1]).toEqual([index, true]);
    expect(root.querySelectorAll("p").length).toBeLessThan(100);
  }

  // what a search finds begins at its top, whoever is typing sees it at once, and the rest follows
  list.reveal(items[2500] as (typeof items)[number]);
  list.set(items.slice(4960), { isOther: true });
  expect([scroller.scrollTop, root.querySelector("p")?.textContent]).toEqual([0, "m4960"]);
  list.set(items.slice(4980), { isOther: true });
  // Twenty cards were found, but at first only those that fit the view are drawn. After the pause
  // the first block is filled to 12, which is high enough to keep the second out.
  expect(root.querySelectorAll("p").length).toBeLessThan(12);
  await expect.poll(() => root.querySelectorAll("p").length).toBe(12);
});
