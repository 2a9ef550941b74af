/*
 * Plays dictations against a page with one button, one text field and one status line. The voice
 * comes either from a fake of the browser's recognition or from a `dictate` promise that stands
 * for the phone. Each test binds the button itself, because the choice between the two is made at
 * that moment; what it needs on `window` for this must be there before. The checks read the page
 * and the texts handed to `onText`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fakeSpeech } from "../../tests/speech";
import { fill, html } from "../kit/html";
import { bindDictation, type DictationOptions, dictationSupportText } from "./dictation";

const part = <Kind extends HTMLElement>(selector: string) =>
  (document.querySelector(selector) as Kind | null) ?? expect.fail();
const button = () => part<HTMLButtonElement>("button");
const field = () => part<HTMLTextAreaElement>("textarea");
const status = () => part("p").textContent;
/**
 * The page starts with a bare "🎙", so this look also proves that a dictation has ended and
 * `markButton` has run.
 */
const idle = ["🎙 Надиктовать текст", "false", false];
const look = () => [button().textContent, button().ariaPressed, button().disabled];

let texts: string[];
let stop: () => void;

/**
 * Keeps the function that ends the dictation in `stop`, which `afterEach` calls even if a check
 * has failed.
 */
function bind(options?: DictationOptions): void {
  stop = bindDictation(button(), field(), part("p"), (text) => texts.push(text), options);
}

beforeEach(() => {
  texts = [];
  fakeSpeech();
  fill(document.body, html`<button>🎙</button><textarea></textarea><p></p>`);
});

afterEach(() => {
  stop();
  vi.useRealTimers();
  // Left in place, it would make the next `bind()` choose the phone's dictation.
  delete window.QuilbaPlugins;
});

test("what is said follows what stands there, also what is typed meanwhile", () => {
  bind();
  field().value = "Список:";
  button().click();
  expect([look(), status()]).toEqual([
    ["■ Завершить диктовку", "true", false],
    "Слушаю. Например: «Календарь завтра в 15:30 встреча».",
  ]);
  // Words that are heard but not settled show in the status alone; neither the field nor `onText`
  // gets them yet.
  window.speech.say("купить", "heard");
  expect([field().value, status()]).toEqual(["Список:", "Слышу: купить"]);
  window.speech.say("купить хлеб");
  expect([field().value, status()]).toEqual(["Список: купить хлеб", "Текст распознан. Проверьте дату и время."]);

  // Settled words are added to what the field holds now, so the edit survives. They are trimmed
  // and get one space before them.
  field().value = "Список на среду: купить хлеб,";
  window.speech.say(" молоко");
  expect(field().value).toBe("Список на среду: купить хлеб, молоко");
  window.speech.say("и мёд", "heard");
  // The second press just stops the recognition. Its end then adds the unsettled "и мёд", which
  // makes the third text.
  button().click();
  expect([field().value, look()]).toEqual(["Список на среду: купить хлеб, молоко и мёд", idle]);
  expect(texts).toEqual(["Список: купить хлеб", "Список на среду: купить хлеб, молоко", field().value]);
});

test("whoever writes in the middle of the text goes on there", () => {
  bind();
  field().value = "ab";
  button().click();
  // The cursor is put back only in a focused field, and only if it stood before the end: here at 1
  // of 2. The words still go to the end.
  field().focus();
  field().setSelectionRange(1, 1);
  window.speech.say("c");
  expect([field().value, field().selectionStart]).toEqual(["ab c", 1]);
});

test("a dictation that is ended keeps what was heard, and hears no more", () => {
  bind();
  button().click();
  window.speech.say("почти всё", "heard");
  stop();
  expect([field().value, look(), window.speech.isListening()]).toEqual(["почти всё", idle, false]);
  // Nothing has been heard in these rounds, so the status stays empty. Ending removes both
  // listeners, and the next press adds them anew.
  for (const interruption of ["pagehide", "quilba-call-starting"]) {
    button().click();
    window.dispatchEvent(new Event(interruption));
    expect([look(), status(), window.speech.isListening()]).toEqual([idle, "", false]);
  }
});

test("the microphone of a call is left alone", () => {
  bind();
  window.quilbaCallInProgress = () => true;
  button().click();
  // Removed before the check, so that a failure here leaves no call running for later tests.
  delete window.quilbaCallInProgress;
  expect([window.speech.isListening(), status()]).toEqual([false, expect.stringContaining("Во время звонка")]);
});

test("a full field takes no more than 4000 characters", () => {
  bind();
  field().value = "а".repeat(3990);
  button().click();
  window.speech.say("б".repeat(20));
  // 3990 characters, a space and 9 of the 20 new ones make 4000.
  expect(field().value).toBe(`${"а".repeat(3990)} ${"б".repeat(9)}`);
});

test("it listens for two minutes", () => {
  // The clock must be replaced before the press, which sets the timer of 120 seconds. At its end
  // the recognition is stopped, and its `onend` tells that nothing was heard.
  vi.useFakeTimers();
  bind();
  button().click();
  vi.advanceTimersByTime(119_000);
  expect(window.speech.isListening()).toBe(true);
  vi.advanceTimersByTime(1000);
  expect([look(), status()]).toEqual([idle, "Текст не распознан. Попробуйте ещё раз."]);
});

test.each([
  ["not-allowed", "Разрешите микрофон в настройках браузера."],
  ["network", "Распознавание недоступно. Текст сохранён в форме; можно использовать диктовку клавиатуры."],
])("the error «%s» is told, and the text stays", (error, text) => {
  bind();
  field().value = "Текст";
  button().click();
  window.speech.fail(error);
  expect([field().value, status(), look()]).toEqual(["Текст", text, idle]);
});

test("a browser without recognition leads to the keyboard", () => {
  // The button tries both names when it is pressed, so both must be empty.
  Object.assign(window, { SpeechRecognition: undefined, webkitSpeechRecognition: undefined });
  bind();
  button().click();
  expect(document.activeElement).toBe(field());
  expect(status()).toContain("В этом браузере распознавание недоступно.");
});

const notThere =
  "Системная диктовка недоступна. Если версия приложения прежняя, обновите её. Можно использовать микрофон клавиатуры в поле текста.";

// Each row gives the phone's answer, the field that started as "Врач", and the status. A message
// of the phone is shown only with the code UNAVAILABLE; "Java" gives way to the general text, as
// does an answer that is no record.
test.each<[string, () => Promise<unknown>, text: string, status: string]>([
  ["hears", async () => ({ text: " в 10 " }), "Врач в 10", "Текст распознан. Проверьте дату и время."],
  ["is closed", async () => ({ cancelled: true }), "Врач", "Диктовка отменена. Введённый текст сохранён."],
  ["hears nothing", async () => ({ text: " " }), "Врач", "Текст не распознан. Попробуйте ещё раз."],
  [
    "has none",
    () => Promise.reject(Object.assign(new Error("Включите диктовку."), { code: "UNAVAILABLE" })),
    "Врач",
    "Включите диктовку.",
  ],
  ["fails", () => Promise.reject(new Error("Java")), "Врач", notThere],
  ["is too old", async () => undefined, "Врач", notThere],
])("the phone %s", async (_, dictate, text, told) => {
  bind({ native: true, dictate });
  field().value = "Врач";
  button().click();
  // This holds before the phone answers: everything up to the `await` in `askPhone` runs within
  // the press.
  expect([button().disabled, status()]).toEqual([true, "Открываем системную диктовку Android…"]);
  // The button is released last, after the field and the status have been set, so both can be read
  // then.
  await expect.poll(look).toEqual(idle);
  expect([field().value, status()]).toEqual([text, told]);
});

test("inside the app the phone hears; an answer after the end changes nothing", async () => {
  let answer = (_: unknown) => {};
  const dictate = vi.fn(() => new Promise<unknown>((resolve) => (answer = resolve)));
  window.QuilbaPlugins = { PhoneContacts: { openSettings: async () => undefined, dictate } };
  expect(dictationSupportText()).toContain("Системная диктовка Android.");
  bind();
  button().click();
  button().click();
  expect(dictate).toHaveBeenCalledExactlyOnceWith({});
  // Ending frees the button without waiting for the phone. The answer's job is then no longer the
  // active one, and its text is dropped.
  stop();
  answer({ text: "поздно" });
  await Promise.resolve();
  expect([field().value, look()]).toEqual(["", idle]);
});
