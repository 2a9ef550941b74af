/*
 * Checks the rules for choosing photos and then the photo list as a person works it, through its
 * buttons and file field. The first part is a table run directly against photoSelection; the
 * second drives one preview through reordering, removal and locking.
 */
import { expect, test, vi } from "vitest";
import { photoSelection, setupListingPhotoPreview } from "./listing-photos";

/**
 * The fixed time makes two photos of equal name, size and type count as the same one, though they
 * are separate objects.
 */
const photo = (name: string, size = 1, type = "image/jpeg") =>
  new File([new Uint8Array(size)], name, { type, lastModified: 5 });
/**
 * Names run from "0", so ten of them include a "3" that can be chosen again.
 */
const many = (count: number) => Array.from({ length: count }, (_, index) => photo(String(index)));

const unfit = "Нужны JPG, PNG или WebP до 12 МБ";
const full = "Можно добавить до 10 фотографий. Сначала удалите лишние.";
// A text as the result means a refusal with those words, a number the length of the list
// afterwards. Choosing "3" again beside ten photos adds nothing, so the limit isn't passed.
for (const [what, current, chosen, result] of [
  ["another type", [], [photo("a"), photo("b", 1, "image/gif")], unfit],
  ["too large", [photo("a")], [photo("b", 13_000_000)], unfit],
  ["eleven at once", [], many(11), full],
  ["one too many", many(10), [photo("a")], full],
  ["the same again", many(10), [photo("3")], 10],
  ["twice in one choice", [photo("a")], [photo("b"), photo("b")], 2],
] as const)
  test(`a choice is taken whole or not at all: ${what}`, () => {
    // Wrapped in a function so that toThrow can catch the refusal.
    const select = () => photoSelection(current, chosen).length;
    if (typeof result === "string") expect(select).toThrow(result);
    else expect(select()).toBe(result);
  });

test("photos are put in order and taken out, but not while they are on their way", () => {
  const field = document.createElement("input");
  field.type = "file";
  const place = document.createElement("div");
  const photos = setupListingPhotoPreview(field, place);
  const onChange = vi.fn();
  photos.subscribe(onChange);
  photos.restore([photo("a"), photo("b"), photo("c")]);
  const names = () => photos.files().map(({ name }) => name);
  const press = (label: string) => place.querySelector<HTMLButtonElement>(`[aria-label="${label}"]`)?.click();
  // Kept from before the move, to show that the card of "c" is moved and not drawn anew.
  const picture = place.querySelectorAll("img")[2];
  press("На обложку: фото 3");
  expect(names()).toEqual(["c", "a", "b"]);
  expect(place.querySelector("img")).toBe(picture);
  expect(place.querySelector("figcaption")?.textContent).toBe("Обложка");
  press("Удалить фото 2");
  expect(names()).toEqual(["c", "b"]);
  expect(place.textContent).toContain("2 из 10 фото · первое — обложка");
  // One call each for the restore, the new cover and the removal.
  expect(onChange).toHaveBeenCalledTimes(3);

  photos.lock(true);
  press("Удалить фото 1");
  // A file field takes a FileList, which a DataTransfer can supply.
  const chosen = new DataTransfer();
  chosen.items.add(photo("d"));
  field.files = chosen.files;
  field.dispatchEvent(new Event("change"));
  expect([names(), field.disabled]).toEqual([["c", "b"], true]);
});
