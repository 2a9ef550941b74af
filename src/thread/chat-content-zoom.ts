/*
 * Turns a two-finger gesture in the open conversation into a scale, kept as a custom property on
 * the message list. A touchstart records the state in which the gesture begins, each touchmove
 * computes scale and offset from that record, and the end of a touch drops it. Since moves don't
 * build on one another, rounding errors can't add up.
 */
import { createLifetime } from "../kit/lifetime";

/** Lets the user enlarge the messages of the open conversation with two fingers. */

const property = "--chat-content-zoom";

/** The new scale of the messages, between 1 and 2. */
export const chatZoomScale = (start: number, distance: number, startDistance: number): number =>
  Math.min(2, Math.max(1, (start * distance) / startDistance));

/**
 * The state at the start of a gesture. The distance is at least 1, because the scale is divided by
 * it.
 */
interface Pinch {
  list: HTMLElement;
  distance: number;
  zoom: number;
  scrollTop: number;
}

/**
 * With fewer than two touches the distance is 0, which start refuses.
 */
function distanceOf({ touches: [one, other] }: TouchEvent): number {
  return one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) : 0;
}

/** Returns a function that ends this. */
export function bindChatContentZoom({ document: page = document }: { document?: Document } = {}): () => void {
  let pinch: Pinch | null = null;

  function start(event: TouchEvent): void {
    const touched = event.target instanceof Element ? event.target : null;
    const pane = touched?.closest(".messenger.open .chat-space");
    if (!pane || event.touches.length !== 2) return;
    // Comes before the checks below, so that two fingers on the form don't zoom the whole page
    // either.
    event.preventDefault();
    const list = pane.querySelector<HTMLElement>("#messages");
    const distance = distanceOf(event);
    pinch = null;
    if (!list?.contains(touched) || distance < 1) return;
    const zoom = Number.parseFloat(list.style.getPropertyValue(property)) || 1;
    pinch = { list, distance, zoom, scrollTop: list.scrollTop };
  }

  function move(event: TouchEvent): void {
    if (!pinch || event.touches.length !== 2) return;
    event.preventDefault();
    const { list, distance, zoom, scrollTop } = pinch;
    // The list may have been replaced by another conversation during the gesture.
    if (!list.isConnected) {
      pinch = null;
      return;
    }
    const scale = chatZoomScale(zoom, distanceOf(event), distance);
    list.style.setProperty(property, String(scale));
    // With zoom 1, offset 300 and scale 1.5 this gives 450, so the same messages stay at the upper
    // edge.
    list.scrollTop = (scrollTop * scale) / zoom;
  }

  const end = () => {
    pinch = null;
  };

  const life = createLifetime();
  // A passive listener can't prevent the default, and browsers may treat touch listeners on a
  // document as passive unless told otherwise.
  life.listen(page, "touchstart", start, { passive: false });
  life.listen(page, "touchmove", move, { passive: false });
  life.listen(page, ["touchend", "touchcancel"], end);
  return life.end;
}
