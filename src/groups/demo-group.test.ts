/*
 * Runs the page against a fake server and a real device store. `api` answers by path and keeps
 * what was posted in `messages` and `posted`, and `fail` can spoil its answer; `beforeEach` resets
 * these and makes a store under a new name. A test mounts the page with `open`, presses buttons by
 * their text and waits for the outcome, and a second `open` on the same store plays a reload.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ApiError, writeUnconfirmed } from "../kit/request-json";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { type DemoGroup, mountDemoGroup } from "./demo-group-view";

const group: DemoGroup = {
  id: "demo-group-a",
  title: "Огороды",
  description: "Соседи",
  owner: "anna",
  format: "Чат",
  access: "closed",
  membership: null,
};

let name = "";
let device: OfflineStore;
let root: HTMLElement;
let messages: { id: string; name: string; body: string }[];
let posted: string[];
/**
 * Called after the message is stored, so that throwing here plays an answer lost on its way back.
 */
let fail: (() => void) | null;

/**
 * Joining, requests and approving are told apart by path first; of the rest, a call without a body
 * reads the messages and one with a body posts.
 */
const api = vi.fn(async (path: string, body?: unknown): Promise<unknown> => {
  if (path === "groups/join") return { ok: true, membership: "pending" };
  if (path.startsWith("groups/requests")) return [{ user_id: "boris" }];
  if (path === "groups/approve") return { ok: true };
  if (body === undefined) return messages;
  const { id, body: text } = body as { id: string; body: string };
  // `posted` gets each attempt, `messages` only new ids: the same message sent twice gives two
  // entries here and one there.
  posted.push(id);
  if (!messages.some((message) => message.id === id)) messages.push({ id, name: "Вера", body: text });
  fail?.();
  return { ok: true, id };
});

beforeEach(async () => {
  name = `demo-groups-${crypto.randomUUID()}`;
  device = createOfflineStore({ name });
  await device.activateOfflineOwner("vera", undefined, true);
  root = document.createElement("main");
  document.body.append(root);
  [messages, posted, fail] = [[], [], null];
});
afterEach(() => {
  void deleteDB(name);
  root.remove();
});

const open = (more: Partial<DemoGroup> = {}, owner = "vera") =>
  mountDemoGroup({
    root,
    owner,
    api,
    notice: () => undefined,
    group: { ...group, ...more },
    back: () => undefined,
    // Turns false when `afterEach` removes `root`, which stops work that outlives its test.
    isCurrent: () => root.isConnected,
    store: device,
  });
/**
 * A missing button is passed over silently; the wait that follows is what fails then.
 */
const press = (text: string) =>
  [...root.querySelectorAll("button")].find((button) => button.textContent?.trim() === text)?.click();
const shows = (text: string) => vi.waitFor(() => expect(root.textContent).toContain(text));

test("one applies without a note, and waits", async () => {
  await open();
  press("Подать заявку");
  await shows("Заявка отправлена. Переписка откроется после одобрения.");
  expect(api).toHaveBeenCalledWith("groups/join", { group: group.id }, "vera");
});

test("a message whose answer was lost is sent again as the same one, also after a reload", async () => {
  fail = () => {
    throw new Error(writeUnconfirmed);
  };
  await open({ membership: "accepted" });
  const field = () => root.querySelector("textarea") as HTMLTextAreaElement;
  // Setting the value fires no input event, so the text reaches the store through the sending
  // alone.
  field().value = "Полил помидоры";
  press("Отправить");
  await shows(writeUnconfirmed);

  fail = null;
  // Nothing of the first mounting is handed over but the store, so the pending text must come from
  // there.
  await open({ membership: "accepted" });
  expect(field()).toMatchObject({ value: "Полил помидоры", readOnly: true });
  press("Проверить отправку");
  // An empty field means that the sending was confirmed and the page drawn again.
  await vi.waitFor(() => expect(field().value).toBe(""));
  expect(new Set(posted).size).toBe(1);
  expect(messages).toHaveLength(1);
});

test("what the server refuses can be written anew", async () => {
  fail = () => {
    throw new ApiError("Слишком часто", 403);
  };
  await open({ membership: "accepted" });
  // Looked up once: a failed action draws nothing anew, so this very element has to be unlocked.
  const field = root.querySelector("textarea") as HTMLTextAreaElement;
  field.value = "Полил";
  press("Отправить");
  await shows("Слишком часто");
  await vi.waitFor(() => expect(field.readOnly).toBe(false));
});

test("the creator lets people in, and in a channel nobody else writes", async () => {
  // `beforeEach` activated "vera", so the store needs the other owner before the page opens as
  // "anna".
  await device.activateOfflineOwner("anna", undefined, true);
  await open({ membership: "accepted" }, "anna");
  press("Принять");
  await vi.waitFor(() =>
    expect(api).toHaveBeenCalledWith("groups/approve", { group: group.id, member: "boris" }, "anna"),
  );
  await open({ membership: "accepted", format: "Канал", owner: "boris" }, "anna");
  expect(root.querySelector("form")).toBeNull();
});
