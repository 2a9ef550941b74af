/*
 * Tests the poll card and the creation form in the DOM, with mocks for voting, closing, creating
 * and keeping drafts. `show` and `openForm` each put their element on the page and return
 * functions that query it anew, so a test can go on after a redraw or an added row. `create` and
 * `saved` are shared by the form tests and made anew before each test; two forms opened in one
 * test write to the same list, so a draft kept by the first can be handed to the second.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import type { ChatPoll } from "./chat-poll-records";
import { type PollCardOptions, pollCard, pollCreateForm } from "./chat-poll-ui";
import type { PollDraft } from "./poll-form-draft";

afterEach(() => document.body.replaceChildren());

const buttonIn = (place: ParentNode, text: string) =>
  [...place.querySelectorAll("button")].find((button) => button.textContent?.includes(text));
const settled = () => new Promise((resolve) => setTimeout(resolve));

/**
 * `selected` holds the indexes of chosen options, and `counts` goes by index too. The default
 * counts, 2 and 1, add up to the three voters.
 */
const poll = ({
  selected = [] as number[],
  counts = [2, 1],
  ...more
}: Partial<ChatPoll> & { selected?: number[]; counts?: number[] } = {}): ChatPoll => ({
  id: "p1",
  scope: "group",
  target: "g",
  owner: "anna",
  question: "Где ночуем?",
  voters: 3,
  multiple: false,
  closed: false,
  options: ["У мыса", "Турбаза"].map((text, index) => ({
    index,
    text,
    count: counts[index] ?? 0,
    selected: selected.includes(index),
  })),
  ...more,
});

function show(from: ChatPoll, options: Partial<PollCardOptions> = {}) {
  // The answer repeats the selection that was sent, so after a vote the checked boxes come from
  // the returned poll.
  const vote = vi.fn(async (_: string, selection: number[]) => poll({ selected: selection }));
  const close = vi.fn(async () => poll({ closed: true }));
  document.body.append(pollCard(from, { vote, close, ...options }));
  const card = () => document.querySelector(".chat-poll-card") as HTMLElement;
  return {
    vote,
    close,
    card,
    boxes: () => [...card().querySelectorAll("input")],
    press: (text: string) => buttonIn(card(), text)?.click(),
  };
}

test("what is chosen is sent once, and the card becomes what the server answers", async () => {
  const { vote, card, boxes, press } = show(poll());
  expect(card().textContent).toContain("Один вариант · участников: 3");
  boxes()[1]?.click();
  // The second press finds the first vote still under way and must send nothing.
  for (const _ of [1, 2]) press("Сохранить ответ");
  await settled();
  expect(vote.mock.calls).toEqual([["p1", [1]]]);
  expect(boxes().map(({ checked }) => checked)).toEqual([false, true]);
  press("Отозвать ответ");
  await settled();
  // A vote is withdrawn by sending an empty selection.
  expect(vote).toHaveBeenLastCalledWith("p1", []);
  expect(buttonIn(card(), "Отозвать")).toBeUndefined();
});

test("a failure stands in the card, and the choice is still there", async () => {
  const { boxes, card, press } = show(poll({ multiple: true }), { vote: () => Promise.reject(new Error("Нет связи")) });
  for (const box of boxes()) box.click();
  press("Сохранить ответ");
  await settled();
  expect(card().querySelector("[role=status]")?.textContent).toBe("Нет связи");
  // Each pair is checked and disabled: after a failure the boxes have to be usable again, with the
  // choice kept for another try.
  expect(boxes().map(({ checked, disabled }) => [checked, disabled])).toEqual([
    [true, false],
    [true, false],
  ]);
});

test("a poll ends after a question, for those who may end it", async () => {
  expect(buttonIn(show(poll()).card(), "Завершить")).toBeUndefined();
  // The first card has to go, because `card` finds the first one on the page.
  document.body.replaceChildren();
  const { close, card, boxes, press } = show(poll({ selected: [0] }), { canClose: true });
  press("Завершить опрос");
  expect(document.querySelector(".question")?.textContent).toContain("Новые ответы приниматься не будут.");
  expect(close).not.toHaveBeenCalled();
  document.querySelector<HTMLButtonElement>(".question [value=yes]")?.click();
  await vi.waitFor(() => expect(card().textContent).toContain("завершён"));
  expect(boxes().every(({ disabled }) => disabled)).toBe(true);
  // The save button is drawn for a closed poll too, so it must at least be disabled.
  expect(card().querySelectorAll("button:not(:disabled)")).toHaveLength(0);
});

test("the same poll twice on a page keeps two choices apart", () => {
  // Both cards show the poll p1. If the radio buttons took their name from that id, the second
  // click would switch the first choice off and leave one checked input instead of two.
  for (const _ of [1, 2]) document.body.append(pollCard(poll(), { vote: vi.fn(), close: vi.fn() }));
  const [first, second] = document.querySelectorAll<HTMLElement>(".chat-poll-card");
  first?.querySelector("input")?.click();
  second?.querySelector("input")?.click();
  expect(document.querySelectorAll("input:checked")).toHaveLength(2);
});

let create: ReturnType<typeof vi.fn<(value: PollDraft) => Promise<unknown>>>;
let saved: PollDraft[];
beforeEach(() => {
  create = vi.fn(async () => undefined);
  saved = [];
});

function openForm(more: Partial<Parameters<typeof pollCreateForm>[0]> = {}) {
  let made = 0;
  // Counted ids can be foretold: the first one a form makes is id1.
  const makeId = () => `id${++made}`;
  const form = pollCreateForm({
    create,
    cancel: vi.fn(),
    makeId,
    onDraftChange: (value) => void saved.push(value),
    ...more,
  });
  document.body.append(form);
  const rows = () => [...form.querySelectorAll<HTMLInputElement>(".removable input")];
  return {
    form,
    rows,
    status: () => form.querySelector("[role=status]")?.textContent,
    async fill(question: string, ...options: string[]) {
      const add = buttonIn(form, "Добавить вариант");
      // Rows are added until every option has one. The look at the button ends the loop at the
      // limit, where clicks add nothing more.
      while (rows().length < options.length && !add?.disabled) add?.click();
      // The question comes first, so that these fields line up with the values: index 0 is the
      // question and index 1 the first option.
      const fields = [form.querySelector<HTMLInputElement>("[name=question]"), ...rows()];
      for (const [index, value] of [question, ...options].entries()) {
        const field = fields[index];
        if (!field) continue;
        field.value = value;
        // Setting `value` from a script fires no event, so the form has to be told. The event
        // bubbles to reach listeners on an ancestor as well.
        field.dispatchEvent(new Event("input", { bubbles: true }));
      }
      await settled();
    },
    async submit() {
      form.requestSubmit();
      await settled();
    },
  };
}

const rule = "Укажите от 2 до 12 разных непустых вариантов, не длиннее 100 символов каждый";

// The last two columns are the text at the field and the place of the focused input, where 0 is
// the question and -1 means that no input has the focus. For "Да", " ", "Нет" the blank option is
// input 2. Options are compared without regard to capitals and outer blanks, so " да " repeats
// "Да", while a Latin letter makes a different option.
test.each([
  ["a blank question", " ", ["Да", "Нет"], "Введите вопрос опроса", 0],
  ["an empty option", "Едем?", ["Да", " ", "Нет"], rule, 2],
  ["two that differ in capitals and blanks", "Едем?", ["Да", " да "], rule, 2],
  ["a Latin letter that looks like a Cyrillic one", "Едем?", ["Да", "Дa"], undefined, -1],
])("%s", async (_, question, options, told, wrong) => {
  const { form, fill, submit, status } = openForm();
  await fill(question, ...options);
  await submit();
  expect(form.querySelector("[data-at-field]")?.textContent).toBe(told);
  expect([...form.querySelectorAll("input")].indexOf(document.activeElement as HTMLInputElement)).toBe(wrong);
  expect(status() === "Опрос создан").toBe(!told);
  // A refused form must not reach the server at all.
  expect(create).toHaveBeenCalledTimes(told ? 0 : 1);
});

test("there are 2 to 12 options, and their names follow their places", () => {
  const { form, rows } = openForm();
  const remove = () => [...form.querySelectorAll<HTMLButtonElement>(".removable button")];
  const add = buttonIn(form, "Добавить вариант");
  expect(remove().every(({ disabled }) => disabled)).toBe(true);
  // Twelve clicks reach the limit whatever number of rows the form starts with, and those beyond
  // it must add nothing.
  for (let count = 0; count < 12; count += 1) add?.click();
  expect([rows().length, add?.disabled]).toEqual([12, true]);
  expect(document.activeElement).toBe(rows()[11]);
  remove()[0]?.click();
  expect([rows().length, add?.disabled]).toEqual([11, false]);
  // After the first row is removed the former second one has to be called number 1, so the labels
  // can't keep the numbers they were made with.
  expect(rows().map((field) => field.labels?.[0]?.textContent)).toEqual(
    rows().map((_, index) => `Вариант ответа ${index + 1}`),
  );
});

test("who leaves a field for a button finds it where it was: nothing is said anew", async () => {
  const refused = () => Promise.reject(new Error("В другом окне есть более новый черновик."));
  const { form, fill, status } = openForm({ onDraftChange: refused });
  await fill("Едем?");
  // A browser fires `change` when an edited field loses the focus, which is before the click on a
  // button is complete. Text that changed at that moment could move the button away.
  form.querySelector("input")?.dispatchEvent(new Event("change", { bubbles: true }));
  expect(status()).toContain("В другом окне");
});

test("every try goes out under one id, until the server has something else under it", async () => {
  const { fill, submit, status } = openForm();
  await fill("Едем?", "Да", "Нет");
  create.mockRejectedValueOnce(new Error("Нет подтверждения"));
  await submit();
  // The unconfirmed first try may have been stored, so the second repeats id1. This answer says
  // that id1 is taken by another version, so only the third try gets id2.
  create.mockRejectedValueOnce(new ApiError("Прежняя версия уже сохранена.", 409, "request-taken"));
  await submit();
  expect(status()).toBe("Прежняя версия уже сохранена.");
  await submit();
  expect(create.mock.calls.map(([{ id }]) => id)).toEqual(["id1", "id1", "id2"]);
});

test("what is typed is kept with its id, and comes back", async () => {
  const first = openForm();
  // The blank option is kept as typed: a draft may be unfinished, and only submitting checks the
  // rule.
  await first.fill("Едем?", "Да", " ", "Не знаю");
  expect(first.status()).toBe("Черновик опроса сохранён на устройстве");
  expect(saved.at(-1)).toEqual({ id: "id1", question: "Едем?", options: ["Да", " ", "Не знаю"], multiple: false });
  const again = openForm({ initial: saved.at(-1) });
  expect(again.rows().map(({ value }) => value)).toEqual(["Да", " ", "Не знаю"]);
  await again.fill("Едем?", "Да", "Нет", "Не знаю");
  await again.submit();
  expect(create.mock.calls[0]?.[0].id).toBe("id1");
});
