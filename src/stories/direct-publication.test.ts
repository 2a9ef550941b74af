/*
 * Publishes from a real form in the browser while the server is played by two mocks: `upload` in
 * place of `fetch`, and `api` for the post itself. The tests make one of them fail or wait, change
 * the form or the material meanwhile, and then compare ids, uploads and calls.
 * `createDirectPublication` keeps its unfinished attempt inside the returned function, so a repeat
 * has to call the same `publish`, while each `open` starts without one.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { ask } from "../kit/dialogs";
import { fill } from "../kit/html";
import { messageOf } from "../kit/records";
import { createDirectPublication } from "./direct-publication";
import type { Material } from "./publication-material";
import { postForm, showKind } from "./story-composer-form";

let form: HTMLFormElement;
/**
 * Handed out by `get` at each call, so a test changes the user's choice by assigning to it.
 */
let material: Material;
const api = vi.fn();
const notice = vi.fn();
const upload = vi.fn();
const goOn = vi.fn();

beforeEach(async () => {
  fill(document.body, postForm(null, "post"));
  form = document.querySelector("form") as HTMLFormElement;
  showKind(form);
  const canvas = new OffscreenCanvas(20, 10);
  canvas.getContext("2d");
  const photo = await canvas.convertToBlob();
  material = { file: new File([photo], "лодка.png", { type: photo.type }), clip: null };
  // A reset also drops the implementations, so the defaults have to be set after it.
  for (const mock of [api, notice, upload, goOn]) mock.mockReset();
  api.mockResolvedValue({ ok: true });
  goOn.mockResolvedValue(undefined);
  // The running call is counted already, so the first upload gets `file1` and the second `file2`.
  upload.mockImplementation(async () => Response.json({ id: `file${upload.mock.calls.length}` }));
  vi.stubGlobal("fetch", upload);
});
afterEach(() => vi.unstubAllGlobals());

const set = (name: string, value: string) => {
  (form.elements.namedItem(name) as HTMLInputElement).value = value;
};
const open = () =>
  createDirectPublication({
    api,
    notice,
    owner: "anna",
    form,
    isCurrent: () => form.isConnected,
    material: { get: () => material, needClip: async () => undefined, goOn },
  });
/**
 * The second argument of each `api` call is the body that was sent.
 */
const sent = () => api.mock.calls.map(([, body]) => body);

test("a repeat has the same id and the same upload, another text has its own", async () => {
  const publish = open();
  set("body", "Ладога");
  api.mockRejectedValueOnce(new Error("Нет связи"));
  await expect(publish()).rejects.toThrow("Нет связи");
  expect(await publish()).toBe(true);
  expect(upload).toHaveBeenCalledOnce();
  expect(upload.mock.calls[0]?.[0]).toBe("/api/upload?purpose=post");
  expect(sent()[0]).toMatchObject({ kind: "post", body: "Ладога", media: "file1", lat: null, allow_comments: true });
  expect(sent()[0]).not.toHaveProperty("duration");
  // The failed attempt kept its id and its upload, so the repeat sends an equal body.
  expect(sent()[1]).toEqual(sent()[0]);

  api.mockRejectedValueOnce(new Error("Нет связи"));
  await expect(publish()).rejects.toThrow("Нет связи");
  set("body", "Онега");
  await publish();
  // Four calls, three ids: the first two share one, the third starts anew after a success, and the
  // fourth has another text.
  expect(new Set(sent().map(({ client_id }) => client_id)).size).toBe(3);
});

test("what is changed while its file goes up isn't published as it was", async () => {
  const publish = open();
  upload.mockImplementationOnce(async () => {
    // Runs during the upload, so the comparison before sending finds another file than the one
    // that went up.
    material = { file: null, clip: null };
    return Response.json({ id: "file1" });
  });
  await expect(publish()).rejects.toThrow("Публикация отменена или изменена.");
  expect(api).not.toHaveBeenCalled();
});

test.each([
  ["Закрыть", "Публикация отменена или изменена.", 0],
  ["Отмена", true, 1],
])(
  "nothing goes out while somebody is asked whether to close the form, and after «%s» as he says",
  async (answer, end, calls) => {
    // Replaced by the upload's own `resolve`, so the test decides when the upload ends.
    let arrive = () => {};
    upload.mockImplementationOnce(async () => {
      await new Promise<void>((resolve) => {
        arrive = resolve;
      });
      return Response.json({ id: "file1" });
    });
    // Turns a rejection into its message, so that both outcomes can be compared with `end` in the
    // same way.
    const publishing = open()().catch(messageOf);
    // `arrive` does nothing until the upload has begun, so this has to come first.
    await vi.waitFor(() => expect(upload).toHaveBeenCalled());
    void ask({ title: "Закрыть без сохранения?", text: "", yes: "Закрыть" }).then((isSure) => isSure && form.remove());
    arrive();
    // The upload is over by now, so the open question alone holds the post back.
    await vi.waitFor(() => expect(form.textContent).toContain("Файл загружен"));
    expect(api).not.toHaveBeenCalled();
    await userEvent.click(page.getByRole("button", { name: answer }));
    expect(await publishing).toBe(end);
    expect(api).toHaveBeenCalledTimes(calls);
  },
);

test("a failed upload is told in the form and repeated without preparing the file anew", async () => {
  const publish = open();
  upload.mockImplementationOnce(async () => Response.json({ error: "Хранилище заполнено" }, { status: 413 }));
  await expect(publish()).rejects.toThrow("Хранилище заполнено");
  expect(form.querySelector("[data-publication-upload]")?.textContent).toContain("Можно повторить");
  expect(await publish()).toBe(true);
  // Compares the objects themselves: the same prepared file is sent twice, not an equal copy.
  expect(upload.mock.calls[1]?.[1].body).toBe(upload.mock.calls[0]?.[1].body);
});

test.each([
  [90, 200, false],
  [199.95, 200, true],
])("after a part that ends at %d of %d s, all is published: %s", async (end, duration, isAll) => {
  set("kind", "story");
  // The film counts as finished from 0.1 s before its end: 199.95 is past 199.9, whereas 90 leaves
  // more to publish and is handed to `goOn` as the next start.
  material.clip = { start: 0, end, duration };
  expect(await open()()).toBe(isAll);
  expect(goOn.mock.calls).toEqual(isAll ? [] : [[end]]);
});

test("a reel is a film, a post is a photo or words", async () => {
  set("kind", "reel");
  await expect(open()()).rejects.toThrow("Выберите видео");
  set("kind", "post");
  // Under `post` a film takes the path for photos, where it is refused before anything is sent.
  material.file = new File(["лодка"], "лодка.mp4", { type: "video/mp4" });
  await expect(open()()).rejects.toThrow("Нужны JPG, PNG или WebP до 12 МБ");
  expect(api).not.toHaveBeenCalled();
});
