import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import type { PhonebookMatch, PhonebookMember } from "./phonebook-batches";
import type { PhonebookReadResult } from "./phonebook-cache";
import type { PhonebookEntry } from "./phonebook-index";
import { mountPhonebook, type PhonebookScreenOptions, type PhonebookView } from "./phonebook-screen";

const root = document.createElement("div");
let view: PhonebookView | undefined;

const style = document.createElement("style");
// One fixed height for every row makes the positions in the scrolling tests predictable: row n
// begins about n × 128 px down the list.
style.textContent = "[data-key] { height: 128px; overflow: hidden; }";

beforeEach(() => {
  document.body.append(style, root);
});
afterEach(() => {
  // The view goes before its root does. It is then forgotten, so that a test that never gets a
  // view doesn't destroy the previous one again.
  view?.destroy();
  view = undefined;
  root.remove();
});

const entries = (count: number) =>
  Array.from({ length: count }, (_, n) => ({
    deviceId: `d${n}`,
    name: `Имя ${n}`,
    phones: [`8 900 ${1_000_000 + n}`],
  }));
/**
 * Keys 0, 3, 6 and so on are members, with ids such as "m3"; the others were looked up and not
 * found, which is null and not a missing match.
 */
const everyThird = (list: readonly PhonebookEntry[]): PhonebookMatch[] =>
  list.map(({ key }) => [key, Number(key) % 3 === 0 ? { id: `m${key}` } : null]);

/** The list on a screen as high as a phone's, and a record of what happens to it. */
async function open(options: Partial<PhonebookScreenOptions> & { book?: PhonebookReadResult["contacts"] } = {}) {
  // Read anew by each `readContacts`, so a test can change the phone's address book by assigning
  // `phone.book` before a reload.
  const phone = { book: options.book ?? entries(5000) };
  const messages: PhonebookMember[] = [];
  const invited: string[] = [];
  const screen = mountPhonebook({
    root,
    readContacts: async () => ({ contacts: phone.book, complete: true }),
    matchContacts: async (list) => everyThird(list),
    onMessage: (member) => messages.push(member),
    onInvite: ({ key }) => invited.push(key),
    onReady(ready) {
      view = ready;
    },
    ...options,
  });
  const area = root.querySelector(".phonebook") as HTMLElement;
  Object.assign(area.style, { height: "600px", overflow: "auto" });
  // The promise `screen` is wrapped in an object, so awaiting `open` doesn't wait for it. A test
  // can therefore act while the first read is still running.
  return { screen, area, phone, messages, invited };
}

const status = () => root.querySelector("[role=status]")?.textContent;
const rows = () => [...root.querySelectorAll<HTMLElement>("[data-key]")];
const rowOf = (key: string) => root.querySelector(`[data-key="${key}"]`) as HTMLElement;
/**
 * The texts come in the order of the page: name, number, mark, then the links and the button.
 */
const partsOf = (key: string) =>
  [...rowOf(key).querySelectorAll("b, span, small, a, button")].map((part) => part.textContent);
const field = () => root.querySelector("input") as HTMLInputElement;

function search(text: string): void {
  field().value = text;
  // Setting the value from code fires no event, so the input event is sent by hand.
  field().dispatchEvent(new Event("input"));
}

test("every row says how its entry can be reached", async () => {
  // The entries get poorer step by step: name and number, number only, address only, and something
  // that isn't an entry at all. Each still gets a row, and the title falls back from the name to
  // the number and then to a fixed text.
  const book = [
    { name: "Алеся", phones: ["8 927 000-12-90", "доб. 5"] },
    { name: "", phone: "+7 905 000-77-16 " },
    { email: "gromov@mail.example" },
    "unreadable",
  ];
  const { screen, messages, invited } = await open({ book });
  await screen;
  expect(status()).toBe("Контактов: 4 · найдено: 4");
  const phone = ["Позвонить по SIM", "SMS"];
  expect(partsOf("0")).toEqual(["Алеся", "8 927 000-12-90", "Есть в QUILBA", ...phone, "Написать"]);
  const stranger = ["Не найден в демоверсии", ...phone, "Пригласить"];
  expect(partsOf("1")).toEqual(["+7 905 000-77-16", "+7 905 000-77-16", ...stranger]);
  expect(partsOf("2").slice(0, 2)).toEqual(["Контакт без имени", "gromov@mail.example"]);
  expect(partsOf("3").slice(0, 2)).toEqual(["Контакт без имени", "Без номера"]);
  expect(rowOf("0").querySelector("a")?.getAttribute("href")).toBe("tel:89270001290");
  // The first button of a row depends on the match: key 0 is a member and gets a message, key 1
  // isn't and gets an invitation.
  for (const key of ["0", "1"]) rowOf(key).querySelector("button")?.click();
  expect([messages, invited]).toEqual([[{ id: "m0" }], ["1"]]);
});

test.each([
  ["ЁЖИК", ["0"]],
  ["ежик 90", ["0"]],
  ["90 еж", ["0"]],
  ["+7 (905)", ["1"]],
  ["000 77", ["1"]],
  ["gromov@", ["2"]],
  ["никто", []],
])("a search for %j", async (text, keys) => {
  // The short number 112 stands first in Антон's entry, so a row that simply showed the first
  // number would fail the last check of this test.
  const book = [
    { name: "Серёжа  Ёжиков", phones: ["8 927 000-12-90"] },
    { name: "Антон", phones: ["112", "+7 905 000-77-16"] },
    { name: "Илья", email: "Gromov@mail.example" },
  ];
  await (await open({ book })).screen;
  search(text);
  expect(rows().map(({ dataset }) => dataset.key)).toEqual(keys);
  expect(status()).toBe(`Контактов: 3 · найдено: ${keys.length}`);
  // the row shows the number that matches the search
  if (keys[0] === "1") expect(partsOf("1")[1]).toBe("+7 905 000-77-16");
});

test("no place of a long list is blank, and only what is near the view is in the page", async () => {
  const { screen, area } = await open();
  await screen;
  // The 5000 rows are 640,000 px high, so 639,000 is close to the end. The last step jumps from
  // there back to the top, where none of the rows just drawn can be used again.
  for (const place of [0, 700, 90_000, 639_000, 20]) {
    area.scrollTop = place;
    // The scroll event arrives with the next frame, and drawing may take a frame of its own, so
    // the rows are measured after two.
    await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    const { top, bottom } = area.getBoundingClientRect();
    const boxes = rows().map((row) => row.getBoundingClientRect());
    expect(boxes[0]?.top).toBeLessThanOrEqual(top);
    expect(boxes.at(-1)?.bottom).toBeGreaterThanOrEqual(bottom - 1);
    // A view of 600 px shows at most six rows of 128 px; the rest of the allowance is for rows
    // kept ready around it.
    expect(boxes.length).toBeLessThan(60);
  }
});

test("a refresh that nobody pressed keeps the place, the marks and the rows, and follows what has changed", async () => {
  const asked: boolean[] = [];
  const { screen, area, phone } = await open({
    async matchContacts(list, _, { mayKeep }) {
      asked.push(mayKeep);
      return everyThird(list);
    },
  });
  await screen;
  area.scrollTop = 90_000;
  await expect.poll(() => rowOf("705")).toBeTruthy();
  const changes = new MutationObserver(() => undefined);
  changes.observe(root, { subtree: true, childList: true, characterData: true, attributes: true });
  // Equal content in new objects, as a second read of the phone would give. Comparing by identity
  // would take every entry for a changed one.
  phone.book = structuredClone(phone.book);
  await view?.reload();
  expect(changes.takeRecords()).toEqual([]);
  expect(asked).toEqual([true, true]);

  const offset = () => {
    // Looks for the name, because the key is only a position: the new entry at the top turns key
    // 705 into 706.
    const row = rows().find((row) => row.textContent?.includes("Имя 705"));
    return Math.round((row?.getBoundingClientRect().top ?? 0) - area.getBoundingClientRect().top);
  };
  const before = offset();
  // the book gets a new entry at the top, and another number for an entry in view
  const changed = structuredClone(phone.book) as ReturnType<typeof entries>;
  changed.splice(706, 1, { deviceId: "d706", name: "Имя 706", phones: ["8 999 000-00-00"] });
  phone.book = [{ deviceId: "new", name: "Новый", phones: [] }, ...changed];
  await view?.reload();
  // The new row adds 128 px above the view, so the row stays in place only if the scroll position
  // moves by as much.
  expect(offset()).toBe(before);
  // Entry 706 has moved down by one place and is now key 707.
  expect(partsOf("707")[1]).toBe("8 999 000-00-00");
  root.querySelector<HTMLButtonElement>("[data-icon=refresh]")?.click();
  // Three loads without a press may use a stored result; only the press on refresh demands a new
  // check.
  await expect.poll(() => asked).toEqual([true, true, true, false]);
});

test.each<[string, Partial<PhonebookReadResult>, string]>([
  ["chosen entries", { complete: false, permission: "limited" }, "Доступны только выбранные контакты"],
  ["half of the book", { complete: false }, "Телефон передал только часть контактов"],
  ["an old copy", { complete: false, cached: true, readFailed: true }, "Сохранённая копия · обновление телефона"],
])("%s: the screen says so", async (_, result, text) => {
  const contacts = entries(3);
  await (await open({ readContacts: async () => ({ contacts, complete: true, ...result }) })).screen;
  // The status may go on after this text, so only a part of it is compared.
  expect(status()).toContain(`Контактов: 3 · найдено: 3 · ${text}`);
  expect(field().ariaLabel).toBe(
    result.permission === "limited" ? "Поиск по разрешённым контактам" : "Поиск по всей телефонной книге",
  );
});

test("a refusal empties the list and says why", async () => {
  const read = vi.fn(async () => ({ contacts: entries(3), complete: true }));
  await (await open({ readContacts: read })).screen;
  // Only the next read fails. The one after it uses the original answer again, which shows that a
  // refusal doesn't end the view.
  read.mockRejectedValueOnce(new Error("Доступ к контактам изменился."));
  await view?.reload();
  expect([status(), rows()]).toEqual(["Доступ к контактам изменился.", []]);
  await view?.reload();
  expect(rows()).toHaveLength(3);
});

test("the check of members fails: what is known stays, the rest can be asked again", async () => {
  let works = false;
  const { screen, invited } = await open({
    book: entries(2),
    async matchContacts(list, onBatch) {
      if (works) return everyThird(list);
      // Key 0 is answered before the failure and key 1 is not, so one row keeps its result while
      // the other offers another try.
      onBatch([["0", { id: "m0" }]]);
      throw new Error("Нет сети");
    },
  });
  await screen;
  expect(status()).toBe("Контактов: 2 · найдено: 2 · Проверка QUILBA недоступна");
  expect(partsOf("0").at(-1)).toBe("Написать");
  expect(partsOf("1").at(-1)).toBe("Повторить проверку");
  const reading = view?.reload();
  // Pressed during a reload, when it still isn't known whether key 1 is a member. This must not
  // count as an invitation.
  rowOf("1").querySelector("button")?.click();
  await reading;
  expect(invited).toEqual([]);
  works = true;
  rowOf("1").querySelector("button")?.click();
  await expect.poll(() => partsOf("1").at(-1)).toBe("Пригласить");
});

test("reads never overlap: whatever is wished meanwhile is one more", async () => {
  let running = 0;
  let reads = 0;
  const { screen } = await open({
    async readContacts() {
      reads += 1;
      running += 1;
      expect(running).toBe(1);
      await new Promise((done) => setTimeout(done, 50));
      running -= 1;
      return { contacts: entries(2), complete: true };
    },
  });
  // All five wishes fall into the first read, which takes 50 ms, and together they cause a single
  // further read. The view must be available by now, or the wishes would reach nothing.
  for (let wish = 0; wish < 5; wish++) void view?.reload();
  await screen;
  // Long enough for the second read to end and for an unwanted third one to begin.
  await new Promise((done) => setTimeout(done, 200));
  expect(reads).toBe(2);
});

test("a server that has been asked enough for today is not asked again until somebody presses", async () => {
  const text = "Сегодня проверено слишком много номеров. Повторите завтра.";
  const matchContacts = vi.fn(async () => Promise.reject(new ApiError(text, 429)));
  const { screen } = await open({ book: entries(3), matchContacts });
  await screen;
  // With status 429 the server's own sentence is added, unlike the plain failure above, whose
  // message stays out of the status.
  expect(status()).toBe(`Контактов: 3 · найдено: 3 · Проверка QUILBA недоступна. ${text}`);
  await view?.reload();
  expect(matchContacts).toHaveBeenCalledOnce();
  expect(status()).toContain(text);
  // A press lifts the pause that the reload has just respected, so the second request is made
  // although the server refused the first.
  rowOf("0").querySelector<HTMLElement>(":scope > button")?.click();
  await vi.waitFor(() => expect(matchContacts).toHaveBeenCalledTimes(2));
});
