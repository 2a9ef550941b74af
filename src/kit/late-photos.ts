import type { Lifetime } from "./lifetime";

const nothing = `url("data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg"/>')}")`;

/** A photo that the device doesn't have leaves its place empty, not torn, and is asked for again with the network. */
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
