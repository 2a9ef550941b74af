/*
 * Runs the draft store and the form on an offline store that is created anew for each test.
 * Several windows are played by several draft stores, or by a form and a store, on the same
 * records. What a window does depends on the text it last read, so the order of reads and writes
 * in each test is what brings about a conflict or avoids one.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { uuid } from "../kit/ids";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createSuggestionDraftStore } from "./suggestion-drafts";
import { mountSuggestionForm, suggestionEmail } from "./suggestion-form";

let store: OfflineStore;
const pair = ["draft/suggestion", "draft/suggestion-versions-v1"] as const;
const idea = (text: string) => ({ kind: "Предложение", text }) as const;

beforeEach(async () => {
  // The new name keeps the records of one test from the next.
  store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
});

async function openStore() {
  // Each draft store draws its own writer token, and so counts as another window.
  const drafts = createSuggestionDraftStore({ store, owner: "anna", epoch: store.offlineEpoch() });
  // A save or restore before the first read is refused, because there is nothing yet to compare
  // the stored text with.
  await drafts.read();
  return drafts;
}

/** A window with the form. */
function openForm(device: Pick<OfflineStore, "loadSnapshotPair" | "updateSnapshotPair" | "offlineEpoch"> = store) {
  const root = document.createElement("section");
  root.innerHTML = `<form><select name="kind"><option>Предложение</option><option>Ошибка</option><option>Другое</option></select>
    <textarea name="text"></textarea><button type="submit"></button><p role="status"></p></form>`;
  document.body.append(root);
  onTestFinished(() => root.remove());
  const links: string[] = [];
  const openEmail = (link: string) => void links.push(link);
  // Not awaited here, so a test can type while the first read is still pending. The button behind
  // the form is not in the markup above; it is looked up right after this call and must already be
  // there.
  const mounted = mountSuggestionForm({ root, owner: "anna", store: device, isCurrent: () => true, openEmail });
  const text = root.querySelector("textarea") as HTMLTextAreaElement;
  return {
    mounted,
    text,
    links,
    versions: root.querySelector("form + button") as HTMLButtonElement,
    status: () => root.querySelector("[role=status]")?.textContent,
    refusal: () => root.querySelector("[data-at-field]")?.textContent,
    send: () => root.querySelector("form")?.requestSubmit(),
    type(value: string): void {
      text.value = value;
      // Setting the value by code fires nothing, so the event is sent by hand. It bubbles to reach
      // a listener on the form too.
      text.dispatchEvent(new Event("input", { bubbles: true }));
    },
  };
}

test("two windows lose no text: the later one keeps a version, and only one", async () => {
  // Both windows read while nothing is stored, so each expects an empty draft.
  const [first, second] = [await openStore(), await openStore()];
  expect(await first.save(idea("Первый"))).toMatchObject({ conflict: false, row: { text: "Первый", copies: [] } });
  // The second window still expects nothing but finds "Первый", so its text goes among the
  // versions and the current one stays.
  expect(await second.save(idea("Втор"))).toMatchObject({ conflict: true });
  // A conflict does not change what the window expects, so this is a conflict again. Its own
  // earlier version "Втор" is replaced, which leaves one version and not two.
  const { row } = await second.save(idea("Второй"));
  expect(row).toMatchObject({ text: "Первый", copies: [{ text: "Второй" }] });

  // Restoring swaps the two texts and also updates what the second window expects. That is why its
  // next save meets no conflict.
  const restored = await second.restore(row?.copies[0]?.id ?? "", row);
  expect(restored).toMatchObject({ text: "Второй", copies: [{ text: "Первый" }] });
  expect(await second.save(idea("Второй!"))).toMatchObject({ conflict: false, row: { text: "Второй!" } });
  // The row passed here still shows "Первый" as the current text. That is checked before the id,
  // so the unknown "x" does not matter.
  await expect(first.restore("x", row)).rejects.toThrow("Черновик изменился в другом окне.");
  expect(await second.remove(restored?.copies[0]?.id ?? "")).toMatchObject({ text: "Второй!", copies: [] });
});

test("what was typed before the stored text came replaces it, and the old one is among the versions", async () => {
  await (await openStore()).save(idea("Долгое старое пожелание"));
  let release = () => {};
  // Holds back the form's first read until `release` is called. Writes are not delayed, only the
  // loading is replaced.
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  const form = openForm({
    ...store,
    async loadSnapshotPair(...asked) {
      await late;
      return store.loadSnapshotPair(...asked);
    },
  });
  form.type("Н");
  // Both inputs come before the stored text is known. The count of 1 below stands for the old text
  // alone: "Н" must not become a version.
  form.type("Новое");
  release();
  await form.mounted;
  await vi.waitFor(() => expect(form.status()).toBe("Черновик сохранён на устройстве"));
  expect(form.text.value).toBe("Новое");
  expect(form.versions.textContent).toBe("Другие версии (1)");
  // This save rests on the window's own text. If each save put the replaced text aside, the count
  // would now be 2.
  form.type("Новое пожелание");
  await vi.waitFor(() => expect(form.status()).toBe("Черновик сохранён на устройстве"));
  expect(form.versions.textContent).toBe("Другие версии (1)");

  form.versions.click();
  await vi.waitFor(() => expect(document.querySelector("dialog")?.textContent).toContain("Долгое старое пожелание"));
  document.querySelector<HTMLElement>("dialog li button")?.click();
  await vi.waitFor(() => expect(form.text.value).toBe("Долгое старое пожелание"));
  await vi.waitFor(() => expect(document.querySelector("dialog")).toBeNull());
  // The chosen version has left the list, and the text it replaced has taken its place.
  expect(await (await openStore()).inspect()).toMatchObject({ copies: [{ text: "Новое пожелание" }] });
});

test("a letter opens with theme and text, and the draft stays", async () => {
  const form = openForm();
  await form.mounted;
  // With its spaces this is 6 characters long, without them 2. The refusal shows that the spaces
  // do not count towards the 5.
  form.type("  ой  ");
  form.send();
  expect([form.refusal(), form.links]).toEqual(["Опишите пожелание: от 5 до 4000 символов", []]);
  expect(document.activeElement).toBe(form.text);
  // The "&" tests the encoding: left bare, it would cut the body off behind "Тёмная тема".
  form.type("Тёмная тема & ночь");
  form.send();
  expect(form.links).toEqual([suggestionEmail("Предложение", "Тёмная тема & ночь")]);
  const letter = new URL(form.links[0] ?? "");
  expect(letter.searchParams.get("subject")).toBe("QUILBA — Предложение");
  expect(letter.searchParams.get("body")).toBe("Тёмная тема & ночь");
  // The draft is written on its own time after typing, so the store is asked until the text is
  // there.
  await vi.waitFor(async () =>
    expect(await (await openStore()).inspect()).toMatchObject({ text: "Тёмная тема & ночь" }),
  );
});

test("a damaged draft and the 21st version are never written over", async () => {
  const versions = Array.from({ length: 20 }, (_, number) => ({
    ...idea("x"),
    id: `v${number}`,
    writer: `w${number}`,
  }));
  // Twenty versions by other writers are exactly the limit, so one more has no room.
  await store.updateSnapshotPair("anna", pair, () => [{ ...idea("Мой"), revision: "r" }, { copies: versions }]);
  const late = await openStore();
  // The text changes after `late` has read it, while the versions are passed through as they were.
  // The save below is therefore a conflict, which would need a 21st version, and it throws instead
  // of dropping one.
  await store.updateSnapshotPair("anna", pair, ([, old]) => [{ ...idea("Чужой"), revision: "s" }, old]);
  await expect(late.save(idea("Ещё"))).rejects.toThrow("Сохранено 20 отдельных версий.");

  // "Иное" is not one of the known kinds, so reading this draft fails although its text is intact.
  await store.updateSnapshotPair("anna", pair, () => [{ kind: "Иное", text: "Ценное" }, null]);
  const form = openForm();
  await form.mounted;
  expect(form.status()).toBe("Черновик не удалось восстановить. Можно написать пожелание и открыть письмо.");
  // The form stays usable, but each save reads the stored records first and fails on them before
  // anything is written.
  form.type("Новое");
  const refusal = "Сохранённый черновик повреждён. Не заменяем его автоматически. Скопируйте текст перед выходом.";
  await vi.waitFor(() => expect(form.status()).toBe(refusal));
  // Loads the raw records, since `inspect` would throw on the damaged draft.
  expect((await store.loadSnapshotPair("anna", pair))?.[0]).toMatchObject({ text: "Ценное" });
});
