/*
 * Opens the story form again and again over one device store, as a reloaded page or a second
 * window would, and checks what becomes of the text. Typing saves a draft through
 * `bindStoryFormDraft`, and the next `open` in the same test reads that store again. `queued`
 * plays the publication queue, so a test can declare an id sent between two openings.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { fill } from "../kit/html";
import { ApiError } from "../kit/request-json";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import { bindStoryFormDraft, type StoryFormState } from "./demo-story-form-draft";
import { storyForm } from "./story-composer-form";

const openDevice = useDevice();
let store: OfflineStore;
/**
 * `isQueued` reads this variable at each call, so a test may assign another array after its form
 * is bound.
 */
let queued: string[];

beforeEach(() => {
  store = openDevice();
  queued = [];
  document.body.replaceChildren();
});

async function open() {
  const root = document.createElement("div");
  document.body.append(root);
  fill(root, storyForm(null));
  const form = root.querySelector("form") as HTMLFormElement;
  const status = root.querySelector("[data-draft-status]") as HTMLElement;
  const field = (of: string) => form.elements.namedItem(of) as HTMLInputElement;
  const restored = vi.fn();
  // Has to listen before the binding starts, because a draft is restored while
  // `bindStoryFormDraft` is still awaited.
  form.addEventListener("territory-restored", restored);
  const draft = await bindStoryFormDraft(form, status, {
    owner: "anna",
    store,
    isCurrent: () => form.isConnected,
    isQueued: async (id) => queued.includes(id),
  });
  async function type(values: Record<string, string>): Promise<void> {
    for (const [of, value] of Object.entries(values)) field(of).value = value;
    // Emptied first, or the wait below would end at once on the message of an earlier save.
    status.textContent = "";
    form.dispatchEvent(new Event("input", { bubbles: true }));
    await vi.waitFor(() => expect(status.textContent).not.toBe(""));
  }
  return { form, status, field, restored, draft, type };
}

test("an unfinished status of 4,000 characters comes back, for the audience that holds now", async () => {
  // Half of these characters are line breaks, which JSON writes as two, so the body takes 6,000 of
  // the 16,000 that a draft may have.
  const body = "ы\n".repeat(2000);
  const first = await open();
  await first.type({ body, audience: "all", city: "Казань", duration: "3", lat: "55.8", lng: "49.1" });
  expect(first.status.textContent).toBe(
    "Текст и настройки сохранены на устройстве. Фото или видео сохранится при публикации.",
  );
  // Turns `isCurrent` false for this form. Its fields stay readable, which the comparison of ids
  // below relies on.
  first.form.remove();

  const second = await open();
  expect(["body", "city", "duration", "lat", "storyId"].map((of) => second.field(of).value)).toEqual([
    body,
    "Казань",
    "3",
    "55.8",
    first.field("storyId").value,
  ]);
  expect(second.status.textContent).toContain("Восстановлен текст и настройки Stories.");
  expect(second.restored).toHaveBeenCalledOnce();
});

test("a status that is in the queue already isn't offered again, whatever killed the page", async () => {
  const first = await open();
  await first.type({ body: "Ладога" });
  queued = [first.field("storyId").value];
  const second = await open();
  expect([second.field("body").value, second.status.textContent]).toEqual(["", ""]);
  expect(queued).not.toContain(second.field("storyId").value);
});

test("what was sent is forgotten; under an id that another status has, it gets one of its own", async () => {
  const { field, draft, type } = await open();
  await type({ body: "Ладога" });
  const used = field("storyId").value;
  const send = vi.fn(async ({ storyId, body }: StoryFormState) => {
    if (storyId === used) throw new ApiError("занято", 409, "request-taken");
    return body;
  });
  // The first call throws for the used id, `submit` sees it as taken and tries once more under a
  // new id, and the second call returns the body.
  expect(await draft.submit(send)).toBe("Ладога");
  expect(send).toHaveBeenCalledTimes(2);
  expect((await open()).field("body").value).toBe("");
});

test("whoever publishes in one window means his own text; that of the other one stays", async () => {
  // Both are open before anything is typed, so neither starts with the other's text.
  const [here, there] = [await open(), await open()];
  await there.type({ body: "Онега" });
  await here.type({ body: "Ладога" });
  expect(here.status.textContent).toContain("Черновик формы: В другом окне есть более новый черновик.");
  expect(here.status.nextElementSibling?.textContent).toBe("Версии формы Stories");
  expect(await here.draft.submit(async ({ body }) => body)).toBe("Ладога");
  expect((await open()).status.nextElementSibling?.textContent).toBe("Версии формы Stories");
});

test("without its draft the form can still be sent", async () => {
  await store.activateOfflineOwner("boris", undefined, true);
  const { status, draft, field } = await open();
  expect(status.textContent).toMatch(/^Черновик формы недоступен: /);
  // With no draft kept, `submit` reads the form itself at the moment of the call, so no input
  // event is needed.
  field("body").value = "Ладога";
  expect(await draft.submit(async ({ body }) => body)).toBe("Ладога");
});
