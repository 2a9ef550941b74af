/*
 * Compares the markup of the whole page before and after an update, so any added element or
 * attribute fails.
 */
import { expect, test } from "vitest";
import { createOfflineBanner, offlineBannerText } from "./offline-banner";

test("a lost network puts no banner on the page", () => {
  const page = document.documentElement.outerHTML;
  const banner = createOfflineBanner();
  banner.update();
  expect(document.documentElement.outerHTML).toBe(page);
  expect(offlineBannerText()).toBe("");
  banner.dispose();
});
