import { reportFault } from "../kit/faults";
import { isLacking, mayLack } from "../kit/may-lack";
import { largestAvatar } from "../model/largest-files";

export interface PhotoLoadOptions {
  node: HTMLElement;
  peer: string;
  owner: string;
  fetcher: typeof fetch;
  /** Photos that were just loaded for other elements, by member. */
  known: Map<string, Blob>;
  /** Members who have no photo to show. */
  photoless: Set<string>;
}

const timeoutMs = 12_000;
/** Answers that mean that this account may not see a photo of that member. */
const closed = new Set([401, 403, 410]);

/** The photo of one member on one element: fetched, decoded, and only then laid over what stands there. */
export function createPhotoLoad({ node, peer, owner, fetcher, known, photoless }: PhotoLoadOptions) {
  let request: AbortController | null = null;
  let shown: HTMLImageElement | null = null;
  let shownPhoto: Blob | null = null;

  function clear(): void {
    if (!shown) return;
    URL.revokeObjectURL(shown.src);
    shown.remove();
    shown = null;
    shownPhoto = null;
  }

  async function showPhoto(photo: Blob, isCurrent: () => boolean): Promise<void> {
    const image = new Image();
    image.alt = "";
    image.setAttribute("aria-hidden", "true");
    // marks the photo, so that it stays when the initials are drawn again
    image.setAttribute("data-guest", "");
    image.src = URL.createObjectURL(photo);
    try {
      await image.decode();
      if (!isCurrent()) throw new Error("late");
    } catch (error) {
      reportFault(error);
      URL.revokeObjectURL(image.src);
      return;
    }
    clear();
    shown = image;
    shownPhoto = photo;
    node.append(image);
  }

  return {
    node,
    peer,
    owner,
    clear,
    stop: () => request?.abort(),

    /** A failure changes nothing: the initials or the old photo stay. */
    async load(isWanted: () => boolean): Promise<void> {
      if (photoless.has(peer)) return clear();
      const loaded = known.get(peer);
      if (loaded) return loaded === shownPhoto ? undefined : showPhoto(loaded, isWanted);
      const own = new AbortController();
      request = own;
      const timer = setTimeout(() => own.abort(), timeoutMs);
      const isCurrent = () => !own.signal.aborted && isWanted();
      try {
        const response = await fetcher(`/api/peer-avatar?peer=${encodeURIComponent(peer)}`, {
          headers: { "x-quilba-account": owner, ...mayLack },
          cache: "no-store",
          signal: own.signal,
        });
        if (!isCurrent()) return;
        if (isLacking(response) || closed.has(response.status)) {
          photoless.add(peer);
          return clear();
        }
        const type = response.headers.get("content-type") ?? "";
        if (!response.ok || !/^image\/(jpeg|png)(;|$)/i.test(type)) return;
        const photo = await response.blob();
        if (!isCurrent() || photo.size > largestAvatar) return;
        known.set(peer, photo);
        await showPhoto(photo, isCurrent);
      } catch (error) {
        reportFault(error);
        // no network: tried again after the pause
      } finally {
        clearTimeout(timer);
      }
    },
  };
}

export type PhotoLoad = ReturnType<typeof createPhotoLoad>;
