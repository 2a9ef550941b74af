import { startFileViewer } from "./file-viewer-page";

startFileViewer();

/** A file of a conversation opens in a window that was made for it. Its history begins here, and the app waits behind. */
function leave(): void {
  if (history.length === 1 && location.search) window.close();
  // not every browser lets a page close its window
  if (!window.closed) location.assign("/app");
}

window.quilbaBack = async () => leave();
document.querySelector<HTMLAnchorElement>('.top > [href="/app"]')?.addEventListener("click", (event) => {
  event.preventDefault();
  leave();
});
