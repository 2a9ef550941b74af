import { elementOf, html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { patchList } from "../kit/keyed-list";
import { messageOf } from "../kit/records";
import { checkPhoto } from "../media/resize";
import { mostPhotos } from "../model/listing";

/** The photos of a new listing: chosen in any number of steps, put in order, shown small. */

const isSame = (one: File, other: File): boolean =>
  one.name === other.name &&
  one.size === other.size &&
  one.lastModified === other.lastModified &&
  one.type === other.type;

/**
 * The list with the chosen photos at its end. Fails with a sentence when one of them can't be taken, and then takes none.
 */
export function photoSelection(current: readonly File[], chosen: Iterable<File>): File[] {
  const photos = [...current];
  for (const file of chosen) {
    checkPhoto(file);
    if (!photos.some((photo) => isSame(photo, file))) photos.push(file);
  }
  if (photos.length > mostPhotos)
    throw new Error(`Можно добавить до ${mostPhotos} фотографий. Сначала удалите лишние.`);
  return photos;
}

interface ShownPhoto {
  id: string;
  file: File;
  url: string;
}

function photoCard({ id, url }: ShownPhoto, index: number, isLocked: boolean): Markup {
  const place = index + 1;
  const disabled = isLocked && html` disabled`;
  return html`<figure data-photo="${id}"><img src="${url}" alt="Фото ${place}"><figcaption>${index === 0 ? "Обложка" : `Фото ${place}`}</figcaption>
    <button class="icon-only" type="button" value="remove" data-icon="close" aria-label="Удалить фото ${place}"${disabled}>Удалить</button>
    ${index > 0 && html`<button class="text-button" type="button" value="cover" aria-label="На обложку: фото ${place}"${disabled}>На обложку</button>`}</figure>`;
}

const invitation = "Можно добавлять фотографии по одной или сразу несколько. Первое фото — обложка.";

/** Binds the file field of a form to the photos below it. */
export function setupListingPhotoPreview(field: HTMLInputElement, container: HTMLElement) {
  const note = elementOf(html`<p role="status"></p>`);
  const cards = elementOf(html`<div class="photo-picker"></div>`);
  container.replaceChildren(note, cards);
  const listeners = new Set<() => void>();
  let photos: ShownPhoto[] = [];
  let isLocked = false;
  const files = () => photos.map(({ file }) => file);

  function drawPhotos(refusal = ""): void {
    field.disabled = isLocked;
    note.role = refusal ? "alert" : "status";
    note.className = refusal ? "error" : "hint";
    const count = photos.length > 0 ? `${photos.length} из ${mostPhotos} фото · первое — обложка` : invitation;
    const text = refusal || count;
    // the same words again would be read aloud again
    if (note.textContent !== text) note.textContent = text;
    const places = new Map(photos.map((photo, index) => [photo, index]));
    patchList(
      cards,
      photos,
      "data-photo",
      ({ id }) => id,
      (photo) => photoCard(photo, places.get(photo) ?? 0, isLocked),
    );
  }

  /** Photos that stay keep their preview. */
  function setPhotos(next: readonly File[]): void {
    const before = photos;
    photos = next.map(
      (file) => before.find((photo) => photo.file === file) ?? { id: uuid(), file, url: URL.createObjectURL(file) },
    );
    for (const photo of before) if (!photos.includes(photo)) URL.revokeObjectURL(photo.url);
    drawPhotos();
    for (const listener of listeners) listener();
  }

  field.onchange = () => {
    const chosen = [...(field.files ?? [])];
    // otherwise the browser reports no change when the same file is chosen again
    field.value = "";
    if (isLocked || chosen.length === 0) return;
    try {
      setPhotos(photoSelection(files(), chosen));
    } catch (error) {
      drawPhotos(messageOf(error));
    }
  };

  cards.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const id = button?.closest<HTMLElement>("[data-photo]")?.dataset.photo;
    const photo = photos.find((one) => one.id === id);
    if (!button || !photo || isLocked) return;
    const others = files().filter((file) => file !== photo.file);
    setPhotos(button.value === "cover" ? [photo.file, ...others] : others);
  };

  drawPhotos();

  return {
    /** The photos in their order: the first is the cover. */
    files,

    /** Calls `listener` at every change of the list, until the function that it gives is called. */
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** Puts the photos of a draft in the place of those in the form. */
    restore: (saved: readonly File[]): void => setPhotos(photoSelection([], saved)),

    /** Nothing can be changed while the photos are sent. */
    lock(next: boolean): void {
      isLocked = next;
      drawPhotos();
    },

    dispose(): void {
      listeners.clear();
      for (const { url } of photos) URL.revokeObjectURL(url);
      photos = [];
      field.onchange = null;
    },
  };
}

export type ListingPhotos = ReturnType<typeof setupListingPhotoPreview>;
