/*
 * Runs the reply form, the drafts, the photos and the sender together on a test device and checks
 * what reaches the queue or the server and what stays stored. Nearly all tests go through
 * `open()`; a second call on the same device stands for another window or a page that was loaded
 * again. Saving and sending are asynchronous, so the steps wait for the form's status line before
 * they go on. The test without a network builds the form through the app instead, with a queue of
 * its own.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { ApiError } from "../kit/request-json";
import { mediaFile } from "../media/media-testing";
import { createTestDevice } from "../outbox/outbox-testing";
import type { QueuedMessage } from "../outbox/queued-message";
import { activateOfflineOwner } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import type { FeedPost } from "./feed-post";
import { createStatusReplies, removeOldReplies } from "./status-replies";
import { createStatusReplyAttachments } from "./status-reply-attachment";
import { createStatusReplyDrafts } from "./status-reply-draft";
import { createStatusReplyForm } from "./status-reply-form";
import { createStatusReplySender } from "./status-reply-sender";

/**
 * All forms that one test opens share this device, so each finds what another has saved or queued.
 */
let device: Awaited<ReturnType<typeof createTestDevice>>;
let life: Lifetime;
let post: FeedPost;

beforeEach(async () => {
  device = await createTestDevice();
  life = createLifetime();
  document.body.replaceChildren();
  // It ends a minute from now, so the sender takes replies to it until a test moves `expires`.
  post = {
    id: "s1",
    author: "boris",
    name: "Борис",
    kind: "story",
    body: "Ладога",
    created: Date.now(),
    expires: Date.now() + 60_000,
    allow_messages: true,
  };
});
afterEach(() => life.end());

/**
 * Every call makes its own drafts, attachments and sender, and so its own map of running sends.
 * Two calls have only the device, the post and the lifetime in common, which means that a repeat
 * across forms must be recognised by what is stored or queued.
 */
function open() {
  const { owner, store, controller } = device;
  const drafts = createStatusReplyDrafts({ store });
  const attachments = createStatusReplyAttachments({ store });
  const resolveChat = async () => "chat-1";
  const sender = createStatusReplySender({
    owner,
    store,
    drafts,
    attachments,
    queue: { enqueue: controller.take },
    resolveChat,
  });
  const form = createStatusReplyForm({ owner, post, drafts, attachments, sender, life });
  document.body.append(form);
  const part = partsOf(form);
  const input = part<HTMLInputElement>("[name=reply]");
  // The whole status line must equal the text, so a message with anything added to it doesn't
  // count.
  const told = (text: string) => vi.waitFor(() => expect(part("[role=status]").textContent).toBe(text));
  return {
    drafts,
    attachments,
    form,
    input,
    part,
    told,
    ready: () => vi.waitFor(() => expect(input.disabled).toBe(false)),
    type(text: string) {
      // Setting a value from a script fires no event, so the next line sends the one that typing
      // would cause.
      input.value = text;
      input.dispatchEvent(new Event("input", { bubbles: true }));
    },
    choose(file: File) {
      // A script can't construct a `FileList`; a `DataTransfer` supplies one that the file field
      // accepts.
      const files = new DataTransfer();
      files.items.add(file);
      const field = part<HTMLInputElement>("[type=file]");
      field.files = files.files;
      field.dispatchEvent(new Event("change"));
    },
  };
}

/**
 * The declared type is JPEG whatever the canvas has encoded. By default these are PNG bytes under
 * a .jpg name, so a test can tell whether the type is taken from the content.
 */
async function photo(type = "image/png", name = "Озеро.jpg"): Promise<File> {
  const canvas = new OffscreenCanvas(4, 4);
  canvas.getContext("2d")?.fillRect(0, 0, 4, 4);
  return new File([await canvas.convertToBlob({ type })], name, { type: "image/jpeg" });
}
const kept = "Ответ сохранён на устройстве";
const attached = "Фото сохранено на устройстве. Нажмите стрелку для отправки";
const queued = "Ответ в очереди отправки";

test("an answer outlives its form and becomes one message", async () => {
  const first = open();
  await first.ready();
  first.type("  Едем");
  first.type("  Едем туда?");
  await first.told(kept);
  const { form, input, told, ready } = open();
  await ready();
  await told("Черновик ответа восстановлен");
  expect(input.value).toBe("  Едем туда?");
  // Both submits come before the first has had time to finish, yet there may be only one entry.
  // The leading spaces stay in the draft but not in the message, because the sender trims the
  // text.
  form.requestSubmit();
  form.requestSubmit();
  await told(queued);
  expect(input.value).toBe("");
  expect(await device.entries()).toMatchObject([
    { scope: "chat", target: "chat-1", body: "Ответ на статус\nЕдем туда?", file: null },
  ]);
  // A third form shows that the draft is gone from the device and not just from the field of the
  // form that sent it.
  const again = open();
  await again.ready();
  expect(again.input.value).toBe("");
});

test("an answer that the device has no room for is sent at once, and once", async () => {
  const { ready, type, told, form, input } = open();
  await ready();
  type("Едем");
  await told(kept);
  const clearUp = fillDevice();
  // Registered before anything can fail, so the space is given back even when an expectation below
  // throws.
  onTestFinished(clearUp);
  // The device still holds "Едем" while the form holds the longer text. The sender would refuse
  // such a difference as a changed draft, unless the record is marked `isLoose`.
  type("Едем туда?");
  await told("На устройстве закончилось место. Освободите память и повторите.");
  // The first request goes wrong on purpose, so the second submit repeats the send. The server
  // must still list a single body at the end.
  device.server.next("POST /api/thread", "lost");
  form.requestSubmit();
  await vi.waitFor(() => expect(form.textContent).toContain("нет места, чтобы сохранить написанное"));
  expect(input.value).toBe("Едем туда?");
  form.requestSubmit();
  await told("Ответ отправлен");
  expect(device.server.bodies()).toEqual(["Ответ на статус\nЕдем туда?"]);
});

test("what a full device has sent and not noted is known by the draft, which a page loaded anew still has", async () => {
  const { ready, type, told, form, drafts } = open();
  await ready();
  type("Едем");
  await told(kept);
  // Read before the submit, since a successful send sets about clearing the draft and its revision
  // with it.
  const { value } = await drafts.read(device.owner, post.id);
  onTestFinished(fillDevice());
  form.requestSubmit();
  await told("Ответ отправлен");
  // Without a photo the message id is just `status-` and the revision of the draft. A page loaded
  // anew reads the same revision and so arrives at the same id.
  expect([...device.server.messages.keys()]).toEqual([`status-${value?.revision}`]);
});

test("a photo may say it all, under the type that it has", async () => {
  const { form, part, told, ready, choose } = open();
  await ready();
  choose(await photo());
  await told(attached);
  expect([form.dataset.replyAttachment, part(".reply-photo").textContent]).toEqual(["1", "Озеро.jpgУбрать фото"]);
  part(".reply-photo button").click();
  await told("Фото убрано. Текст сохранён");
  // Removing the photo must delete its stored records too, not only the preview.
  expect(await device.store.listSnapshots(device.owner, "draft/status-reply-attachment/s1/")).toEqual([]);
  choose(await photo());
  await told(attached);
  form.requestSubmit();
  await told(queued);
  const [entry] = await device.entries();
  // The type comes from the bytes, not from the name or the declared JPEG. The sender passes the
  // heading with a line break and an empty text after it; the entry no longer has that break.
  expect(entry).toMatchObject({ body: "Ответ на статус", file: { name: "Озеро.jpg", type: "image/png" } });
  // With a photo the revision is a digest of the post id, the text revision and the photo
  // revision, hence the 64 hexadecimal digits.
  expect(entry?.revision).toMatch(/^status-[0-9a-f]{64}$/);
  expect(form.dataset.replyAttachment).toBe("0");
});

test("what is no photo for everybody is refused, and the one before it stays", async () => {
  const { form, told, ready, choose } = open();
  await ready();
  choose(await photo("image/webp"));
  await told(attached);
  // An AVIF picture that claims to be a JPEG in both name and type; the claim must not get it
  // through.
  choose(await mediaFile("picture.avif", "image/jpeg", "photo.jpg"));
  await told("Выберите фото JPEG, PNG или WebP");
  choose(new File([], "empty.png"));
  await told("Выберите фото до 15 МБ");
  expect(form.dataset).toMatchObject({ replyAttachment: "1", replyBusy: "0" });
});

test("of two windows the one that comes too late is told, and nothing is overwritten", async () => {
  const [one, other] = [open(), open()];
  // Both forms have to be ready before either one types, so that they start from the same empty
  // draft and the second save meets a change it doesn't know of.
  await Promise.all([one.ready(), other.ready()]);
  one.type("Первое окно");
  await one.told(kept);
  other.type("Второе окно");
  await other.told("Черновик ответа изменён в другом окне");
  // Sending from the window that lost must not queue its words either.
  other.form.requestSubmit();
  await vi.waitFor(() => expect(other.form.dataset.replyBusy).toBe("0"));
  expect(await device.entries()).toEqual([]);
  expect((await one.drafts.read(device.owner, "s1")).value?.body).toBe("Первое окно");
});

test("an answer that was queued right before a crash is not sent again", async () => {
  const { form, drafts, told, ready, type } = open();
  await ready();
  type("Едем туда?");
  await told(kept);
  // The sender calls `clearRevision` on this same object, so the spy takes effect. It waits with
  // `allSettled`, so the rejection becomes `cleanupPending` and the message still counts as
  // queued. The draft keeps its revision, and the second submit leads to the same id.
  const clear = vi.spyOn(drafts, "clearRevision").mockRejectedValueOnce(new Error("Страница закрыта"));
  form.requestSubmit();
  await told("Ответ в очереди. Очистка черновика пока не подтверждена");
  expect(clear).toHaveBeenCalled();
  form.requestSubmit();
  await told(queued);
  expect(await device.entries()).toHaveLength(1);
});

test("without a network an answer waits for it, also when the chat list was never opened", async () => {
  const owner = "anna";
  await activateOfflineOwner(owner, undefined, true);
  const api = async (path: string) => {
    // Only the chat list answers, and it is where the target "chat-1" for the author "boris" comes
    // from. Every other request fails as it would offline.
    if (path === "inbox") return [{ id: "chat-1", scope: "chat", peer: "boris" }];
    throw new ApiError("Подтверждение отправки не получено", 503);
  };
  const enqueue = vi.fn(async () => ({ id: "m", status: "pending" }) as QueuedMessage);
  const app = testApp({ state: testState(owner), api, queue: { enqueue, sendNow: () => undefined } });
  const form = createStatusReplies(app, owner)(post, life);
  if (!form) throw new Error("no form");
  document.body.append(form);
  const input = form.elements.namedItem("reply") as HTMLInputElement;
  await vi.waitFor(() => expect(input.disabled).toBe(false));
  // No input event follows, so the form has to take the words from the field when it is submitted.
  input.value = "Едем туда?";
  form.requestSubmit();
  await vi.waitFor(() => expect(form.querySelector("[role=status]")?.textContent).toBe(queued));
  expect(enqueue).toHaveBeenCalledWith(
    expect.objectContaining({ target: "chat-1", body: "Ответ на статус\nЕдем туда?" }),
  );
});

test("a status that has ended meanwhile takes no answer, and the words stay", async () => {
  const { form, input, told, ready, type } = open();
  await ready();
  type("Успею?");
  await told(kept);
  // The form and the sender hold this same object, so the new end counts at the submit. The sender
  // checks it before it reads, queues or clears anything, which is why the words stay.
  post.expires = Date.now() - 1;
  form.requestSubmit();
  await told("Не удалось подготовить ответ на статус");
  expect(input.value).toBe("Успею?");
});

test("an emoji stands where the cursor is, if there is room", async () => {
  const { input, part, told, ready } = open();
  await ready();
  // The emoji takes two UTF-16 units, so 3499 + 2 = 3501 goes over the limit of 3500. Counted as
  // one character it would have fitted.
  input.value = "я".repeat(3499);
  part('[data-emoji="🔥"]').click();
  await told("Ответ не может быть длиннее 3500 символов");
  expect(input.value).toHaveLength(3499);
  input.value = "Ура вам";
  // Positions 3 to 4 select the space, which the emoji then replaces.
  input.setSelectionRange(3, 4);
  part('[data-emoji="🔥"]').click();
  await told(kept);
  expect(input.value).toBe("Ура🔥вам");
});

test("an answer to a status that has long ended leaves the device with its photo", async () => {
  const { told, ready, type, choose } = open();
  await ready();
  type("Потом");
  choose(await photo());
  await told(attached);
  const { owner, store } = device;
  const left = async () => (await store.listSnapshots(owner, "draft/status-reply")).length;
  // The status ends within a minute, so after three days it is long over and its three records are
  // still kept. Five days on they must all be gone, photo included.
  await removeOldReplies(owner, store, Date.now() + 3 * 86_400_000);
  expect(await left()).toBe(3);
  await removeOldReplies(owner, store, Date.now() + 5 * 86_400_000);
  expect(await left()).toBe(0);
});
