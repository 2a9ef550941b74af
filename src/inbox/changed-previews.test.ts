/*
 * Checks which rows of an inbox change make `followChangedPreviews` read a conversation anew.
 */
import { expect, test } from "vitest";
import type { InboxRow } from "../model/chat-records";
import { followChangedPreviews } from "./changed-previews";

test("of a conversation that isn't open, a deleted or changed last message is read at once; a new one can wait", () => {
  const read: string[] = [];
  const api = async (path: string) => void read.push(path);
  followChangedPreviews({ api, getOwner: () => "anna" }, (id) => id === "open");
  const row = (id: string, preview: string, updated = 1): InboxRow => ({
    id,
    scope: "chat",
    name: id,
    unread: 0,
    preview,
    updated,
  });
  const before = ["deleted", "same", "new", "open"].map((id) => row(id, "Код 4711"));
  const after = [
    row("deleted", "Сообщение удалено"),
    row("same", "Код 4711"),
    row("new", "Привет", 2),
    row("open", "Сообщение удалено"),
    row("first", "Здравствуйте"),
  ];
  window.dispatchEvent(new CustomEvent("quilba-inbox-changed", { detail: { before, after } }));
  // Only `deleted` passes: `same` has its old preview, `new` went from `updated` 1 to 2, `open` is
  // open, and `first` has no row in `before`. The requests start within the dispatch, so nothing
  // is awaited.
  expect(read).toEqual(["thread?scope=chat&target=deleted&window=1"]);
});
