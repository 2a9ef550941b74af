/** Where the user saves documents. */
export interface PhoneDocuments {
  /** What the user does in the system's window; null leaves it open. */
  answer: "saved" | "cancelled" | "failed" | null;
  /** Whether the phone can open what it has saved. */
  canOpen: boolean;
  saved: { name: string; type: string; bytes: Uint8Array<ArrayBuffer> }[];
  /** The names of the documents that were opened again. */
  opened: string[];
}

declare global {
  interface Phone {
    documents: PhoneDocuments;
  }
}

export function documentSaver(): void {
  const documents: PhoneDocuments = { answer: "saved", canOpen: true, saved: [], opened: [] };
  window.phone = Object.assign(window.phone ?? {}, { documents });
  // The one save in progress. The other calls must pass the id that begin returned, and a second
  // begin gets an empty string until this is null again.
  let current: { id: string; name: string; type: string; size: number; pieces: Uint8Array<ArrayBuffer>[] } | null =
    null;
  let last: { id: string; name: string } | null = null;

  async function leaveWindow(): Promise<void> {
    const { answer } = documents;
    // Without an answer the save stays in progress, so begin keeps refusing until the page cancels
    // it.
    if (!current || !answer) return;
    const { id, name, type, size, pieces } = current;
    const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer());
    current = null;
    // The pieces must add up to the size given to begin: 10 announced and 8 received turns "saved"
    // into "failed". The other answers stay as they are.
    const status = answer === "saved" && bytes.length !== size ? "failed" : answer;
    if (status === "saved") {
      documents.saved.push({ name, type, bytes });
      last = { id, name };
    }
    const detail = { id, status, canOpen: status === "saved" && documents.canOpen };
    window.dispatchEvent(new CustomEvent("quilba-document-save", { detail }));
    // the page becomes active again
    window.dispatchEvent(new Event("focus"));
  }

  window.QuilbaDocumentSave = {
    begin(name, type, size) {
      if (current) return "";
      current = { id: `save-${Math.random()}`, name, type, size, pieces: [] };
      return current.id;
    },
    append(id, piece) {
      const bytes = Uint8Array.from(atob(piece), (sign) => sign.charCodeAt(0));
      // The limit counts decoded bytes: 196,608 of them are 262,144 characters of base64. A
      // refused piece leaves the earlier ones in place.
      if (current?.id !== id || bytes.length > 196_608) return false;
      current.pieces.push(bytes);
      return true;
    },
    finish(id) {
      if (current?.id !== id) return false;
      // The outcome arrives later as an event; true only means that the id was the current one.
      setTimeout(leaveWindow, 50);
      return true;
    },
    cancel(id) {
      if (current?.id === id) current = null;
    },
    openSaved(id) {
      // Only the latest saved document can be opened, until clearSaved forgets it.
      if (last?.id !== id || !documents.canOpen) return false;
      documents.opened.push(last.name);
      return true;
    },
    clearSaved() {
      last = null;
    },
  };
}
