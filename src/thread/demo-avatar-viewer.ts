/*
 * Opens a dialog with the photo of a clicked button, provided that the photo has loaded. Two kinds
 * of lifetime carry the work: one holds the click listener until the returned function is called,
 * the other belongs to a single open photo and holds its dialog, listeners and observer. Whatever
 * closes the photo ends the second one, whose cleanup removes the dialog and gives the focus back.
 * Ending the first also ends a photo that is still open.
 */
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";

export interface AvatarViewerOptions {
  getOwner: () => string | null;
  notice: (text: string) => void;
  root?: Document | HTMLElement;
}

const viewer = html`<dialog class="photo-viewer" aria-label="Фотография собеседника">
  <img alt="Фотография собеседника"><button class="secondary" type="button">Закрыть</button>
</dialog>`;

/** Shows the photo in the head of a conversation at full size. Answers with a function that ends this. */
export function installDemoAvatarViewer({ getOwner, notice, root = document }: AvatarViewerOptions): () => void {
  const life = createLifetime();
  let open: Lifetime | null = null;
  life.own(() => open?.end());

  function showPhoto(photo: HTMLImageElement, button: HTMLButtonElement, owner: string): void {
    open?.end();
    const own = createLifetime();
    open = own;
    const dialog = elementOf(viewer) as HTMLDialogElement;
    const picture = dialog.querySelector("img");
    if (picture) picture.src = photo.src;
    document.body.append(dialog);
    own.own(() => {
      picture?.removeAttribute("src");
      dialog.remove();
      if (button.isConnected) button.focus();
    });
    // The button and the Escape key both arrive here, because each makes the dialog fire `close`.
    own.listen(dialog, "close", own.end);
    own.listen(document, "visibilitychange", () => document.hidden && own.end());
    // the photo closes with its conversation, and before another account sees it
    const changes = new MutationObserver(() => (getOwner() !== owner || !button.isConnected) && own.end());
    // The whole tree is watched, since the button also leaves the page when an element above it is
    // removed.
    changes.observe(document.documentElement, { childList: true, subtree: true });
    own.own(() => changes.disconnect());
    const close = dialog.querySelector("button");
    if (close) close.onclick = () => dialog.close();
    dialog.showModal();
    close?.focus();
  }

  life.listen(root, "click", ({ target }) => {
    const button =
      target instanceof Element && target.closest<HTMLButtonElement>(".chat-head button[data-peer-avatar]");
    if (!button) return;
    const owner = getOwner();
    const photo = button.querySelector("img");
    // `complete` is also true for an image that failed to load; its zero width gives that away.
    const isLoaded = photo?.complete && photo.naturalWidth > 0 && photo.src.startsWith("blob:");
    if (owner && photo && isLoaded) showPhoto(photo, button, owner);
    else notice("Фотография пока не загружена или недоступна.");
  });
  return life.end;
}
