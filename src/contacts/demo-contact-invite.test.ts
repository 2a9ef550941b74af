/*
 * Runs the invitation with different outcomes of the device's share function and counts the links
 * in the page: none when sharing succeeds, is aborted or nobody waits for it, four in the fallback
 * dialog otherwise.
 */
import { afterEach, expect, test, vi } from "vitest";
import { shareQuilbaInvite } from "./demo-contact-invite";

// A dialog left in the page would add its links to the next case's count.
afterEach(() => document.querySelector("dialog")?.remove());

const fail = (name: string) => vi.fn(async () => Promise.reject(new DOMException("", name)));

test.each([
  ["no system sheet", undefined, true, 4],
  ["a sheet that is closed again", fail("AbortError"), true, 0],
  ["a sheet that does not open", fail("NotAllowedError"), true, 4],
  ["a sheet that has sent it", vi.fn(async () => undefined), true, 0],
  ["nobody there any more", undefined, false, 0],
])("with %s", async (_, share, isCurrent, links) => {
  await shareQuilbaInvite({ device: { share }, isCurrent: () => isCurrent });
  const found = [...document.querySelectorAll<HTMLAnchorElement>("dialog a")];
  expect(found).toHaveLength(links);
  for (const { href, rel } of found) {
    expect(decodeURIComponent(href)).toContain(`${location.origin}/download.html`);
    expect(rel).toBe(href.startsWith("https:") ? "noopener noreferrer" : "");
  }
});
