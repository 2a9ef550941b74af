/*
 * Imports files that fail in three ways, and expects `onDemand` to tell an outdated page from a
 * lost connection.
 */
import { expect, test } from "vitest";
import { onDemand } from "./on-demand";

const tooOld = "Эта страница устарела. Обновите её.";
const noLine = "Не удалось связаться с сервером. Проверьте интернет и повторите.";

// This module exports no `$1`, so the first import ends in a SyntaxError, which needs no HEAD
// request.
test.each<[string, string, string]>([
  [
    "of the next build, which needs more than this page has",
    `data:text/javascript,import{$1}from"${import.meta.url}"`,
    tooOld,
  ],
  ["that the next build doesn't have", `${location.origin}/no-such-part.js`, tooOld],
  ["that is lost on its way", "http://127.0.0.1:9/part.js", noLine],
])("a file %s", async (_, address, sentence) => {
  await expect(onDemand(import(/* @vite-ignore */ address))).rejects.toThrow(sentence);
});
