import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import { ApiError, type Fetcher } from "../kit/request-json";
import { createTickets } from "../kit/ticket";
import { responseFileName } from "../store/attachment-file-name";
import { previewLimit, readPreviewBody } from "./preview-body";

/** Shows files of conversations only to an account that the server confirms before and after the download. */

const platformFetch: Fetcher = (url, options) => fetch(url, options);

/** The connection has failed. This says nothing about the right to see the file. */
export const isTemporarilyUnavailable = (error: unknown): boolean =>
  isRecord(error) && error.temporarilyUnavailable === true;
const unavailable = (text: string) => Object.assign(new Error(text), { temporarilyUnavailable: true });
const noAccess = "Файл недоступен или доступ к переписке закрыт";
const lostConnection = () => unavailable("Связь прервана. Подтвердите аккаунт после восстановления сети.");
const failAsLost = (): never => {
  throw lostConnection();
};

const isBusy = ({ status }: Response) => status === 429 || status >= 500;

/** Fails for an answer that confirms nothing: the device's own copy, or a server that is unavailable now. */
function requireServerAnswer(response: Response): void {
  if (isSavedCopy(response) || isBusy(response))
    throw unavailable("Подтверждение аккаунта временно недоступно. Повторите проверку после восстановления связи.");
}

/** Reads the signed-in account from the server; fails when it isn't the expected one. */
export async function requireAttachmentOwner(
  expected: string | null,
  { fetcher = platformFetch }: { fetcher?: Fetcher } = {},
): Promise<string> {
  const signal = AbortSignal.timeout(8_000);
  const options: RequestInit = { credentials: "same-origin", cache: "no-store", headers: networkFirst, signal };
  const response = await fetcher("/api/me", options).catch(failAsLost);
  requireServerAnswer(response);
  if (!response.ok) throw new ApiError("Подключитесь и подтвердите аккаунт перед открытием файла", response.status);
  const account: unknown = await response.json().catch((error: unknown) => {
    throw error instanceof SyntaxError ? error : lostConnection();
  });
  const id = isRecord(account) ? account.id : null;
  if (typeof id !== "string" || !id || (expected && id !== expected)) {
    throw new Error("Аккаунт изменился. Откройте файл заново из своей переписки.");
  }
  return id;
}

export interface AccountAttachment {
  owner: string;
  /** Null when the file is larger than the limit. */
  blob: Blob | null;
  name: string;
  mime: string;
}

export interface AttachmentLoadOptions {
  fetcher?: Fetcher;
  limit?: number;
  /** How long the connection may be silent. The whole file may take minutes. */
  silenceMs?: number;
}

export async function loadAccountAttachment(
  url: string,
  { fetcher = platformFetch, limit = previewLimit, silenceMs = 20_000 }: AttachmentLoadOptions = {},
): Promise<AccountAttachment> {
  const owner = await requireAttachmentOwner(null, { fetcher });
  const loadFile = async (signal: AbortSignal, more: () => void): Promise<AccountAttachment> => {
    const headers = { "x-quilba-account": owner };
    const options: RequestInit = { credentials: "same-origin", cache: "no-store", headers, signal };
    const response = await fetcher(url, options).catch(failAsLost);
    if (isBusy(response)) throw lostConnection();
    if (!response.ok) throw new Error(noAccess);
    const blob = await readPreviewBody(response, limit, more).catch(failAsLost);
    return { owner, blob, name: responseFileName(response), mime: response.headers.get("content-type") ?? "" };
  };
  const attachment = await withDeadline(silenceMs, loadFile, lostConnection);
  await requireAttachmentOwner(owner, { fetcher });
  return attachment;
}

/**
 * Checks whether the account may still see a file that this device already has. It asks the server for a single
 * byte.
 */
export async function confirmAttachmentAccess(
  url: string,
  owner: string,
  { fetcher = platformFetch }: { fetcher?: Fetcher } = {},
): Promise<void> {
  await requireAttachmentOwner(owner, { fetcher });
  const headers = { "x-quilba-account": owner, range: "bytes=0-0" };
  const signal = AbortSignal.timeout(8_000);
  const options: RequestInit = { credentials: "same-origin", cache: "no-store", headers, signal };
  const response = await fetcher(url, options).catch(failAsLost);
  response.body?.cancel().catch(unheard);
  requireServerAnswer(response);
  if (!response.ok) throw new Error(noAccess);
}

export interface AttachmentAccessGuardOptions {
  getOwner: () => string | null;
  /** Changes with each file that is shown. */
  getVersion: () => unknown;
  verify?: (owner: string) => Promise<unknown>;
  onPending: () => void;
  onVerified: () => void;
  onDenied: (error: unknown) => void;
  onUnavailable?: (error: unknown) => void;
}

/** Confirms the account of an open file again whenever the page comes back. Only the newest check has an effect. */
export function createAttachmentAccessGuard({
  getOwner,
  getVersion,
  verify = requireAttachmentOwner,
  onPending,
  onVerified,
  onDenied,
  onUnavailable = onDenied,
}: AttachmentAccessGuardOptions) {
  const checks = createTickets();
  let isStopped = false;

  return {
    async check(): Promise<void> {
      const owner = getOwner();
      const version = getVersion();
      const check = checks.take();
      if (isStopped || !owner) return;
      const isCurrent = () => check.isCurrent() && getOwner() === owner && getVersion() === version;
      onPending();
      try {
        await verify(owner);
      } catch (error) {
        if (!isCurrent()) return;
        if (isTemporarilyUnavailable(error)) onUnavailable(error);
        else onDenied(error);
        return;
      }
      if (isCurrent()) onVerified();
    },
    /** Ignores the outcome of a running check. */
    invalidate: checks.expire,
    stop(): void {
      isStopped = true;
      checks.expire();
    },
  };
}
