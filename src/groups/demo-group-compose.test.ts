/*
 * Tests two kinds of drafts that outlive the object that made them: messages written outside a
 * conversation, and topics being created. Each call of `open` or `create` makes a new object,
 * which stands for another window or a later visit. A send without a confirmed answer leaves the
 * draft pending under its id; a success clears it.
 */
import { expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import { useDevice } from "../store/store-testing";
import { type ComposeOptions, openDemoGroupCompose } from "./demo-group-compose";
import { openTopicCreation, type TopicInput } from "./topic-create";

const openDevice = useDevice();

const open = (more: Partial<ComposeOptions> = {}) =>
  openDemoGroupCompose({ owner: "anna", group: "g1", topic: "t1", store: openDevice(), ...more });
const lost = async () => Promise.reject(new Error("Нет связи"));

test("each topic and each material has a draft of its own, which a sent message leaves empty", async () => {
  // The first place is the default one, and the others differ from it in the material, the topic
  // or the group. If the draft's key left one of these out, two places would share a text.
  const places = [{}, { sourceMessage: "m1" }, { sourceMessage: "m2" }, { topic: "t2" }, { group: "g2" }];
  // All texts are saved before the first is read back, so a draft that overwrote another would
  // show.
  for (const [index, place] of places.entries()) await (await open(place)).save(`Текст ${index}`);
  for (const [index, place] of places.entries()) {
    expect((await open(place)).value).toMatchObject({ body: `Текст ${index}`, pending: false });
  }
  const draft = await open();
  const { id } = draft.value;
  await expect(draft.submit("Текст 0", lost)).rejects.toThrow("Нет связи");
  const reopened = await open();
  expect(reopened.value).toEqual({ id, body: "Текст 0", pending: true });
  // The lost message may have arrived, so its text is frozen: other words under the same id could
  // differ from what the server holds.
  await expect(reopened.save("Другое")).rejects.toThrow("Сначала проверьте прежнюю отправку");
  const send = vi.fn(async () => "ok");
  await reopened.submit(reopened.value.body, send);
  expect(send).toHaveBeenCalledWith({ id, body: "Текст 0", pending: true });
  for (const next of [reopened, await open()]) {
    expect(next.value).toMatchObject({ body: "", pending: false });
    expect(next.value.id).not.toBe(id);
  }
});

test("of two windows that write the same message each sends its own", async () => {
  // Both are opened before either saves, so the second one writes from an outdated state.
  const [here, there] = [await open(), await open()];
  await here.save("Здесь");
  await expect(there.save("Там")).rejects.toThrow("В другом окне есть более новый черновик");
  const sent: string[] = [];
  // `push` returns the new length, which is at least 1, so `&&` goes on to the id and `submit`
  // returns that.
  const send = async ({ id, body }: { id: string; body: string }) => sent.push(body) && id;
  const ids = [await there.submit("Там", send), await here.submit("Здесь", send)];
  expect([sent, new Set(ids).size]).toEqual([["Там", "Здесь"], 2]);
  // the remaining versions carry the id that was sent
  const left = await (await open()).versions();
  expect(left.filter(({ value }) => !ids.includes(value.id))).toEqual([]);
});

// Without a topic the group's name must begin with demo-group-, so g1 is refused. A material needs
// a topic, so the last case fails even with a sound group.
test.each([
  [{ group: "сад" }, "Неверная демо-группа"],
  [{ topic: null }, "Неверная демо-группа"],
  [{ topic: "a b" }, "Invalid topic"],
  [{ group: "demo-group-1", topic: null, sourceMessage: "m1" }, "Invalid source message"],
])("%j has no draft", async (place, text) => {
  await expect(open(place)).rejects.toThrow(text);
});

const input: TopicInput = { title: " Клей ", kind: "materials", closed: true, withDiscussion: true };
const create = () => openTopicCreation({ owner: "anna", group: "g1", store: openDevice() });

test("a topic counts as made only when the answer names it, and is asked for under one id", async () => {
  const ids = new Set<unknown>();
  const made = { group_id: "g1", id: "t9", title: "Клей", kind: "materials", closed: 1, comments_topic: "t10" };
  const answer =
    (more: object) =>
    async (_: string, { requestId }: Record<string, unknown>) => {
      ids.add(requestId);
      return { requestId, ...made, ...more };
    };
  // Each entry spoils one field of a good answer: `closed` has to be the number 1, the title comes
  // back trimmed, and a topic with discussion must name its comments topic.
  const wrong = [
    { closed: true },
    { title: " Клей " },
    { comments_topic: null },
    { requestId: "r" },
    { group_id: "g2" },
  ];
  // An answer that doesn't confirm the topic leaves it pending, so these five tries and the good
  // one after them share one request id.
  for (const more of wrong) {
    await expect((await create()).submit(input, answer(more))).rejects.toThrow("Сервер не подтвердил создание темы");
  }
  const creation = await create();
  expect([creation.pending, creation.value]).toEqual([true, { ...input, title: "Клей" }]);
  await creation.submit(input, answer({}));
  expect(ids.size).toBe(1);
  expect([creation.pending, (await create()).value]).toEqual([false, null]);
});

test("a refused topic can be corrected", async () => {
  const creation = await create();
  // Status 400 is a definite refusal, unlike a lost or unsound answer, so the topic is no longer
  // pending and may be changed.
  const refuse = async () => Promise.reject(new ApiError("Нет", 400));
  await expect(creation.submit(input, refuse)).rejects.toThrow("Нет");
  expect(creation.pending).toBe(false);
  await creation.save({ ...input, title: "" });
  expect((await create()).value).toEqual({ ...input, title: "" });
  // These fail before anything is sent: the error is about the input and isn't the "Нет" that
  // `refuse` would give. A title of 121 letters is already too long.
  const unsound = [{ title: " " }, { title: "я".repeat(121) }, { kind: "discussion" as const }];
  for (const more of unsound) {
    await expect(creation.submit({ ...input, ...more }, refuse)).rejects.toThrow("Проверьте название и вид темы");
  }
});
