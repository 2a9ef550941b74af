/*
 * Runs the draft binding in real forms against a test device, and checks what becomes of a text
 * between typing and queueing. The tests open one or two forms over the same stored drafts, type
 * into them, and look at the stored bodies or at what `flush` returns. Saving after a key press
 * goes on in the background, so the stored state is polled, while `flush` and `acknowledge` are
 * awaited. The token links the two calls: `flush` gives it out with the text, and `acknowledge`
 * takes both back to remove the draft.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { fill, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { fillDevice, useDevice } from "../store/store-testing";
import { bindNoteDraft } from "./note-draft-binding";
import { createNoteDrafts } from "./note-drafts";
import type { Note } from "./note-records";

const openDevice = useDevice();

/** The form of a note, new in the topic "home" if it isn't given, in a window of its own. */
function openForm(note: Partial<Note> | null = null) {
  const place = document.createElement("div");
  document.body.append(place);
  fill(
    place,
    html`<form><select name="notebook"><option value="home" selected></option></select><textarea name="body">${note?.body}</textarea>
      <input type="checkbox" name="pinned"${note?.pinned && html` checked`}><input type="checkbox" name="calendar"><input type="datetime-local" name="due"></form>`,
  );
  const form = place.querySelector("form") as HTMLFormElement;
  const field = form.querySelector("textarea") as HTMLTextAreaElement;
  const life = createLifetime();
  const store = openDevice();
  const binding = bindNoteDraft({
    form,
    owner: "anna",
    note: note as Note | null,
    notebook: "home",
    getOwner: () => "anna",
    life,
    drafts: createNoteDrafts(store),
    device: store,
  });
  // The markup above has no button or `small` of its own: the binding puts both in, so they can be
  // looked up only after it has run.
  const restore = form.querySelector("button") as HTMLButtonElement;
  const status = () => form.querySelector("small")?.textContent;
  return {
    binding,
    field,
    restore,
    status,
    close: life.end,
    // Setting `value` from a script fires no event, so the input event is sent by hand; it bubbles
    // to reach listeners on the form.
    type(text: string): void {
      field.value = text;
      field.dispatchEvent(new Event("input", { bubbles: true }));
    },
    hasOffer: () => vi.waitFor(() => expect([restore.hidden, status()]).toEqual([false, offer])),
  };
}

const offer = "Есть сохранённый черновик";
/**
 * Reads the stored bodies past the forms. Without an id the key is `new/home`, with "n1" it is
 * `existing/n1`.
 */
const bodies = async (id: string | null = null) =>
  (await createNoteDrafts(openDevice()).read("anna", { id, notebook: "home" })).map(({ value }) => value.body);

test("a device without room gives what is sent a token, at each press the same, and says that it keeps nothing", async () => {
  const { binding, type, status } = openForm();
  type("Купить");
  // The first version must be on the device before that fills up, or there would be no older one
  // for the end of the test.
  await vi.waitFor(async () => expect(await bodies()).toEqual(["Купить"]));
  const clearUp = fillDevice();
  // Frees the room even when an expectation below fails.
  onTestFinished(clearUp);
  type("Купить соль");
  await vi.waitFor(() => expect(status()).toContain("На устройстве закончилось место"));
  const first = await binding.flush();
  expect([first.value.body, await binding.flush()]).toEqual(["Купить соль", first]);
  type("Купить хлеб");
  expect((await binding.flush()).token).not.toBe(first.token);
  clearUp();
  // the older version of what has arrived goes with it
  expect(await binding.acknowledge(await binding.flush())).toBe(true);
  expect(await bodies()).toEqual([]);
});

test("what was typed last is kept by a form that closes at once, and offered to the next one", async () => {
  const first = openForm();
  first.type("Купить соль");
  // Closes without waiting, so the save has to outlive the form.
  first.close();
  await vi.waitFor(async () => expect(await bodies()).toEqual(["Купить соль"]));

  const second = openForm();
  await second.hasOffer();
  // whoever goes on typing loses neither text
  second.type("Позвонить");
  // The new text gets an entry beside the old one, and the newer stands first.
  await vi.waitFor(async () => expect(await bodies()).toEqual(["Позвонить", "Купить соль"]));
  await second.hasOffer();
  // Restoring swaps the texts: the one in the form becomes the offer, so a second click brings it
  // back.
  second.restore.click();
  await vi.waitFor(() => expect(second.field.value).toBe("Купить соль"));
  await second.hasOffer();
  second.restore.click();
  await vi.waitFor(() => expect(second.field.value).toBe("Позвонить"));

  // A body that is blank once trimmed isn't worth keeping, so this form's draft goes and the other
  // stays.
  second.type(" ");
  await vi.waitFor(async () => expect(await bodies()).toEqual(["Купить соль"]));
});

test("two windows that write in one topic save both texts, and what is saved leaves", async () => {
  // Both forms open before anything is stored, so neither starts with an offer.
  const [one, other] = [openForm(), openForm()];
  one.type("Соль");
  await vi.waitFor(async () => expect(await bodies()).toEqual(["Соль"]));
  other.type("Перец");
  await vi.waitFor(async () => expect(await bodies()).toHaveLength(2));
  const saved = await one.binding.flush();
  expect(saved.value.body).toBe("Соль");
  // With no key in between, `flush` returns the very same object.
  expect(await one.binding.flush()).toBe(saved);
  expect(await one.binding.acknowledge(saved)).toBe(true);
  expect(await bodies()).toEqual(["Перец"]);
  // a letter that came since is no part of it
  const early = await other.binding.flush();
  // `acknowledge` compares the flushed value with the fields: "Перец" against "Перец и мёд"
  // differs, so it returns false and the draft isn't forgotten.
  other.type("Перец и мёд");
  expect(await other.binding.acknowledge(early)).toBe(false);
  await vi.waitFor(async () => expect(await bodies()).toEqual(["Перец и мёд"]));
});

test("a draft that another window has taken over and saved is sent under the same token only as it was", async () => {
  const one = openForm();
  one.type("Соль");
  const first = await one.binding.flush();
  const other = openForm();
  await other.hasOffer();
  other.restore.click();
  await vi.waitFor(() => expect(other.field.value).toBe("Соль"));
  const second = await other.binding.flush();
  // Restoring takes over the token with the text. Both windows then submit under one token, by
  // which the queue knows them as the same draft.
  expect(second.token).toBe(first.token);
  await other.binding.acknowledge(second);
  expect((await one.binding.flush()).token).toBe(first.token);
  one.type("Соль и перец");
  // A changed text under the old token would pass for the one already saved.
  expect((await one.binding.flush()).token).not.toBe(first.token);
});

test("a draft of an older version says so, and what is saved names the version that the form was opened with", async () => {
  const note = { id: "n1", revision: 3, body: "Соль" };
  const first = openForm(note);
  first.type("Соль и перец");
  await first.binding.flush();
  expect(await bodies("n1")).toEqual(["Соль и перец"]);

  // The draft was based on revision 3 and this form on 4, which selects the warning instead of the
  // plain offer.
  const second = openForm({ ...note, revision: 4, pinned: true });
  await vi.waitFor(() =>
    expect(second.status()).toBe("Есть черновик прежней версии. Восстановление заменит поля этой формы."),
  );
  second.restore.click();
  await vi.waitFor(() => expect(second.field.value).toBe("Соль и перец"));
  // what another device has saved since stays
  expect((await second.binding.flush()).value).toMatchObject({ baseRevision: 4, pinned: true });
});

test("a draft that an older release has kept is offered, and doesn't come back once the queue has it", async () => {
  // There is no `shown` here, so it is read as empty and each field counts as typed.
  const fields = { notebook: "home", due: "", pinned: false, calendar: false, baseRevision: null };
  const older = { token: "t1", value: { ...fields, body: "Купить соль" }, updated: 5 };
  // The key is the path of the note drafts followed by the target's own key, `new/home`.
  await openDevice().saveSnapshot("anna", "draft/note-edit/new/home", older);
  const form = openForm();
  await form.hasOffer();
  form.restore.click();
  await vi.waitFor(() => expect(form.field.value).toBe("Купить соль"));
  const submitted = await form.binding.flush();
  expect(submitted.token).toBe("t1");
  await form.binding.acknowledge(submitted);
  expect(await bodies()).toEqual([]);
});
