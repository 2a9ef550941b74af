/** A read of saved data, with the account and the epoch that it was begun under. */
export interface SavedRead {
  request: Request;
  url: URL;
  /** The name of its saved copy. */
  key: string;
  owner: string | null;
  epoch: number;
  /** Aborts when a call needs the line: what is only read ahead can wait. */
  callBegins?: AbortSignal;
}

/** Nobody waits for it: the device gets it for a time without a network. */
export const isReadAhead = ({ headers }: Request): boolean => headers.get("x-quilba-offline-prepare") === "1";

/** The conversation that a read of an account belongs to. */
export const conversationOfRead = ({ owner, epoch, url }: Pick<SavedRead, "epoch" | "url"> & { owner: string }) => ({
  owner,
  epoch,
  scope: url.searchParams.get("scope") ?? "",
  target: url.searchParams.get("target") ?? "",
});

/** The server has given what was asked for; with 304 it is what the page has already. */
export const isGranted = ({ ok, status }: Response): boolean => ok || status === 304;

/** A refusal that the device makes itself. */
export const refuse = (status: 403 | 409, error: string, code?: string): Response =>
  new Response(JSON.stringify({ error, code }), { status, headers: { "content-type": "application/json" } });
