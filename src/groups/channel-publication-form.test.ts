/*
 * Drives the publication form through its page elements, with a store that outlives each form and
 * a mocked server call. The helpers work on the shared `root`, so a test that plays two windows
 * switches between them by assigning it. Calling `open` again stands for closing and reopening the
 * form: the publisher is new, and what returns comes from the store. Most checks poll, because
 * saving and sending finish some time after the event that starts them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { uuid } from "../kit/ids";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { ApiError, writeUnconfirmed } from "../kit/request-json";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import { createChannelPublication } from "./channel-publication";
import { mountChannelPublicationForm } from "./channel-publication-form";
import { createUnfinishedPublications, type PublicationMessage } from "./publication-entries";

/** The publisher on a device, before a server that takes every post unless `post` says otherwise. */

const openDevice = useDevice();
let store: OfflineStore;
let root: HTMLElement;
let life: Lifetime;
const post = vi.fn();
const notice = vi.fn();

beforeEach(() => {
  // A store for each test, so drafts and files don't carry over from one to the next.
  store = openDevice();
  notice.mockReset();
  // Answers with the id it was sent, as a server does that has taken the post.
  post.mockReset().mockImplementation(async (_owner, _group, { id }: PublicationMessage) => ({ ok: true, id }));
});
afterEach(() => {
  root.remove();
});

async function open(polls = [{ id: "poll1", question: "Кто едет?" }]): Promise<void> {
  // Nothing is mounted before the first call, hence the optional call.
  root?.remove();
  root = document.createElement("section");
  document.body.append(root);
  life = createLifetime();
  // Taking the section out of the page is enough to make the panel count as closed.
  const panel = { root, owner: "anna", life, isCurrent: () => root.isConnected };
  const publisher = createChannelPublication({
    store,
    post,
    getOwner: () => "anna",
    verify: async () => undefined,
    upload: async () => uuid(),
    configure: async (_owner, group, post, actions) => ({ group, post, actions }),
  });
  await mountChannelPublicationForm({ panel, notice, group: "g1", publisher, polls, store });
}

const field = <Kind extends HTMLElement = HTMLInputElement>(selector: string) => root.querySelector(selector) as Kind;
const body = () => field<HTMLTextAreaElement>("textarea");
const status = () => field("[data-state]");
const submit = () => field<HTMLButtonElement>("[type=submit]");

/**
 * Waits for the saved status, so the next step starts from a draft that is in the store.
 */
async function type(text: string): Promise<void> {
  body().value = text;
  body().dispatchEvent(new InputEvent("input", { bubbles: true }));
  await expect.poll(() => status().textContent).toBe("Черновик сохранён");
}

async function choose(file: string): Promise<void> {
  // A file input accepts just a FileList, and a DataTransfer is the way to build one in a script.
  const chosen = new DataTransfer();
  chosen.items.add(new File([file], file));
  field("[type=file]").files = chosen.files;
  field("[type=file]").dispatchEvent(new Event("change", { bubbles: true }));
  await expect.poll(() => field("[data-file]").textContent).toBe(`Сохранено вложение: ${file}`);
  // The button has to be free again before a test goes on to publish.
  await expect.poll(() => submit().disabled).toBe(false);
}

async function publish(expected: string): Promise<void> {
  submit().click();
  await expect.poll(() => status().textContent).toContain(expected);
  // The expected text alone could appear while sending still runs, so the label of the button is
  // awaited as well.
  await expect.poll(() => submit().textContent).not.toBe("Отправляем…");
}

const files = () => store.listSnapshots("anna", "channel-publication-options/form-media/");
const sentIds = () => post.mock.calls.map(([, , { id }]) => id as string);

test("whoever closes the dialog too early learns that the publication isn't out, and finds the way back", async () => {
  await open();
  await type("Топим");
  // Replaced inside the promise below, which lets the test decide when the server answers.
  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  post.mockImplementationOnce(async () => {
    await answered;
    throw new Error("Экран изменился");
  });
  submit().click();
  await expect.poll(() => post.mock.calls.length).toBe(1);
  const unfinished = createUnfinishedPublications(store);
  // Listens before the answer is released, since the event would otherwise be over before anyone
  // waits for it.
  const settled = new Promise((done) => window.addEventListener("quilba-publication-changed", done, { once: true }));
  root.remove();
  life.end();
  // The notice is out while the server still hasn't answered.
  expect(notice.mock.calls).toEqual([[expect.stringContaining("Публикация не завершена"), 15_000]]);
  answer();
  await settled;
  // The second group shows that the unfinished mark belongs to one group and not to the whole
  // account.
  expect([await unfinished.isIn("anna", "g1"), await unfinished.isIn("anna", "g2")]).toEqual([true, false]);

  await open();
  await publish("Публикация размещена");
  expect(await unfinished.isIn("anna", "g1")).toBe(false);
});

test("the publisher opens as it was left, also with a poll that is over by now", async () => {
  await open();
  field("[name=direct]").checked = true;
  field<HTMLSelectElement>("select").value = "poll1";
  // The checkbox and the select were changed without events, so this input event has to save them
  // along with the text. The leading line break checks that the textarea keeps it.
  await type("\nТопим");
  // No polls are offered this time, so the chosen one can come just from the draft.
  await open([]);
  expect([body().value, field("[name=direct]").checked]).toEqual(["\nТопим", true]);
  expect(field("option:checked").textContent).toBe("Ранее выбранный опрос");
});

test("what was typed right before the publisher closed is there again", async () => {
  await open();
  for (const text of ["Т", "То", "Топим"]) {
    body().value = text;
    body().dispatchEvent(new InputEvent("input", { bubbles: true }));
    // Lets pending microtasks run between the letters without waiting for any save to finish.
    await Promise.resolve();
  }
  root.remove();
  await expect
    .poll(async () => {
      // Each try reopens the form, because a form that opened before the last save wouldn't show
      // it.
      await open();
      return body().value;
    })
    .toBe("Топим");
});

test("of the chosen files the device keeps the last one, and none when the publication stands", async () => {
  await open();
  await choose("первый");
  await choose("второй");
  // The replaced file stays while the form is open; reopening leaves just the one the draft names.
  expect(await files()).toHaveLength(2);
  await open();
  await expect.poll(async () => (await files()).length).toBe(1);
  // a file needs no text
  await publish("Публикация размещена");
  expect(submit().textContent).toBe("Опубликовано");
  await expect.poll(files).toEqual([]);
  await open();
  expect([body().value, field("[data-file]").textContent, submit().textContent]).toEqual(["", "", "Опубликовать"]);
});

test("a file that was chosen by mistake can be taken out again", async () => {
  await open();
  await type("Топим");
  await choose("чужой");
  field("[data-remove-file]").click();
  await expect.poll(() => field("[data-file]").textContent).toBe("Файл убран.");
  // Removing the file clears it from the store as well, not just from the form.
  await expect.poll(files).toEqual([]);
  await open();
  expect([body().value, field("[data-file]").textContent, field("[data-remove-file]").hidden]).toEqual([
    "Топим",
    "",
    true,
  ]);
});

test("an unanswered publication is frozen until it has come to its end", async () => {
  await open();
  await type("Топим");
  // Such an error leaves open whether the server took the post, so the draft may not change before
  // it is sent again.
  post.mockRejectedValueOnce(new Error(writeUnconfirmed));
  await publish(`Отправка приостановлена. ${writeUnconfirmed}`);
  await open();
  expect([submit().textContent, body().disabled, field("[type=file]").disabled]).toEqual([
    "Продолжить публикацию",
    true,
    true,
  ]);
  await publish("Публикация размещена");
  // Both attempts carry the same id, so the repeat is the same publication and not a second one.
  expect(new Set(sentIds()).size).toBe(1);
});

// The last column counts the different ids sent: a plain refusal keeps the id for the second
// attempt, while "request-taken" leads to a new one, which makes two.
test.each([
  ["refused", 403, undefined, 1],
  ["taken for an earlier version", 403, "request-taken", 2],
])("a publication that is %s can be changed and sent again", async (_, code, reason, ids) => {
  await open();
  await type("Топим");
  await choose("Баня");
  post.mockRejectedValueOnce(new ApiError("Нельзя", code, reason));
  await publish("Отправка приостановлена. Нельзя");
  expect([submit().textContent, body().disabled]).toEqual(["Опубликовать", false]);
  await type("Топим в субботу");
  await publish("Публикация размещена");
  expect(new Set(sentIds()).size).toBe(ids);
  // The attachment chosen before the refusal must still go out with the changed text.
  expect(post.mock.lastCall?.[2]).toMatchObject({ body: "Топим в субботу", media: expect.any(String) });
});

test("what can't leave the device leaves the form free", async () => {
  await open();
  await type("Топим");
  await choose("Баня");
  // Deletes the stored file behind the form's back, so publishing fails on the device itself.
  for (const path of await files()) await store.removeSnapshot("anna", path);
  await publish("Отправка приостановлена. Сохранённое вложение недоступно");
  await choose("Баня");
  await publish("Публикация размещена");
  await open();
  // Set without an input event, so the form meets this text when it is submitted.
  body().value = "\n".repeat(4000);
  await publish("Отправка приостановлена.");
  expect(body().disabled).toBe(false);
});

test("what two windows have typed can both be published", async () => {
  await open();
  await type("Здесь");
  const here = root;
  // A fresh section keeps `open` from removing the first window, which has to stay in the page.
  root = document.createElement("section");
  await open();
  await type("Там");
  const there = root;
  document.body.append(here);
  root = here;
  // This change is also made without an event, so the newer draft of the other window comes to
  // light at the submit.
  body().value = "Здесь и сейчас";
  await publish("В другом окне есть более новый черновик");
  // Picks the saved version whose entry contains the text; it hides the file helper of the same
  // name within this test.
  const choose = (text: string) =>
    [...root.querySelectorAll("li")]
      .find((item) => item.textContent?.includes(text))
      ?.querySelector("button")
      ?.click();
  choose("Здесь и сейчас");
  await expect.poll(() => status().textContent).toContain("Есть сохранённые версии черновика.");
  await publish("Публикация размещена");
  await open();
  choose("Там");
  await expect.poll(() => body().value).toBe("Там");
  // both versions come from one draft, whose id is used up
  await publish("Публикация уже сохранена с другими параметрами");
  await publish("Публикация размещена");
  // Two calls for three attempts: the one that was told of other parameters never reached the
  // server call.
  expect(post.mock.calls.map(([, , { body }]) => body as string)).toEqual(["Здесь и сейчас", "Там"]);
  // The cleanup after each test removes just the current `root`, so the second window is taken out
  // here.
  there.remove();
});
