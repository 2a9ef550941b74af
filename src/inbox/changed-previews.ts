import type { App } from "../app/app";
import { unheard } from "../kit/faults";

/**
 * A message that its author deletes for everybody, or changes, shows so in the chat list at once. The device's copy of its
 * conversation follows: without a network the old words would be there again.
 */
export function followChangedPreviews(
  { api, getOwner }: Pick<App, "api" | "getOwner">,
  isOpen: (chat: string) => boolean,
) {
  window.addEventListener("quilba-inbox-changed", ({ detail: { before, after } }) => {
    const known = new Map(before.map((row) => [row.id, row]));
    for (const { id, scope, updated, preview } of after) {
      const old = known.get(id);
      const isNew = !old || old.updated !== updated;
      // an open conversation reads it by itself
      if (isNew || old.preview === preview || isOpen(id)) continue;
      const page = new URLSearchParams({ scope, target: id, window: "1" });
      // the next preparation for offline use finds it, too
      api(`thread?${page}`, undefined, getOwner()).catch(unheard);
    }
  });
}
