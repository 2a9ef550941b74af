/*
 * Drives the access form of a topic in a real DOM against a fake server, and checks what it shows,
 * sends and tells. `beforeEach` mounts the form for the owner "anna" and opens it, which starts
 * the first load. The tests then act through `choose` and `press`, and find the writes in `sent`.
 * By replacing `line` or `reading` with a promise of their own they hold a write or a read in
 * flight, and setting `isOpen` to false closes the panel meanwhile.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { hasUnsavedForm } from "../kit/edited-forms";
import { ApiError, readFailed } from "../kit/request-json";
import { mountTopicAccessControls } from "./topic-access-controls";

/**
 * The form gets this as its clock, so the ends that it computes can be compared exactly.
 */
const now = Date.parse("2026-11-03T09:00:00Z");
const dayMs = 86_400_000;
/**
 * "anna" is the owner and therefore can't be chosen, which makes "boris" the first member in the
 * list.
 */
const members = ["anna", "boris", "vera", "gleb"].map((id) => ({ id, name: id }));

let section: HTMLDetailsElement;
/**
 * The writes in the order in which they were begun, without the group and the topic, which are the
 * same for all of them.
 */
let sent: [path: string, body: Record<string, unknown>][];
let access: { restricted: boolean };
let isOpen: boolean;
/**
 * True while the form runs its work through `page.change`.
 */
let isChanging: boolean;
let notices: string[];
/** Settles when the line lets the next requests through. */
let line: Promise<unknown>;
/** Settles when a read is answered. */
let reading: Promise<unknown>;
let grants: { member: string; expiresAt: number | null; canPublish: boolean }[];

const part = <Kind extends Element = HTMLInputElement>(selector: string) => section.querySelector(selector) as Kind;
const status = () => part("[role=status]").textContent;
const shown = () => [
  part<HTMLSelectElement>("[name=term]").selectedOptions[0]?.textContent,
  part("[name=canPublish]").checked,
];

/**
 * The event has to bubble, because the form listens on its root and not on the fields.
 */
function choose(name: string, value: string): void {
  const field = part<HTMLSelectElement>(`[name=${name}]`);
  field.value = value;
  field.dispatchEvent(new Event("change", { bubbles: true }));
}

/**
 * An earlier "Сохранено" can't satisfy the wait: the click replaces the status at once, before
 * anything is awaited.
 */
async function press(button: string): Promise<void> {
  part<HTMLButtonElement>(button).click();
  await vi.waitFor(() => expect(status()).toBe("Сохранено"));
}

beforeEach(async () => {
  sent = [];
  isOpen = true;
  isChanging = false;
  notices = [];
  line = reading = Promise.resolve();
  access = { restricted: false };
  grants = [
    { member: "vera", expiresAt: now + 5 * dayMs, canPublish: true },
    { member: "gleb", expiresAt: null, canPublish: false },
  ];
  const api = async (path: string, body?: Record<string, unknown>) => {
    // a closed panel begins no request, except for a change
    if (!isOpen && !isChanging) throw new Error("Аккаунт или переписка изменились");
    // A call without a body is a read, and gets the settings as they are once `reading` has
    // settled.
    if (!body) {
      await reading;
      return { access, members, grants };
    }
    const { group, topic, ...more } = body;
    // Recorded before the wait, so a test can see that a request has left while its answer is
    // still held back.
    sent.push([path.replace("/topics/topic-access/", ""), more]);
    await line;
    // Takes effect after `line` has settled; a rejected line leaves the topic as it was.
    if (path.endsWith("/configure")) access = { restricted: more.restricted === true };
    return {};
  };
  const notice = (text: string) => notices.push(text);
  async function change(work: () => Promise<unknown>): Promise<void> {
    isChanging = true;
    await work().finally(() => {
      isChanging = false;
    });
  }
  const page = {
    group: { id: "g1" },
    owner: "anna",
    api,
    change,
    notice,
    isCurrent: () => isOpen,
    isRead: () => isOpen,
  };
  section = mountTopicAccessControls(page as never, { id: "t1", title: "Уроки" }, () => now);
  // `hasUnsavedForm` is asked about the whole document, so the section has to be in it.
  document.body.replaceChildren(section);
  section.open = true;
  await vi.waitFor(() => expect(part("[data-grant]")?.matches(":enabled")).toBe(true));
});

test("the form shows what the chosen member has, and keeps it unless the owner changes it", async () => {
  // "boris" has no permission, so the first term and no right to publish are shown.
  expect(shown()).toEqual(["Сутки", false]);
  choose("member", "gleb");
  expect(shown()).toEqual(["Бессрочно", false]);
  choose("member", "vera");
  // Five days after 3 November is 8 November.
  expect(shown()).toEqual([expect.stringMatching(/^До 8 нояб. 2026/), true]);

  // The term is still the existing end, so exactly that end is sent and not one counted from now.
  await press("[data-grant]");
  choose("term", "30");
  await press("[data-grant]");
  const vera = { member: "vera", canPublish: true };
  expect(sent).toEqual([
    ["grant", { ...vera, expiresAt: now + 5 * dayMs }],
    ["grant", { ...vera, expiresAt: now + 30 * dayMs }],
  ]);
});

test("whoever ticks the box and then permits a member has closed the topic to the others", async () => {
  part("[name=restricted]").click();
  choose("member", "boris");
  await press("[data-grant]");
  // The permission comes first, so that closing the topic can't shut "boris" out in between.
  expect(sent).toEqual([
    ["grant", { member: "boris", expiresAt: now + dayMs, canPublish: false }],
    ["configure", { restricted: true }],
  ]);
  // The form was loaded again after the grant: the box now shows the server's state, and the
  // member is still chosen.
  expect([part("[name=restricted]").checked, part("[name=member]").value]).toEqual([true, "boris"]);

  part("[name=restricted]").click();
  choose("term", "7");
  // Saving the restriction alone doesn't load the form again, which would lose the term chosen
  // above.
  await press("[data-configure]");
  expect(sent.at(-1)).toEqual(["configure", { restricted: false }]);
  // the term that nobody has sent yet is still chosen
  expect(shown()).toEqual(["Неделя", false]);
});

for (const [outcome, failure, told] of [
  ["has closed the topic all the same", null, []],
  ["hears that it may be open", "Нет сети", ["Нет подтверждения, что доступ к теме «Уроки» сохранён. Нет сети"]],
] as const) {
  test(`whoever leaves the panel on a slow line ${outcome}`, async () => {
    // Replaced at once, since a promise runs its executor while it is being created.
    let answer = (): void => undefined;
    line = new Promise<void>((resolve, reject) => {
      answer = () => (failure ? reject(new Error(failure)) : resolve());
    });
    part("[name=restricted]").click();
    choose("member", "boris");
    part<HTMLButtonElement>("[data-grant]").click();
    // Both requests have left and wait for the line before the panel closes.
    await vi.waitFor(() => expect(sent.map(([path]) => path)).toEqual(["grant", "configure"]));
    isOpen = false;
    answer();
    // A success sets the restriction and tells nothing; a failure leaves it unset and is told by a
    // notice, as the status line is out of use by then.
    await vi.waitFor(() => expect([access.restricted, notices]).toEqual([!failure, told]));
  });
}

test("without a network nobody is told of a draft, which this form doesn't have", async () => {
  line = Promise.reject(new ApiError("Текст остаётся в черновике", 503));
  part("[name=restricted]").click();
  part<HTMLButtonElement>("[data-configure]").click();
  await vi.waitFor(() => expect(status()).toBe(readFailed));
});

test("a permission whose panel is closed while the newest one is read is changed all the same", async () => {
  choose("member", "vera");
  choose("term", "forever");
  let answer = (): void => undefined;
  reading = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // "vera" has a permission already, so the click first begins a read, while the panel is still
  // open.
  part<HTMLButtonElement>("[data-grant]").click();
  isOpen = false;
  answer();
  // The write starts after the closing and gets through because it runs inside `change`. The right
  // to publish, which nobody touched, goes along.
  await vi.waitFor(() => expect(sent).toEqual([["grant", { member: "vera", expiresAt: null, canPublish: true }]]));
  expect(notices).toEqual([]);
});

test("closing asks from a change until it is saved, also while the newest permission is read", async () => {
  const asks = () => hasUnsavedForm(document);
  // Looking at other members redraws the term and the box, but that is no edit.
  for (const member of ["gleb", "vera"]) choose("member", member);
  expect(asks()).toBe(false);
  choose("term", "30");
  let answer = (): void => undefined;
  reading = new Promise<void>((resolve) => {
    answer = resolve;
  });
  part<HTMLButtonElement>("[data-grant]").click();
  // The read is still held back: nothing has been written yet, so closing must go on asking.
  expect([asks(), sent]).toEqual([true, []]);
  answer();
  await vi.waitFor(() => expect(status()).toBe("Сохранено"));
  expect([asks(), sent.length]).toEqual([false, 1]);

  part("[name=restricted]").click();
  expect(asks()).toBe(true);
  await press("[data-configure]");
  expect(asks()).toBe(false);
});
