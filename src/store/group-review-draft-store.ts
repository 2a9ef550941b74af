/*
 * Binds the text draft functions to the group review store, at import.
 */
import { createTextDraftStore as createOn } from "./draft-store";
import * as reviewStore from "./group-review-store";

export { DraftConflictError } from "./draft-store";

/**
 * The default applies only when `store` is undefined, as in the call below.
 */
export const createTextDraftStore: typeof createOn = (store = reviewStore, options) => createOn(store, options);

export const {
  inspect: inspectDraftVersions,
  read: readDraft,
  save: saveDraft,
  restore: restoreDraftVersion,
  discard: discardDraftVersion,
  sent: sentDraft,
} = createTextDraftStore();
