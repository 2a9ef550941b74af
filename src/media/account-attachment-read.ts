import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { previewLimit, readPreviewBody } from "../kit/preview-body";
import { isRecord } from "../kit/records";
import { ApiError, type Fetcher } from "../kit/request-json";
import { createTickets } from "../kit/ticket";
import { responseFileName } from "../store/attachment-file-name";

/** Files of conversations are shown only to the account that the server confirms, before and after the download. */

const platformFetch: Fetcher = (url, options) => fetch(url, options);

/** The connection is to blame, not the right to see the file. */
export const isTemporarilyUnavailable = (error: unknown): boolean =>
  isRecord(error) && error.temporarilyUnavailable === true;
const unavailable = (text: string) => Object.assign(new Error(text), { temporarilyUnavailable: true });
const noAccess = "Файл недоступен или доступ к переписке закрыт";
const lostConnection = () => unavailable("Связь прервана. Подтвердите аккаунт после восстановления сети.");
const failAsLost = (): never => {
  throw lostConnection();
};

const isBusy = ({ status }: Response) => status === 429 || status >= 500;

/** A copy of the device, or a server that can't answer now, confirms nothing. */
function requireServerAnswer(response: Response): void {
  if (isSavedCopy(response) || isBusy(response))
    throw unavailable("Подтверждение аккаунта временно недоступно. Повторите проверку после восстановления связи.");
}

/** The signed-in account, fresh from the server; fails when it is not the expected one. */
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
  /** How long the line may be silent. The whole file may take minutes. */
  silenceMs?: number;
}

export async function loadAccountAttachment(
  url: string,
  { fetcher = platformFetch, limit = previewLimit, silenceMs = 20_000 }: AttachmentLoadOptions = {},
): Promise<AccountAttachment> {
  const owner = await requireAttachmentOwner(null, { fetcher });
  const load = async (signal: AbortSignal, more: () => void): Promise<AccountAttachment> => {
    const headers = { "x-quilba-account": owner };
    const options: RequestInit = { credentials: "same-origin", cache: "no-store", headers, signal };
    const response = await fetcher(url, options).catch(failAsLost);
    if (isBusy(response)) throw lostConnection();
    if (!response.ok) throw new Error(noAccess);
    const blob = await readPreviewBody(response, limit, more).catch(failAsLost);
    return { owner, blob, name: responseFileName(response), mime: response.headers.get("content-type") ?? "" };
  };
  const attachment = await withDeadline(silenceMs, load, lostConnection);
  await requireAttachmentOwner(owner, { fetcher });
  return attachment;
}

/** Whether the account may still see a file that this device has already: the server is asked for a single byte. */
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
  /** Another value stands for another file on the screen. */
  getVersion: () => unknown;
  verify?: (owner: string) => Promise<unknown>;
  onPending: () => void;
  onVerified: () => void;
  onDenied: (error: unknown) => void;
  onUnavailable?: (error: unknown) => void;
}

/** Confirms the account of an open file anew whenever the page comes back. Only the newest check speaks. */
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
    /** The outcome of a running check no longer matters. */
    invalidate: checks.expire,
    stop(): void {
      isStopped = true;
      checks.expire();
    },
  };
}
