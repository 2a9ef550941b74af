import { supportsNativeDocumentSave } from "./native-saver";

/**
 * The Android shell has no downloads. So a link that saves a file opens the file viewer there, which checks the
 * account and hands the file to the shell.
 */

/** The page that shows a file of a conversation, given the file's address. */
export const fileViewerPage = (address: string): string => `/file-viewer.html?source=${encodeURIComponent(address)}`;

/** Null when the browser can download the file itself. */
export function nativeAttachmentViewer(
  address: string,
  origin: string,
  device: QuilbaDocumentSave | undefined,
): string | null {
  if (!supportsNativeDocumentSave(device) || !URL.canParse(address, origin)) return null;
  const url = new URL(address, origin);
  const fields = url.searchParams;
  const isFile = url.origin === origin && url.pathname === "/api/chat-file";
  const hasScope = fields.get("scope") === "chat" || fields.get("scope") === "group";
  const isOfMessage = hasScope && fields.get("target") && fields.get("message");
  if (!isFile || !(isOfMessage || fields.get("note"))) return null;
  fields.delete("download");
  return fileViewerPage(url.pathname + url.search);
}

export interface DownloadRouteOptions {
  documentObject?: Document;
  locationObject?: Pick<Location, "origin" | "assign">;
  getDevice?: () => QuilbaDocumentSave | undefined;
}

/** Returns a function that ends this. */
export function bindNativeAttachmentDownloads({
  documentObject = document,
  locationObject = location,
  getDevice = () => window.QuilbaDocumentSave,
}: DownloadRouteOptions = {}): () => void {
  function openViewer(event: MouseEvent): void {
    const link =
      event.target instanceof Element &&
      event.target.closest<HTMLAnchorElement>('a:is(.media-download, [data-msg="download"])');
    const isPlain = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.altKey;
    if (!link || event.defaultPrevented || !isPlain) return;
    const viewer = nativeAttachmentViewer(link.href, locationObject.origin, getDevice());
    if (!viewer) return;
    event.preventDefault();
    locationObject.assign(viewer);
  }
  documentObject.addEventListener("click", openViewer);
  return () => documentObject.removeEventListener("click", openViewer);
}
