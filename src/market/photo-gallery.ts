/*
 * Lets a strip of photos be paged by scrolling, by arrow keys or by two buttons with a counter
 * between them. Keys and buttons only start a smooth scroll; the scroll events that follow find
 * the nearest photo and update the counter and the buttons, so these also stay right when a finger
 * moves the strip.
 */
import { elementOf, html } from "../kit/html";

/** Turns a row of photos into a gallery: one photo at a time, moved by finger, by key and by the buttons below it. */
export function mountPhotoGallery(strip: HTMLElement): void {
  const photos = [...strip.children] as HTMLElement[];
  const steps = elementOf(
    html`<div class="photo-steps"><button class="icon-only" type="button" data-icon="back" aria-label="Предыдущее фото">‹</button><span aria-live="polite"></span><button class="icon-only" type="button" data-icon="next" aria-label="Следующее фото">›</button></div>`,
  );
  const [back, counter, next] = steps.children as unknown as [HTMLButtonElement, HTMLElement, HTMLButtonElement];
  // No photo has this index, so the first `showPosition` fills in the counter.
  let index = -1;
  /** The photo that the strip is moving to: a second press counts from there. */
  let wanted: number | null = null;

  // Measured from the first photo, which makes it comparable with `scrollLeft`.
  const leftOf = (photo: HTMLElement | undefined): number => (photo?.offsetLeft ?? 0) - (photos[0]?.offsetLeft ?? 0);

  function showPosition(): void {
    const away = photos.map((photo) => Math.abs(leftOf(photo) - strip.scrollLeft));
    const nearest = away.indexOf(Math.min(...away));
    if (nearest === wanted) wanted = null;
    if (nearest === index) return;
    index = nearest;
    counter.textContent = `${index + 1} / ${photos.length}`;
    back.disabled = index === 0;
    next.disabled = index === photos.length - 1;
  }

  function moveBy(by: number): void {
    // Two quick presses at the first of five photos give 1 and then 2, though `index` may still be
    // 0. The ends are clamped.
    wanted = Math.min(Math.max((wanted ?? index) + by, 0), photos.length - 1);
    strip.scrollTo({ left: leftOf(photos[wanted]), behavior: "smooth" });
  }

  strip.tabIndex = 0;
  strip.role = "group";
  strip.ariaLabel = "Фотографии объявления";
  strip.addEventListener("scroll", showPosition, { passive: true });
  for (const event of ["pointerdown", "wheel"])
    strip.addEventListener(
      event,
      () => {
        // The reader has taken over the movement: the next press counts from the photo in view.
        wanted = null;
      },
      { passive: true },
    );
  strip.onkeydown = (event) => {
    // Other keys give undefined and keep their usual effect.
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!by) return;
    event.preventDefault();
    moveBy(by);
  };
  back.onclick = () => moveBy(-1);
  next.onclick = () => moveBy(1);
  strip.after(steps);
  showPosition();
}
