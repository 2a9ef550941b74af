/*
 * Plays the life of listing drafts across several forms that share one device, each form standing
 * for a window. `openForm` builds a form, binds it with `bindMarketDraft` and waits for `opened`;
 * `type` edits and saves, `restore` takes the offered draft into the form. Further forms are then
 * opened to see what is left, so the order of opening, saving and publishing decides the result.
 * The first argument of `openForm` becomes the `requestId`, which shows whose draft came back.
 */
import { expect, test, vi } from "vitest";
import { hasUnsavedForm } from "../kit/edited-forms";
import { fill, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import { setupListingPhotoPreview } from "./listing-photos";
import { bindMarketDraft, createMarketDraftStore } from "./market-draft";

const openDevice = useDevice();

const photo = (name: string) => new File([name], name, { type: "image/png", lastModified: 5 });
/**
 * The record that holds the drafts lies under the same prefix as the photos, so it is left out
 * here.
 */
const recordsOfPhotos = async () =>
  (await openDevice().listSnapshots("anna", "market-draft/")).filter((path) => !path.endsWith("/current"));

/** The form in a window of its own. */
async function openForm(requestId: string, device: Partial<OfflineStore> = {}) {
  const place = document.createElement("div");
  document.body.append(place);
  fill(
    place,
    html`<form><input type="hidden" name="requestId" value="${requestId}"><input name="title"><textarea name="body"></textarea><select name="kind"><option>Продаю</option><option>Ищу</option></select>
      <input type="checkbox" name="audiences" value="salons"><input type="checkbox" name="audiences" value="it"><input type="checkbox" name="allow_calls" checked>
      <input name="lat" type="hidden"><input type="file" multiple><div></div></form>`,
  );
  const form = place.querySelector("form") as HTMLFormElement;
  // Each call reaches the same stored data, which is how a later form finds what an earlier one
  // saved.
  const store = openDevice();
  const writes = vi.fn();
  const drafts = createMarketDraftStore({
    ...store,
    // `device` is asked at each write, not once at the start, so a test can break the store and
    // mend it while the form is open.
    updateSnapshot: (...change) => (device.updateSnapshot ?? store.updateSnapshot)(...change),
    saveBlobSnapshot: (owner, path, ...rest) => {
      writes(path);
      return store.saveBlobSnapshot(owner, path, ...rest);
    },
  });
  const photos = setupListingPhotoPreview(
    form.querySelector("[type=file]") as HTMLInputElement,
    form.querySelector("div") as HTMLElement,
  );
  const life = createLifetime();
  life.own(photos.dispose);
  const onRestore = vi.fn();
  const isCurrent = () => !life.ended;
  const draft = bindMarketDraft({ form, photos, owner: "anna", life, isCurrent, onRestore, drafts, device: store });
  await draft.opened;
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  // The markup above has neither a status nor a button; both come from `bindMarketDraft`, so they
  // can be looked up only after the binding.
  const status = form.querySelector('[role="status"]') as HTMLElement;
  const offer = form.querySelector("button") as HTMLButtonElement;
  return {
    form,
    photos,
    draft,
    life,
    writes,
    onRestore,
    field,
    status,
    offer,
    async type(values: Record<string, string>): Promise<string> {
      for (const [name, value] of Object.entries(values)) field(name).value = value;
      // Setting `value` from script fires no event, so the form has to be told of the edit; the
      // explicit `save` then spares the test a wait.
      form.dispatchEvent(new Event("input"));
      await draft.save();
      return status.textContent;
    },
    async restore(): Promise<void> {
      offer.click();
      await vi.waitFor(() => expect(onRestore).toHaveBeenCalled());
    },
  };
}

const saved = "Черновик сохранён на этом устройстве";

test("a closed form comes back with everything, and each photo is written once", async () => {
  const first = await openForm("one");
  expect(first.offer.hidden).toBe(true);
  first.photos.restore([photo("a"), photo("b"), photo("c")]);
  for (const box of first.form.querySelectorAll<HTMLInputElement>("[name=audiences]")) box.checked = box.value === "it";
  first.field("allow_calls").checked = false;
  expect(await first.type({ title: "Стул", kind: "Ищу" })).toBe(saved);
  expect(first.writes).toHaveBeenCalledTimes(3);
  // saves of the same draft: after a pause in typing, with another order, with a photo less
  await first.type({ body: "Три ножки" });
  // c, b, a without the first leaves b and a: the order changes and c is dropped. The stored photo
  // of c must go, while the other two aren't written again, since the store knows the same `File`
  // objects by their paths.
  first.photos.restore([...first.photos.files()].reverse().slice(1));
  await first.draft.save();
  expect(first.writes).toHaveBeenCalledTimes(3);
  expect(await recordsOfPhotos()).toHaveLength(2);
  first.field("body").value = "Четыре ножки";
  first.form.dispatchEvent(new Event("input"));
  // The window ends with an edit that no save has followed yet; `Четыре ножки` must still be in
  // the draft that the next form restores.
  first.life.end();
  await first.draft.save();

  const second = await openForm("two");
  expect(second.status.textContent).toBe("Есть сохранённый черновик на этом устройстве");
  const onPlace = vi.fn();
  second.form.addEventListener("territory-restored", onPlace);
  await second.restore();
  expect(Object.fromEntries(new FormData(second.form))).toMatchObject({
    requestId: "one",
    title: "Стул",
    body: "Четыре ножки",
    kind: "Ищу",
    audiences: "it",
  });
  expect(second.field("allow_calls").checked).toBe(false);
  expect(second.photos.files().map((file) => [file.name, file.type, file.lastModified])).toEqual([
    ["b", "image/png", 5],
    ["a", "image/png", 5],
  ]);
  expect(onPlace).toHaveBeenCalled();
  await second.type({ title: "Табурет" });
  // `openPhotos` has noted the path of each restored file, so saving the draft again writes no
  // photo.
  expect(second.writes).not.toHaveBeenCalled();

  await second.draft.published();
  expect(await recordsOfPhotos()).toEqual([]);
  expect((await openForm("three")).offer.hidden).toBe(true);
});

// The second form types without restoring, so it makes a draft of its own and the offer of `Стул`
// stays. Restoring moves the form to that older draft; publishing then clears `Стул` alone, and
// `Стол` is left for the next form.
test("whoever writes something else finds the older draft again, and then the newer one", async () => {
  await (await openForm("one")).type({ title: "Стул" });
  const next = await openForm("two");
  await next.type({ title: "Стол" });
  expect(next.offer.hidden).toBe(false);
  await next.restore();
  expect([next.field("title").value, next.field("requestId").value]).toEqual(["Стул", "one"]);
  // the published draft goes, the other one stays
  await next.draft.published();
  const last = await openForm("three");
  await last.restore();
  expect([last.field("title").value, last.field("requestId").value]).toEqual(["Стол", "two"]);
  // an emptied draft is gone
  await last.type({ title: " " });
  expect((await openForm("four")).offer.hidden).toBe(true);
});

test("an abandoned listing is thrown away from the list, with its photos and after a question", async () => {
  for (const title of ["Стул", "Стол"]) {
    const form = await openForm(title);
    form.photos.restore([photo(title)]);
    await form.type({ title });
  }
  const last = await openForm("three");
  last.offer.click();
  const names = () => [...document.querySelectorAll(".versions b")].map((name) => name.textContent);
  // With two drafts the button opens a list instead of restoring at once. The newest stands first,
  // so `li:last-child` below is `Стул`.
  await vi.waitFor(() => expect(names()).toEqual(["Стол", "Стул"]));
  const press = async (answer: string) => {
    document.querySelector<HTMLElement>(".versions li:last-child [data-remove]")?.click();
    const question = await vi.waitFor(() => document.querySelector(".question") as HTMLElement);
    expect(question.textContent).toContain("Стул");
    question.querySelector<HTMLElement>(answer)?.click();
    await vi.waitFor(() => expect(document.querySelector(".question")).toBeNull());
  };
  // The secondary answer keeps the draft, the primary one deletes it.
  await press(".secondary");
  expect(names()).toEqual(["Стол", "Стул"]);
  await press(".primary");
  await vi.waitFor(() => expect(names()).toEqual(["Стол"]));
  expect(await recordsOfPhotos()).toHaveLength(1);
  document.querySelector<HTMLElement>("dialog [data-close]")?.click();
  // With a single draft left, the same button restores it directly.
  await last.restore();
  expect(last.field("title").value).toBe("Стол");
});

// Both windows restore the same draft, say r1. The first save replaces r1 with r2. The second also
// names r1, finds it gone and adds r3 beside r2. Publishing from the first window clears r2 alone,
// so r3 with its photo comes back in the fourth form.
test("two windows go on with one draft, and neither loses what was written there", async () => {
  await (await openForm("one")).type({ title: "Стул" });
  const [here, there] = [await openForm("two"), await openForm("three")];
  await here.restore();
  await there.restore();
  expect(await here.type({ title: "Стул с подушкой" })).toBe(saved);
  there.photos.restore([photo("a")]);
  expect(await there.type({ title: "Стул без подушки" })).toBe(saved);
  there.life.end();
  await here.draft.published();
  const last = await openForm("four");
  await last.restore();
  expect([last.field("title").value, last.photos.files().length]).toEqual(["Стул без подушки", 1]);
  await last.draft.published();
  expect((await openForm("five")).offer.hidden).toBe(true);
});

test("a listing that the device can't take isn't closed without a question", async () => {
  const full = async () => Promise.reject(new DOMException("", "QuotaExceededError"));
  const device = { updateSnapshot: full as OfflineStore["updateSnapshot"] };
  const form = await openForm("one", device);
  form.form.dataset.draft = "";
  await form.type({ title: "Стул" });
  // The write was refused, so the form must count as unsaved until a later save succeeds.
  expect(hasUnsavedForm(document)).toBe(true);
  // there is room again
  device.updateSnapshot = openDevice().updateSnapshot;
  expect(await form.type({ title: "Стул и стол" })).toBe(saved);
  expect(hasUnsavedForm(document)).toBe(false);

  const gone = photo("a");
  gone.arrayBuffer = () => Promise.reject(new DOMException("", "NotReadableError"));
  form.photos.restore([gone]);
  await form.draft.save();
  // An unreadable photo is enough to make the form count as unsaved again, though its text can
  // still be stored.
  expect(hasUnsavedForm(document)).toBe(true);
});

test("a lost photo costs no more than itself; what a killed page has left is removed", async () => {
  const first = await openForm("one");
  first.photos.restore([photo("a"), photo("b")]);
  await first.draft.save();
  const [lost = ""] = await recordsOfPhotos();
  await openDevice().removeSnapshot("anna", lost);
  await openDevice().saveBlobSnapshot("anna", "market-draft/killed/0", photo("x"));
  const second = await openForm("two");
  // Of the photos a, b and `killed/0`, the test removed a, and opening the form removed
  // `killed/0`, which no draft names; b remains.
  expect(await recordsOfPhotos()).toHaveLength(1);
  await second.restore();
  expect(second.status.textContent).toBe("Не удалось восстановить фото черновика");
  expect(second.photos.files().map((file) => file.name)).toEqual(["b"]);
  expect(await second.type({ title: "Стул" })).toBe(saved);
});

test("a photo that the device can't take doesn't cost the text", async () => {
  const first = await openForm("one");
  const gone = photo("a");
  gone.arrayBuffer = () => Promise.reject(new DOMException("", "NotReadableError"));
  first.photos.restore([gone, photo("b")]);
  // Saving goes on past the refused photo: the status tells of it, while the title and b are
  // stored.
  expect(await first.type({ title: "Стул" })).toBe("Не удалось сохранить фото черновика");
  const second = await openForm("two");
  await second.restore();
  expect([second.field("title").value, second.photos.files().length]).toEqual(["Стул", 1]);
});

// A chosen kind and the ticked `allow_calls` don't make a draft by themselves, so not even the
// record of drafts is written.
test("without words and photos nothing is kept", async () => {
  const first = await openForm("one");
  expect(await first.type({ kind: "Ищу" })).toBe("");
  expect(await openDevice().listSnapshots("anna", "market-draft/")).toEqual([]);
});

test("the listing that an older release has kept is offered with its photos", async () => {
  const device = openDevice();
  const path = "market-draft/r1/0";
  await device.saveBlobSnapshot("anna", path, photo("sofa.png"));
  const photos = [{ path, name: "sofa.png", lastModified: 5 }];
  const older = { revision: "r1", fields: { title: "Диван" }, photos, updated: 5 };
  // Written past `createMarketDraftStore`, as a single draft object. Its photo path has to match
  // the blob stored above, or the photo would be skipped on restoring.
  await device.saveSnapshot("anna", "market-draft/current", older);
  const form = await openForm("b");
  await form.restore();
  expect([form.field("title").value, form.photos.files().map(({ name }) => name)]).toEqual(["Диван", ["sofa.png"]]);
});
