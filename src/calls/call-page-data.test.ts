/*
 * Checks the order in which lists reach the page when each first answer is a copy from the device
 * and the server is asked afterwards.
 */
import { expect, test } from "vitest";
import type { Api } from "../app/app";
import { loadCallPageData } from "./call-page-data";

test("on a slow line the server's list follows the copy of the device; without a network the copy stays", async () => {
  const api: Api = async (path, _body, _account, { serverFirst = false, onCopy } = {}) => {
    // People stays "saved" even with `serverFirst`, so its second read brings the copy again.
    const isSaved = !serverFirst || path === "people";
    if (isSaved) onCopy?.();
    const list = [isSaved ? "saved" : "fresh"];
    return path === "calls/history" ? { items: list } : list;
  };
  const shown: string[] = [];
  await loadCallPageData({
    api,
    owner: "anna",
    isCurrent: () => true,
    onData: (data, source) => void shown.push(`${source} ${data[source]}`),
  });
  const sources = ["history", "people", "book", "matches"];
  const fresh = sources.map((source) => `${source} ${source === "people" ? "saved" : "fresh"}`);
  // The loader doesn't wait for the second reads, hence the polling.
  await expect.poll(() => shown).toEqual([...sources.map((source) => `${source} saved`), ...fresh]);
});
