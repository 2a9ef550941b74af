/*
 * Mounts the search on a small page whose `fetch` is replaced: it records each request in `asked`
 * and replies with whatever `answer` holds at that moment. The tests type into the field or submit
 * the form, then wait for the text of the section.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { mountMemberSearch } from "./demo-member-search";

/**
 * The owner, anna, is filtered out and the person without an id is dropped, so a search that
 * returns this list says "Найдено: 2".
 */
const people = [
  { id: "anna", name: "Анна" },
  { id: "boris", name: "Борис", nickname: "boris", phone: "+79160001422" },
  { id: "vera", nickname: "vera" },
  { name: "никто" },
];

let life: Lifetime;
let asked: { query: string; account: string | null; signal: AbortSignal | null | undefined }[];
let answer: () => Promise<Response>;
let search: HTMLInputElement;
const leaveIfSignedOut = vi.fn();
const write = vi.fn(async () => undefined);

const section = () => document.querySelector("section") as HTMLElement;
/**
 * A hidden section reads as empty, although its old text is still in the page.
 */
const text = () => (section().hidden ? "" : (section().textContent?.replace(/\s+/g, " ").trim() ?? ""));
/**
 * Submitting searches at once, without the pause that follows typing.
 */
const submit = () => search.form?.requestSubmit();

function type(value: string): void {
  search.value = value;
  search.dispatchEvent(new InputEvent("input", { bubbles: true }));
}

beforeEach(() => {
  document.body.innerHTML = '<main style="height:600px;overflow:auto"><form><input></form><div id="list"></div></main>';
  search = document.querySelector("input") as HTMLInputElement;
  search.form?.addEventListener("submit", (event) => event.preventDefault());
  life = createLifetime();
  asked = [];
  answer = async () => Response.json(people);
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, options) => {
    const query = new URL(String(url), location.href).searchParams.get("q") ?? "";
    asked.push({ query, account: new Headers(options?.headers).get("x-quilba-account"), signal: options?.signal });
    return answer();
  });
  mountMemberSearch({
    account: { owner: "anna", leaveIfSignedOut },
    search,
    scroller: document.querySelector("main") as HTMLElement,
    life,
    list: document.querySelector("#list") as HTMLElement,
    openProfile: () => undefined,
    write,
  });
});
afterEach(() => {
  // Ends the search of this test, so that no timer or request of it reaches the next page.
  life.end();
  vi.restoreAllMocks();
  // `leaveIfSignedOut` and `write` are shared by the tests, and a later one expects exactly one
  // call.
  vi.clearAllMocks();
});

test("quick typing asks once, for the account of the page, which is not among the found", async () => {
  // Each input restarts the 300 ms pause, so only the last text, "вер", is sent.
  for (const part of ["в", "ве", "вер"]) type(part);
  expect(text()).toBe("");
  await vi.waitFor(() => expect(text()).toContain("Найдено: 2"));
  expect(asked).toMatchObject([{ query: "вер", account: "anna" }]);
  expect(text()).toContain("Борис@boris · +79160001422");
  document.querySelector<HTMLElement>('[data-member="vera"] [data-do="write"]')?.click();
  expect(write).toHaveBeenCalledWith("vera");
  // One character is below the minimum of two. The section disappears at once, without waiting for
  // the pause.
  type("в");
  expect(text()).toBe("");
});

test("a newer search ends the older one, whose answer is dropped", async () => {
  let reply = (_: Response) => {};
  // This answer stays open until `reply` is called, and it ignores the abort signal, so it can
  // arrive too late on purpose.
  answer = () => new Promise((resolve) => (reply = resolve));
  type("бор");
  submit();
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(section().ariaBusy).toBe("true");
  // a hidden section that loads for ever would hold updates of the app back
  type("б");
  expect(section().ariaBusy).toBeNull();
  answer = async () => Response.json([]);
  type("никого");
  submit();
  await vi.waitFor(() => expect(text()).toContain("Совпадений среди доступных профилей нет."));
  expect(asked[0]?.signal?.aborted).toBe(true);
  reply(Response.json(people));
  // Gives the late answer time to pass through the waiting promises. Without it, the last check
  // would run before an old result could do any harm.
  await new Promise((done) => setTimeout(done));
  expect(text()).toContain("Совпадений среди доступных профилей нет.");
});

test.each([
  [
    "no connection",
    async () => Promise.reject(new TypeError("fetch")),
    "Поиск не завершён. Повторите при подключении.",
  ],
  [
    "no network, by the service worker",
    async () => Response.json({ error: "Нет связи." }, { status: 503 }),
    "Поиск не завершён. Повторите при подключении.",
  ],
  ["no list", async () => Response.json({}), "Некорректный ответ поиска"],
  [
    "somebody else's session",
    async () => Response.json({ error: "Другой аккаунт." }, { status: 409 }),
    "Другой аккаунт.",
  ],
])("%s is said", async (_, reply, said) => {
  answer = reply;
  type("борис");
  submit();
  await vi.waitFor(() => expect(text()).toContain(said));
  // Every failure of a current search is passed on, including those that have nothing to do with
  // the session.
  expect(leaveIfSignedOut).toHaveBeenCalledOnce();
});
