/*
 * Lets a photo fail twice and follows its inline `content`, which is set while the photo is
 * missing and cleared for each new attempt.
 */
import { expect, test } from "vitest";
import { awaitPhotos } from "./late-photos";
import { createLifetime } from "./lifetime";

test("a photo that doesn't come leaves an empty place, and comes with the network", async () => {
  const life = createLifetime();
  awaitPhotos(document.body, life);
  const photo = Object.assign(new Image(), { alt: "Лодка", src: "data:image/png,none" });
  let asked = 0;
  // Observes only after `src` was first set, so it counts just the repeated attempts.
  new MutationObserver(() => {
    asked += 1;
  }).observe(photo, { attributeFilter: ["src"] });
  document.body.append(photo);
  const isEmpty = () => photo.style.content !== "";
  await expect.poll(isEmpty).toBe(true);

  dispatchEvent(new Event("quilba-online"));
  expect(isEmpty()).toBe(false);
  // it doesn't come this time either
  await expect.poll(isEmpty).toBe(true);
  expect(asked).toBe(1);

  // Without its listener the event changes nothing, and the placeholder stays.
  life.end();
  dispatchEvent(new Event("quilba-online"));
  expect(isEmpty()).toBe(true);
});
