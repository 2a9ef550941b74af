import { orElse } from "../kit/faults";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { pause } from "../kit/pause";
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
import { previewLimit } from "./preview-body";
import { readSavedChatFile, type SavedChatFile } from "./saved-chat-file";
import { createViewerStage } from "./viewer-stage";

export interface FileViewerOptions {
  /** The address of a file in a conversation. */
  source?: string | null;
  fetcher?: Fetcher;
  /** Reads the copy of the file that this device keeps. */
  readSaved?: (url: URL, owner?: string) => Promise<SavedChatFile | null>;
  /** Reads a large file that was sent from this device. */
  openParts?: (url: URL, owner?: string) => Promise<Pick<LocalLargeAttachment, "owner" | "file"> | null>;
  device?: QuilbaDocumentSave;
  /** How long to wait for the server before the device's copy is shown. */
  patienceMs?: number;
}

async function openSentParts(url: URL, owner?: string): Promise<LocalLargeAttachment | null> {
  const { createLocalLargeAttachmentAccess } = await onDemand(import("../large-files/local-large-attachment-access"));
  return createLocalLargeAttachmentAccess().load(url, owner);
}

/** The largest file that is put together in memory for a download. */
const mostDownloadBytes = 32 * 1024 * 1024;

const ownerKey = "quilba-offline-owner";

/** Null when the address isn't that of a file in a conversation. */
function parseSource(source: string): URL | null {
  const url = URL.canParse(source, location.origin) ? new URL(source, location.origin) : null;
  return url?.origin === location.origin && url.pathname === "/api/chat-file" ? url : null;
}

/**
 * The page that shows a file. A file from a conversation belongs to the account for which it was opened: the page
 * checks that again whenever it comes back or another window changes the account. A file that the user picks on this
 * device is never sent anywhere.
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
  /**
   * The file couldn't be opened without network or sign-in, so it is tried again when the page or the network comes
   * back.
   */
  let isMissing = false;

  function deny(error: unknown): void {
    isMissing = isTemporarilyUnavailable(error) || statusOf(error) === 401;
    stage.deny(isTemporarilyUnavailable(error) ? new Error("Этот файл не сохранён для чтения без сети") : error);
  }

  /**
   * Opens the copy on the device after asking the server whether it may be shown. If the server doesn't answer in
   * time, the copy is shown.
   */
  async function openCopy(opening: Ticket, address: URL, { file, owner }: SavedChatFile): Promise<void> {
    const answer = confirmAttachmentAccess(address.href, owner, { fetcher }).catch((error) => {
      if (!isTemporarilyUnavailable(error)) throw error;
    });
    await Promise.race([answer, pause(patienceMs)]);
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

  /** When the server can't answer, offers the parts of a large file that was sent from this device. */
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

  /**
   * Checks whether this account may still see the file. Without a network, a copy that the device keeps for the
   * account is enough.
   */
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

  const checkAccess = () => void guard.check();

  function comeBack(): void {
    if (document.hidden) return;
    if (isMissing && url) void openSource(url);
    else checkAccess();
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
    // without the shell, the browser's own download continues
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
  // Back can revive the page in its old state
  page.listen(window, "pageshow", ({ persisted }) => {
    if (persisted) comeBack();
  });
  // leaving the frame of a document also fires "focus", though the user was on the page all the time
  let wasInFrame = false;
  page.listen(window, "blur", () => {
    wasInFrame = document.activeElement instanceof HTMLIFrameElement;
  });
  page.listen(window, "focus", () => {
    if (!wasInFrame) comeBack();
  });
  page.listen(document, "visibilitychange", comeBack);
  page.listen(window, "storage", ({ key }) => {
    if (key === null || key === ownerKey) checkAccess();
  });
  const accounts = new BroadcastChannel(ownerKey);
  page.own(() => accounts.close());
  page.listen(accounts, "message", ({ data }) => {
    if (data !== stage.shown()?.owner) checkAccess();
  });

  if (url) void openSource(url);
  else if (source) stage.deny(new Error("Недопустимый адрес файла"));
}
