import { changesSince } from "../kit/answer-difference";
import { changedElements } from "../kit/changed-elements";
import { createLifetime } from "../kit/lifetime";
import { RecentMap } from "../kit/recent-map";
import { recordsOf } from "../kit/records";
import { createPhotoLoad, type PhotoLoad } from "./peer-photo";

export interface PeerAvatarsOptions {
  getOwner: () => string | null;
  root?: HTMLElement;
  /** Finds the elements that name a member, where others name somebody else. */
  selector?: string;
  fetcher?: typeof fetch;
  now?: () => number;
}

interface PeerPhoto extends PhotoLoad {
  /** Changes with the photo; "" says that there is none. */
  revision: string | undefined;
  isOnScreen: boolean;
  retryAt: number;
  isBusy: boolean;
  isQueued: boolean;
  /** The photo has changed while it was being loaded. */
  again: boolean;
}

const attribute = "data-peer-avatar";
const mostLoads = 4;
const mostPeers = 10_000;
const pauseMs = 60_000;
/** How long an answer holds. It can be long, because the chat list tells at once when a photo changes. */
const photoMs = 600_000;
const mostPhotos = 50;

const isShort = (value: unknown, length: number): value is string =>
  typeof value === "string" && value.length <= length;

/**
 * Lays the photo of a member over the initials wherever an element names him. Photos live only as long as their element,
 * the account and the visible page; nothing is kept on the device here.
 */
export function createPeerAvatars(options: PeerAvatarsOptions) {
  const { getOwner, root = document.body, selector = `[${attribute}]` } = options;
  const { fetcher = (...request) => fetch(...request), now = () => performance.now() } = options;
  const life = createLifetime();
  const photos = new Map<Element, PeerPhoto>();
  const revisions = new Map<string, string>();
  /** Photos by member. Somebody who stands in many places, as in a feed, is asked for once, also when he has no photo. */
  const known = new RecentMap<Blob>(mostPhotos);
  const photoless = new Set<string>();
  const queue: PeerPhoto[] = [];
  let revisionsOf: string | null = null;
  let rowsBefore: readonly unknown[] = [];
  let running = 0;
  let isLeft = false;

  const isActive = () => !life.ended && !isLeft && !document.hidden;
  const isValid = (photo: PeerPhoto) =>
    photos.get(photo.node) === photo &&
    isActive() &&
    photo.node.isConnected &&
    photo.owner === getOwner() &&
    photo.peer === photo.node.getAttribute(attribute);

  const sight = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const photo = photos.get(target);
        if (!photo) continue;
        photo.isOnScreen = isIntersecting;
        if (isIntersecting) enqueue(photo);
      }
    },
    { rootMargin: "120px" },
  );

  function forgetAnswers(): void {
    known.clear();
    photoless.clear();
  }

  function takeOwner(owner: string | null): void {
    if (owner === revisionsOf) return;
    revisions.clear();
    forgetAnswers();
    rowsBefore = [];
    revisionsOf = owner;
    startAfresh();
  }

  function dropPhoto(photo: PeerPhoto): void {
    photos.delete(photo.node);
    sight.unobserve(photo.node);
    photo.stop();
    photo.clear();
  }

  function dropAll(): void {
    for (const photo of photos.values()) dropPhoto(photo);
    queue.length = 0;
  }

  function enqueue(photo: PeerPhoto): void {
    if (photo.isBusy || photo.isQueued || !photo.isOnScreen || photo.revision === "" || photo.retryAt > now()) return;
    photo.isQueued = true;
    queue.push(photo);
    loadNext();
  }

  function loadNext(): void {
    while (running < mostLoads) {
      const photo = queue.shift();
      if (!photo) return;
      photo.isQueued = false;
      if (isValid(photo)) void loadPhoto(photo);
    }
  }

  async function loadPhoto(photo: PeerPhoto): Promise<void> {
    running += 1;
    photo.isBusy = true;
    await photo.load(() => isValid(photo));
    running -= 1;
    photo.isBusy = false;
    photo.retryAt = photo.again ? 0 : now() + pauseMs;
    if (photo.again && isValid(photo)) enqueue(photo);
    photo.again = false;
    loadNext();
  }

  function bindElement(node: HTMLElement, owner: string): void {
    const peer = node.getAttribute(attribute) ?? "";
    if (peer.length === 0 || peer.length > 200) return;
    const load = createPhotoLoad({ node, peer, owner, fetcher, known, photoless });
    const state = { isOnScreen: false, retryAt: 0, isBusy: false, isQueued: false, again: false };
    photos.set(node, Object.assign(load, state, { revision: revisions.get(peer) }));
    sight.observe(node);
  }

  /** Brings the photos of these elements up to date: they may be new, gone, or name somebody else. */
  function follow(nodes: Iterable<HTMLElement>): void {
    const owner = getOwner();
    takeOwner(owner);
    for (const node of nodes) {
      const photo = photos.get(node);
      if (photo && isValid(photo)) {
        enqueue(photo);
        continue;
      }
      if (photo) dropPhoto(photo);
      if (owner && isActive() && node.isConnected && node.matches(selector)) bindElement(node, owner);
    }
  }
  const scan = () =>
    follow([...Array.from(photos.values(), ({ node }) => node), ...root.querySelectorAll<HTMLElement>(selector)]);

  const changes = new MutationObserver((records) => follow(changedElements(records, selector)));
  changes.observe(root, { childList: true, subtree: true, attributeFilter: [attribute] });
  life.own(() => changes.disconnect());
  life.own(() => sight.disconnect());
  const timers = [setInterval(scan, pauseMs), setInterval(forgetAnswers, photoMs)];
  life.own(() => timers.forEach(clearInterval));

  /** Loads the photos of these people anew. */
  function reloadPhotos(people: ReadonlySet<string>): void {
    for (const peer of people) {
      known.delete(peer);
      photoless.delete(peer);
    }
    for (const photo of photos.values()) {
      if (!people.has(photo.peer)) continue;
      photo.revision = revisions.get(photo.peer);
      photo.stop();
      if (photo.revision === "") photo.clear();
      photo.retryAt = 0;
      if (photo.isBusy) photo.again = true;
      else enqueue(photo);
    }
  }

  function startAfresh(): void {
    dropAll();
    scan();
  }
  life.listen(document, "visibilitychange", () => {
    // what was allowed then may be closed when the reader comes back
    if (document.hidden) forgetAnswers();
    startAfresh();
  });
  life.listen(window, "storage", startAfresh);
  // no row of the chat list tells of the reader's own photo
  life.listen(window, "quilba-own-profile-updated", ({ detail }: WindowEventMap["quilba-own-profile-updated"]) => {
    if (detail.kind === "avatar") reloadPhotos(new Set([detail.owner]));
  });
  life.listen(window, "pagehide", () => {
    isLeft = true;
    dropAll();
  });
  life.listen(window, "pageshow", () => {
    isLeft = false;
    scan();
  });
  scan();

  return {
    scan,

    /** Fresh rows of the chat list say whose photo has changed. */
    refreshFromInbox(account: string, rows: readonly unknown[]): void {
      if (life.ended || !account || account !== getOwner()) return;
      takeOwner(account);
      if (rows === rowsBefore) return;
      const { fresh, stale } = changesSince(rowsBefore, rows);
      rowsBefore = rows;
      const changed = new Set<string>();
      const peers = new Set<string>();
      for (const { scope, peer, avatar_revision: revision } of recordsOf(fresh.slice(0, mostPeers))) {
        if (scope !== "chat" || !isShort(peer, 200) || !isShort(revision, 100) || !peer) continue;
        peers.add(peer);
        if (revisions.get(peer) === revision) continue;
        revisions.delete(peer);
        revisions.set(peer, revision);
        changed.add(peer);
      }
      // whoever is gone from the list may have blocked the reader, and then his photo goes, too
      for (const { scope, peer } of recordsOf(stale))
        if (scope === "chat" && isShort(peer, 200) && !peers.has(peer) && revisions.delete(peer)) changed.add(peer);
      for (const peer of revisions.keys()) {
        if (revisions.size <= mostPeers) break;
        revisions.delete(peer);
      }
      reloadPhotos(changed);
    },

    destroy(): void {
      dropAll();
      life.end();
    },
  };
}
