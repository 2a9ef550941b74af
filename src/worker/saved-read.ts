/** A read of saved data, with the account and the epoch that it was begun under. */
export interface SavedRead {
  request: Request;
  url: URL;
  /** The name of its saved copy. */
  key: string;
  owner: string | null;
  epoch: number;
  /** Aborts when a call needs the line: a read ahead stops then. */
  callBegins?: AbortSignal;
}

/** Whether the preparation for offline use asks: then no user waits for the answer. */
export const isReadAhead = ({ headers }: Request): boolean => headers.get("x-quilba-offline-prepare") === "1";

/** The conversation that a read of an account belongs to. */
export const conversationOfRead = ({ owner, epoch, url }: Pick<SavedRead, "epoch" | "url"> & { owner: string }) => ({
  owner,
  epoch,
  scope: url.searchParams.get("scope") ?? "",
  target: url.searchParams.get("target") ?? "",
});

/** Whether the server has allowed the read. With 304 the page has the answer already. */
export const isGranted = ({ ok, status }: Response): boolean => ok || status === 304;

/** A refusal by the device itself, in the form of the server's. */
export const refuse = (status: 403 | 409, error: string, code?: string): Response =>
  new Response(JSON.stringify({ error, code }), { status, headers: { "content-type": "application/json" } });
