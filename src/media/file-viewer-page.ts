import { orElse } from "../kit/faults";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { previewLimit } from "../kit/preview-body";
import { statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { createTickets, type Ticket } from "../kit/ticket";
import type { LocalLargeAttachment } from "../large-files/local-large-attachment-access";
import {
  confirmAttachmentAccess,
  createAttachmentAccessGuard,
  isTemporarilyUnavailable,
  loadAccountAttachment,
  requireAttachmentOwner,
} from "./account-attachment-read";
import { saveKeptFile } from "./kept-file-saving";
import { mostNativeBytes, supportsNativeDocumentSave } from "./native-saver";
import { saveOnPhone } from "./phone-saving";
import { readSavedChatFile, type SavedChatFile } from "./saved-chat-file";
import { createViewerStage } from "./viewer-stage";

export interface FileViewerOptions {
  /** The address of a file of a conversation. */
  source?: string | null;
  fetcher?: Fetcher;
  /** The copy that this device has of such a file. */
  readSaved?: (url: URL, owner?: string) => Promise<SavedChatFile | null>;
  /** The large file that was sent from this device. */
  openParts?: (url: URL, owner?: string) => Promise<Pick<LocalLargeAttachment, "owner" | "file"> | null>;
  device?: QuilbaDocumentSave;
  /** How long the server may take before the device's copy is shown. */
  patienceMs?: number;
}

async function openSentParts(url: URL, owner?: string): Promise<LocalLargeAttachment | null> {
  const { createLocalLargeAttachmentAccess } = await onDemand(import("../large-files/local-large-attachment-access"));
  return createLocalLargeAttachmentAccess().load(url, owner);
}

/** The most that the browser may be given from the memory of this page. */
const mostDownloadBytes = 32 * 1024 * 1024;

const ownerKey = "quilba-offline-owner";

/** Null: no file of a conversation lies there. */
function parseSource(source: string): URL | null {
  const url = URL.canParse(source, location.origin) ? new URL(source, location.origin) : null;
  return url?.origin === location.origin && url.pathname === "/api/chat-file" ? url : null;
}

/**
 * The page that shows a file. One of a conversation stays bound to the account that it was opened for: whenever the page
 * comes back, or another window changes the account, that is asked again. One that was picked on this device stays here.
 */
export function startFileViewer({
  source = new URLSearchParams(location.search).get("source"),
  fetcher,
  readSaved = readSavedChatFile,
  openParts = openSentParts,
  device = window.QuilbaDocumentSave,
  patienceMs = 1200,
}: FileViewerOptions = {}): void {
  const page = createLifetime();
  endWithPage(page);
  const stage = createViewerStage();
  page.own(stage.clear);
  const openings = createTickets();
  const url = source ? parseSource(source) : null;
  /** The network or the sign-in was missing: the next return of the page or the network asks again. */
  let isMissing = false;

  function deny(error: unknown): void {
    isMissing = isTemporarilyUnavailable(error) || statusOf(error) === 401;
    stage.deny(isTemporarilyUnavailable(error) ? new Error("Этот файл не сохранён для чтения без сети") : error);
  }

  /** The device has the file: the server only says whether it may be shown. Without an answer in time the device decides. */
  async function openCopy(opening: Ticket, address: URL, { file, owner }: SavedChatFile): Promise<void> {
    const answer = confirmAttachmentAccess(address.href, owner, { fetcher }).catch((error) => {
      if (!isTemporarilyUnavailable(error)) throw error;
    });
    await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, patienceMs))]);
    if (opening.isCurrent()) stage.open(file, owner);
    await answer;
  }

  async function download(opening: Ticket, address: URL): Promise<void> {
    const limit = supportsNativeDocumentSave(device) ? mostNativeBytes : previewLimit;
    const { owner, blob, name, mime } = await loadAccountAttachment(address.href, { fetcher, limit });
    if (!opening.isCurrent()) return;
    if (blob) stage.open(new File([blob], name, { type: mime }), owner);
    else stage.offerDownload(address, owner, name);
  }

  /** Without the server's answer the device may still have what it has sent. */
  async function offerParts(opening: Ticket, address: URL, error: unknown): Promise<void> {
    const parts = isTemporarilyUnavailable(error) && (await openParts(address));
    if (!parts) throw error;
    const { file, owner } = parts;
    const canDownload = !supportsNativeDocumentSave(device) && file.size <= mostDownloadBytes;
    if (opening.isCurrent()) stage.offerParts(file, owner, canDownload);
  }

  async function openSource(address: URL): Promise<void> {
    const opening = openings.take();
    isMissing = false;
    stage.wait();
    try {
      const copy = await readSaved(address).catch(orElse(null));
      if (copy?.file.size) await openCopy(opening, address, copy);
      else await download(opening, address).catch((error: unknown) => offerParts(opening, address, error));
    } catch (error) {
      if (opening.isCurrent()) deny(error);
    }
  }

  /** Whether the file may still be shown to this account. Without a network the device's word counts, for what it keeps. */
  async function confirm(owner: string): Promise<void> {
    try {
      await requireAttachmentOwner(owner, { fetcher });
    } catch (error) {
      if (!isTemporarilyUnavailable(error) || !url) throw error;
      const kept = stage.shown()?.parts ? await openParts(url, owner) : await readSaved(url, owner).catch(orElse(null));
      if (!kept) throw error;
    }
  }

  const guard = createAttachmentAccessGuard({
    getOwner: () => stage.shown()?.owner ?? null,
    getVersion: stage.shown,
    verify: confirm,
    onPending: stage.hide,
    onVerified: stage.reveal,
    onDenied: deny,
    onUnavailable: () =>
      stage.explainHiding(
        "Связь прервана. Файл временно скрыт. После восстановления сети проверим доступ снова; также можно вернуться в это окно.",
      ),
  });

  const check = () => void guard.check();

  function comeBack(): void {
    if (document.hidden) return;
    if (isMissing && url) void openSource(url);
    else check();
  }

  async function saveParts(isDownload = false): Promise<void> {
    const shown = stage.shown();
    if (!shown?.parts || !shown.owner) return;
    const { parts, owner, life } = shown;
    const options = { device, life, isDownload, confirm: () => confirm(owner), tell: stage.tellOf(shown) };
    await stage.whileSaving(shown, (signal) => saveKeptFile(parts, { ...options, signal }));
  }

  async function saveHere(event: Event): Promise<void> {
    const shown = stage.shown();
    if (shown?.parts) {
      event.preventDefault();
      return saveParts();
    }
    // otherwise the browser's own download goes ahead
    if (!shown?.file || shown.file.size > mostNativeBytes || !supportsNativeDocumentSave(device)) return;
    event.preventDefault();
    const { file, life, owner } = shown;
    const { save, tellOf } = stage;
    if (save.ariaBusy) return;
    save.ariaBusy = "true";
    await saveOnPhone(file, {
      device,
      life,
      confirm: async () => owner && confirm(owner),
      tell: tellOf(shown),
      onSaved: stage.offerReopening,
    });
    if (!life.ended) save.ariaBusy = null;
  }

  page.listen(stage.save, "click", saveHere);
  page.listen(stage.download, "click", () => saveParts(true));
  page.listen(stage.pick, "change", () => {
    const [file] = stage.pick.files ?? [];
    if (!file) return;
    openings.expire();
    isMissing = false;
    stage.open(file, null);
  });

  page.listen(window, "online", comeBack);
  // Back revives the page as it was
  page.listen(window, "pageshow", ({ persisted }: PageTransitionEvent) => {
    if (persisted) comeBack();
  });
  // whoever has only read in the frame of a document was here all the time
  let wasInFrame = false;
  page.listen(window, "blur", () => {
    wasInFrame = document.activeElement instanceof HTMLIFrameElement;
  });
  page.listen(window, "focus", () => {
    if (!wasInFrame) comeBack();
  });
  page.listen(document, "visibilitychange", comeBack);
  page.listen(window, "storage", ({ key }: StorageEvent) => {
    if (key === null || key === ownerKey) check();
  });
  const accounts = new BroadcastChannel(ownerKey);
  page.own(() => accounts.close());
  page.listen(accounts, "message", ({ data }: MessageEvent<unknown>) => {
    if (data !== stage.shown()?.owner) check();
  });

  if (url) void openSource(url);
  else if (source) stage.deny(new Error("Недопустимый адрес файла"));
}
