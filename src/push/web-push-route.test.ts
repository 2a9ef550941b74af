/*
 * Follows a push from its raw data to the window that opens. The tests cover the reading of the
 * data, the fragment made from it, the choice between an open window and a new one, and the
 * handing over through a message port. Windows and clients are plain objects with spies, so a
 * press can be judged by who was told, who got the focus and which address was opened.
 */
import { expect, test, vi } from "vitest";
import type { WorkerWindow } from "../worker/worker-scope";
import { deliverWebPushTarget, openWebPushNotification, readPush, webPushTarget } from "./web-push-route";

const message = { type: "message", message_owner: "boris", message_chat: "c1" };
const reminder = { type: "group_access_reminder", reminder_owner: "boris", reminder_group: "g1" };
const chat = "#chats?notification_owner=boris&notification_chat=c1";

// An unknown section falls back to chats, but an unknown scope or type gives an empty target.
// Groups have no place under dating, and a reminder that also carries a field of a message is
// ambiguous, so both lead nowhere.
for (const [name, payload, target] of [
  ["a personal message", message, chat],
  ["one of the dating section", { ...message, notification_section: "dating" }, chat.replace("chats", "dating")],
  ["one of another section", { ...message, notification_section: "market" }, chat],
  ["a group message", { ...message, message_scope: "group" }, `${chat}&notification_scope=group`],
  ["a group that dates", { ...message, message_scope: "group", notification_section: "dating" }, ""],
  ["an unknown scope", { ...message, message_scope: "all" }, ""],
  ["an unknown type", { ...message, type: "call" }, ""],
  ["an address for an id", { ...message, message_chat: "c1&x=//evil.example" }, ""],
  ["a reminder", reminder, "#chats?notification_owner=boris&notification_chat=g1&notification_scope=group"],
  ["a reminder that is a message, too", { ...reminder, message_owner: "boris" }, ""],
  ["nothing", {}, ""],
] as const)
  test(`${name} leads to "${target}"`, () => expect(webPushTarget(payload)).toBe(target));

test("what can't be read is a push without words", () => {
  const broken = () => JSON.parse("{");
  // No data, a parser that throws and a value that is not a record all end as an empty payload, so
  // the worker can still show its fallback text.
  for (const data of [null, { json: broken }, { json: () => [1] }]) expect(readPush(data)).toEqual({});
});

const windowAt = (path: string, focused = false) => ({ url: `https://q.example${path}`, focused, focus: vi.fn() });

/** Presses a notification while these windows of the app are open. */
async function press(windows: ReturnType<typeof windowAt>[], target: unknown, accepts = true) {
  const openWindow = vi.fn();
  const clients = { matchAll: async () => windows as unknown as WorkerWindow[], openWindow };
  const deliver = vi.fn(async () => accepts);
  await openWebPushNotification(clients, "https://q.example", target, { deliver });
  // Windows are named by their index, and -1 in `focused` means that none got the focus.
  const told = deliver.mock.calls.map(([client]: unknown[]) => windows.indexOf(client as never));
  return {
    told,
    focused: windows.findIndex(({ focus }) => focus.mock.calls.length > 0),
    opened: openWindow.mock.calls,
  };
}

test("a press goes to the window in use, if that takes the target", async () => {
  // Built anew for each press, because the spies keep their calls. The login window has the focus
  // but the wrong path; of the two at "/", the focused one wins, and its query and fragment don't
  // matter.
  const windows = () => [windowAt("/login", true), windowAt("/"), windowAt("/?a=1#x", true)];
  expect(await press(windows(), chat)).toEqual({ told: [2], focused: 2, opened: [] });
  // A window that refuses is not focused, and the target goes into a new window instead.
  expect(await press(windows(), chat, false)).toEqual({ told: [2], focused: -1, opened: [[`/${chat}`]] });
  expect(await press([windowAt("/login")], chat)).toEqual({ told: [], focused: -1, opened: [[`/${chat}`]] });
});

test("no push chooses an address outside the app", async () => {
  // A target that the parser refuses is dropped, and the press still opens the plain entry page.
  for (const target of ["https://evil.example", "//evil.example", `${chat}#x`, { chat }, undefined])
    expect(await press([], target)).toEqual({ told: [], focused: -1, opened: [["/"]] });
});

for (const [name, answer, isTaken] of [
  ["a window that takes it", (port: MessagePort) => port.postMessage({ accepted: true }), true],
  ["a window that refuses", (port: MessagePort) => port.postMessage({ accepted: "yes" }), false],
  ["a window that sleeps", () => undefined, false],
] as const)
  test(`${name}: handed over ${isTaken}`, async () => {
    // Only `accepted: true` counts, so "yes" is a refusal. The window that sleeps sends nothing,
    // and the short timeout turns its silence into false.
    const client = { postMessage: (_: unknown, [port]: Transferable[] = []) => answer(port as MessagePort) };
    expect(await deliverWebPushTarget(client, chat, { timeout: 100 })).toBe(isTaken);
  });
