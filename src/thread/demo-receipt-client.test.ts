/*
 * Checks which messages the client acknowledges as read or delivered, in what batches, and when it
 * stays silent. The client sees the page only through functions over the variables below: the open
 * conversation, the visible ids, the clock and the network. A test can therefore change the world
 * between two batches, mostly from inside `reply`, which runs while a batch is being sent. `sent`
 * collects every request. The last test leaves the client out and measures real rows in the page.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { fill, html } from "../kit/html";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import {
  createDemoReceiptClient,
  type ReceiptAck,
  type ReceiptContext,
  visibleReceiptIds,
} from "./demo-receipt-client";
import { visibleThreadReadAt } from "./thread-visible-receipts";

const context: ReceiptContext = { owner: "me", target: "c", scope: "chat" };

/**
 * Every tenth message is the user's own (m9, m19 and so on) and must not be acknowledged.
 * `created` is the index plus one, so m10 has 11.
 */
const messages = (count: number): ChatMessage[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `m${index}`,
    sender: index % 10 === 9 ? "me" : "peer",
    name: "",
    body: "",
    created: index + 1,
    favorite: 0,
    media: null,
    reply_to: null,
  }));

/**
 * `more` is spread last, so a test can replace the capabilities as a whole.
 */
const page = (count: number, more: Partial<ThreadPage> = {}): ThreadPage => ({
  messages: messages(count),
  capabilities: { demoReceipts: 1 },
  ...more,
});

let sent: ReceiptAck[];
let visible: string[];
let open: ReceiptContext | null;
let reply: () => Promise<unknown>;
let time: number;
let offline: boolean;

const summary = () => sent.map(({ state, messages }) => [state, messages.length]);

function createClient() {
  return createDemoReceiptClient({
    getContext: () => open,
    getVisibleIds: () => visible,
    isOffline: () => offline,
    now: () => time,
    async send(body) {
      sent.push(body);
      return reply();
    },
  });
}

beforeEach(() => {
  sent = [];
  visible = [];
  open = context;
  time = 0;
  offline = false;
  reply = async () => ({ ok: true });
});

test("what is seen is read, in batches; the rest has only arrived; nothing is told twice", async () => {
  const client = createClient();
  visible = messages(150).map(({ id }) => id);
  void client.observe(page(200), context);
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  // Of 200 messages 20 are own ones, which leaves 180. Among the 150 visible ones 135 count, sent
  // as 100 and 35; the other 45 have only arrived.
  expect(summary()).toEqual([
    ["read", 100],
    ["read", 35],
    ["delivered", 45],
  ]);
  await client.flush();
  void client.observe(page(200), context);
  await client.flush();
  expect(sent).toHaveLength(3);
});

test("a server that counts what is read as read needn't be told twice", async () => {
  const client = createClient();
  // The result is the `readAt` of the server's reply, or 0 if the reply has none. The last step
  // shows that the 2 of one conversation isn't carried over to another.
  expect(await client.observe(page(2), context)).toBe(0);
  visible = ["m0", "m1"];
  reply = async () => ({ ok: true, readAt: 2 });
  expect(await client.observe(page(2), context)).toBe(2);
  open = { ...context, target: "another" };
  reply = async () => ({ ok: true });
  expect(await client.observe(page(2), open)).toBe(0);
});

test("a failure is told again later, not with every scrolled pixel", async () => {
  const client = createClient();
  reply = async () => Promise.reject(new Error("offline"));
  void client.observe(page(5), context);
  await client.flush();
  // The clock still stands at 0, so this flush comes too early to try again. At 3000 the same five
  // messages are sent once more.
  await client.flush();
  expect(sent).toHaveLength(1);
  reply = async () => ({ ok: true });
  time = 3000;
  await client.flush();
  expect(summary()).toEqual([
    ["delivered", 5],
    ["delivered", 5],
  ]);
});

test("a message scrolled away before its batch is not read", async () => {
  const client = createClient();
  visible = messages(150).map(({ id }) => id);
  reply = async () => {
    // This runs while the first 100 are being sent. The remaining 35 are no longer visible when
    // their turn comes, so they go out as delivered.
    visible = [];
    return { ok: true };
  };
  void client.observe(page(150), context);
  await vi.waitFor(() =>
    expect(summary()).toEqual([
      ["read", 100],
      ["delivered", 35],
    ]),
  );
});

test("another conversation on the screen stops the acknowledgements of the first", async () => {
  const client = createClient();
  visible = messages(150).map(({ id }) => id);
  reply = async () => {
    // The context changes during the first batch, so the 35 messages left over are not sent at
    // all, not even as delivered.
    open = { ...context, target: "other" };
    return { ok: true };
  };
  void client.observe(page(150), context);
  await client.flush();
  expect(summary()).toEqual([["read", 100]]);
});

// The columns are the name, whether the device is offline, what the page has in addition, and the
// expected number of requests. A cached page alone doesn't prevent an acknowledgement; here it
// takes the missing network as well.
test.each([
  ["a copy that a slow line has brought", false, { offlineCache: true }, 1],
  ["a copy without a network", true, { offlineCache: true }, 0],
  ["a server that takes none", false, { capabilities: { demoGroupReceipts: 1 } }, 0],
] as const)("%s: acknowledgements", async (_, isOffline, more, count) => {
  offline = isOffline;
  const client = createClient();
  void client.observe(page(5, more), context);
  await client.flush();
  expect(sent).toHaveLength(count);
});

test("only rows that somebody really sees count", () => {
  // Without focus nothing counts as seen, and the page of a test run may not have it.
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const list = document.createElement("div");
  list.style.cssText = "position:fixed;inset:0 auto auto 0;width:200px;height:200px;overflow:auto";
  fill(
    list,
    html`${messages(20).map(({ id }) => html`<article data-message-id="${id}" style="height:50px"></article>`)}`,
  );
  const bar = document.createElement("div");
  bar.style.cssText = "position:fixed;left:0;top:0;width:200px;height:30px;z-index:1";
  document.body.append(list, bar);
  const sight = { element: list, messages: messages(20), searching: false };
  const seen = () => visibleReceiptIds({ ...sight, owner: "me" });

  // The list shows 200 pixels, which is m0 to m3 at 50 each. The bar covers 30 pixels of m0, and
  // the 20 that are left are not enough.
  expect(seen()).toEqual(["m1", "m2", "m3"]);
  list.scrollTop = 340; // ten pixels of m6 are left, m9 is an own one, and of m10 there are forty
  expect(seen()).toEqual(["m7", "m8", "m10"]);
  // The newest row in view is m10, whose `created` is 11.
  expect(visibleThreadReadAt(sight)).toBe(11);

  const dialog = document.createElement("dialog");
  document.body.append(dialog);
  // `show` opens the dialog without making it modal, and even so the rows beside it stop counting.
  dialog.show();
  expect(seen()).toEqual([]);
  dialog.remove();
  expect(visibleReceiptIds({ ...sight, owner: "me", searching: true })).toEqual([]);
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  expect(visibleThreadReadAt(sight)).toBe(0);
});
