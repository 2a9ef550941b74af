import type { App } from "../app/app";
import { unheard } from "../kit/faults";

/**
 * A row whose text changes without a new message tells that its last message was changed or deleted. Reads that conversation
 * anew, so that the copy on the device doesn't bring the old words back without a network.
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
      // an open conversation reads the change by itself
      if (isNew || old.preview === preview || isOpen(id)) continue;
      const page = new URLSearchParams({ scope, target: id, window: "1" });
      // a failure does no harm: the next preparation for offline use reads it, too
      api(`thread?${page}`, undefined, getOwner()).catch(unheard);
    }
  });
}
