import type { Lifetime } from "./lifetime";

const nothing = `url("data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg"/>')}")`;

/** Shows an empty space instead of a broken image for photos that fail to load, and loads them again when online. */
export function awaitPhotos(root: Element, life: Lifetime): void {
  const missing = new Set<HTMLImageElement>();
  const note = ({ target: photo }: Event) => {
    if (!(photo instanceof HTMLImageElement)) return;
    missing.add(photo);
    photo.style.content = nothing;
  };
  life.listen(root, "error", note, { capture: true });
  life.listen(window, "quilba-online", () => {
    const photos = [...missing];
    missing.clear();
    for (const photo of photos) {
      photo.style.content = "";
      photo.setAttribute("src", photo.getAttribute("src") ?? "");
    }
  });
}
