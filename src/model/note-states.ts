/** Where a note can lie. */
export const noteStates = ["active", "archive", "trash"] as const;
export type NoteState = (typeof noteStates)[number];
