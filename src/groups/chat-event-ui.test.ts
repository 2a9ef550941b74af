/*
 * Drives the event card and the creation form in the DOM, with mocks in place of the server calls.
 * `show` puts one card on the page and looks it up anew at each call, because a successful action
 * yields a newly drawn card. The form is filled by field name and then submitted.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ChatEvent } from "./chat-event-records";
import { chatEventRule } from "./chat-event-rule";
import { chatEventCard, chatEventCreateForm, type EventCardOptions } from "./chat-event-ui";

afterEach(() => document.body.replaceChildren());

const hour = 3_600_000;
/**
 * A timer fires after the promise callbacks that are already queued, so a mocked answer has been
 * handled by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
/**
 * The times are relative to now, so the event is still ahead unless a case overrides them.
 */
const event = (more: Partial<ChatEvent> = {}): ChatEvent => ({
  id: "e1",
  scope: "group",
  target: "g",
  owner: "anna",
  title: "Сбор",
  location: "Под часами",
  description: "",
  startsAt: Date.now() + hour,
  endsAt: Date.now() + 2 * hour,
  cancelled: false,
  response: null,
  counts: { going: 2, maybe: 1, declined: 0 },
  ...more,
});

function show(from: ChatEvent, more: Partial<EventCardOptions> = {}) {
  // The mock returns a whole event with the chosen response, as the next card is drawn from the
  // answer and not from the click.
  const respond = vi.fn(async (_: string, response: ChatEvent["response"]) => event({ response }));
  const cancel = vi.fn(async () => event({ cancelled: true }));
  document.body.replaceChildren(chatEventCard(from, { respond, cancel, ...more }));
  const card = () => document.querySelector(".chat-event-card") as HTMLElement;
  // The match is by the beginning because an answer button goes on with its count, as in "Пойду ·
  // 2".
  const button = (text: string) =>
    [...card().querySelectorAll("button")].find((one) => one.textContent?.startsWith(text));
  return { respond, cancel, card, button };
}

test("an answer is given, changed and taken back", async () => {
  const { respond, button } = show(event());
  expect(button("Пойду")?.textContent).toBe("Пойду · 2");
  // The second click comes while the first answer is under way. It must send nothing, so "going"
  // stands only once in the list of calls below.
  for (const _ of [1, 2]) button("Пойду")?.click();
  await settled();
  expect(button("Пойду")?.ariaPressed).toBe("true");
  button("Возможно")?.click();
  await settled();
  button("Отозвать ответ")?.click();
  await settled();
  expect(respond.mock.calls.map(([, status]) => status)).toEqual(["going", "maybe", null]);
  expect(button("Отозвать ответ")).toBeUndefined();
});

test.each([
  ["cancelled", { cancelled: true }, {}, "Мероприятие отменено", undefined],
  ["over", { endsAt: Date.now() }, {}, "Мероприятие завершено", false],
  ["offline", {}, { online: false }, "Сохранено на устройстве. Ответить можно после подключения.", true],
])("%s: nobody can answer", (_, more, options, text, isCancelOff) => {
  const { card, button } = show(event({ response: "going", ...more }), { canCancel: true, ...options });
  expect(card().textContent).toContain(text);
  expect(["Пойду", "Возможно", "Не пойду"].map((name) => button(name)?.disabled)).toEqual([true, true, true]);
  // Three outcomes are told apart: undefined means there is no such button, false that it works,
  // true that it is locked.
  expect(button("Отменить мероприятие")?.disabled).toBe(isCancelOff);
});

test("an event is cancelled after a question", async () => {
  const { cancel, card, button } = show(event(), { canCancel: true });
  button("Отменить мероприятие")?.click();
  expect(document.querySelector(".question")?.textContent).toContain("Отменить мероприятие для всех участников?");
  document.querySelector<HTMLButtonElement>(".question [value=yes]")?.click();
  await vi.waitFor(() => expect(card().textContent).toContain("Мероприятие отменено"));
  expect(cancel).toHaveBeenCalledOnce();
});

/** The text of a date field, in the time zone of this device. */
const local = (ms: number) => new Date(ms - new Date(ms).getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
/**
 * Both texts are cut to the minute, so the expected times below are read back from them and not
 * from the original milliseconds.
 */
const [soon, later] = [local(Date.now() + hour), local(Date.now() + 2 * hour)];

test.each([
  ["no title", " ", soon, later, "title"],
  ["a start that has passed", "Сбор", local(Date.now() - hour), later, "startsAt"],
  ["an end at the start", "Сбор", soon, soon, "endsAt"],
  ["no end", "Сбор", soon, "", "endsAt"],
])("%s is refused at its field; every try that goes out has one id", async (_, title, startsAt, endsAt, wrong) => {
  const create = vi.fn(async () => Promise.reject(new Error("Нет подтверждения")));
  const form = chatEventCreateForm({ create, cancel: vi.fn() });
  document.body.append(form);
  const fill = async (values: Record<string, string>) => {
    for (const [name, value] of Object.entries(values))
      (form.elements.namedItem(name) as HTMLInputElement).value = value;
    // Unlike `submit()`, `requestSubmit()` fires the submit event, so the form's own handler runs.
    form.requestSubmit();
    await settled();
  };
  await fill({ title, startsAt, endsAt });
  expect(form.querySelector("[data-at-field]")?.textContent).toBe(chatEventRule);
  expect(document.activeElement).toBe(form.elements.namedItem(wrong));
  expect(create).not.toHaveBeenCalled();
  // A try without confirmation may still have reached the server, so its repeat has to carry the
  // same id.
  for (const _ of [1, 2]) await fill({ title: " Сбор ", startsAt: soon, endsAt: later });
  const [first, second] = create.mock.calls as unknown as [{ id: string }][];
  expect(first?.[0]).toMatchObject({
    title: "Сбор",
    startsAt: new Date(soon).getTime(),
    endsAt: new Date(later).getTime(),
  });
  expect(second?.[0].id).toBe(first?.[0].id);
});
