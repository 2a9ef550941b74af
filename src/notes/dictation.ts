import { cutText } from "../kit/cut-text";
import { reportFault } from "../kit/faults";
import { isCallInProgress } from "../kit/media-in-use";
import { isRecord, textOf } from "../kit/records";
import { longestNote } from "../model/longest-texts";

/**
 * Speech becomes text in a field: through the phone's own dictation inside the app, through the browser's recognition
 * elsewhere. What the person types meanwhile stays, and what is said next follows it.
 */

/** The part of the browser's speech recognition that is used here: TypeScript has no type for it. */
interface Recognition {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  onresult: ((event: Pick<SpeechRecognitionEvent, "results">) => void) | null;
  onerror: ((event: Pick<SpeechRecognitionErrorEvent, "error">) => void) | null;
  onend: (() => void) | null;
  start(): void;
  stop(): void;
  abort(): void;
}

declare global {
  interface Window {
    SpeechRecognition?: new () => Recognition;
    webkitSpeechRecognition?: new () => Recognition;
  }
}

export interface DictationOptions {
  /** Whether to use the phone's own dictation: by default inside the app only. */
  native?: boolean;
  /** The phone's dictation, for tests. */
  dictate?: () => Promise<unknown>;
}

const longestMs = 120_000;
const recognised = "Текст распознан. Проверьте дату и время.";
const nothingHeard = "Текст не распознан. Попробуйте ещё раз.";

export const usesNativeDictation = (): boolean =>
  window.QuilbaDevice !== undefined || window.QuilbaPlugins !== undefined;

export const nativeDictation = async (): Promise<unknown> => window.QuilbaPlugins?.PhoneContacts?.dictate?.({});

/** Says beside the button which service hears the voice. */
export const dictationSupportText = (): string =>
  usesNativeDictation()
    ? "Системная диктовка Android. Сервис телефона может использовать интернет. Можно также использовать микрофон клавиатуры."
    : "Распознавание выполняет браузер; он может передавать голос своему сервису. Можно использовать диктовку клавиатуры телефона.";

/** Other messages of the phone are written for developers. */
function phoneFailure(error: unknown): string {
  if (isRecord(error) && error.code === "UNAVAILABLE" && textOf(error.message)) return textOf(error.message);
  return "Системная диктовка недоступна. Если версия приложения прежняя, обновите её. Можно использовать микрофон клавиатуры в поле текста.";
}

/**
 * Makes a dictation button. `onText` gets the whole text of the field after every change. Gives the function that ends a
 * dictation.
 */
export function bindDictation(
  button: HTMLButtonElement,
  field: HTMLTextAreaElement,
  status: HTMLElement,
  onText: (text: string) => void,
  { native = usesNativeDictation(), dictate = nativeDictation }: DictationOptions = {},
): () => void {
  /** The running dictation. Results of any other one are dropped. */
  let active: { recognition?: Recognition; heard: string; timer?: ReturnType<typeof setTimeout> } | null = null;

  function showStatus(text: string): void {
    status.textContent = text;
  }

  function markButton(isListening: boolean): void {
    const glyph = document.createElement("span");
    glyph.className = "glyph";
    glyph.textContent = isListening ? "■ " : "🎙 ";
    button.replaceChildren(glyph, isListening ? "Завершить диктовку" : "Надиктовать текст");
    button.ariaPressed = String(isListening);
    button.disabled = false;
  }

  function append(text: string): void {
    const { value, selectionStart: place } = field;
    const gap = value === "" || /\s$/.test(value) ? "" : " ";
    field.value = cutText(`${value}${gap}${text}`.trim(), longestNote);
    // the cursor of somebody who types in the middle of the text stays there
    if (document.activeElement === field && place < value.length) field.setSelectionRange(place, place);
    onText(field.value);
  }

  /** Ends the dictation. Words that the browser has heard, but not settled, are added to the text. */
  function endDictation(): void {
    if (!active) return;
    const { heard, timer } = active;
    active = null;
    clearTimeout(timer);
    for (const event of ["pagehide", "quilba-call-starting"]) window.removeEventListener(event, stop);
    if (heard) {
      append(heard);
      showStatus(recognised);
    }
    markButton(false);
  }

  function begin(job: NonNullable<typeof active>): void {
    active = job;
    window.addEventListener("pagehide", stop);
  }

  async function askPhone(): Promise<void> {
    const job = { heard: "" };
    begin(job);
    const isCurrent = () => active === job && field.isConnected;
    button.disabled = true;
    showStatus("Открываем системную диктовку Android…");
    try {
      const reply = await dictate();
      if (!isCurrent()) return;
      if (!isRecord(reply)) throw new Error("an older app has no dictation");
      if (reply.cancelled === true) return showStatus("Диктовка отменена. Введённый текст сохранён.");
      const text = textOf(reply.text).trim();
      if (text) append(text);
      showStatus(text ? recognised : nothingHeard);
    } catch (error) {
      if (isCurrent()) showStatus(phoneFailure(error));
    } finally {
      if (active === job) endDictation();
    }
  }

  function listen(recognition: Recognition): void {
    const job: NonNullable<typeof active> = { recognition, heard: "" };
    begin(job);
    // the words of a call must not be written into a note
    window.addEventListener("quilba-call-starting", stop);
    /** How many settled results have been added to the field. */
    let taken = 0;
    const isCurrent = () => active === job;

    recognition.lang = "ru-RU";
    recognition.continuous = true;
    recognition.interimResults = true;
    recognition.onresult = ({ results }) => {
      if (!isCurrent() || !field.isConnected) return;
      const wordsOf = (parts: SpeechRecognitionResult[]) =>
        parts
          .map((part) => part[0]?.transcript.trim() ?? "")
          .join(" ")
          .trim();
      const all = Array.from(results);
      const settled = all.filter(({ isFinal }) => isFinal);
      const text = wordsOf(settled.slice(taken));
      taken = settled.length;
      job.heard = wordsOf(all.filter(({ isFinal }) => !isFinal));
      if (text) append(text);
      showStatus(job.heard ? `Слышу: ${job.heard}` : recognised);
    };
    recognition.onerror = ({ error }) => {
      if (!isCurrent()) return;
      endDictation();
      showStatus(
        error === "not-allowed"
          ? "Разрешите микрофон в настройках браузера."
          : "Распознавание недоступно. Текст сохранён в форме; можно использовать диктовку клавиатуры.",
      );
    };
    recognition.onend = () => {
      if (!isCurrent()) return;
      if (taken === 0 && !job.heard) showStatus(nothingHeard);
      endDictation();
    };
    markButton(true);
    showStatus("Слушаю. Например: «Календарь завтра в 15:30 встреча».");
    try {
      recognition.start();
      job.timer = setTimeout(() => recognition.stop(), longestMs);
    } catch (error) {
      reportFault(error);
      endDictation();
      showStatus("Не удалось включить распознавание.");
    }
  }

  button.onclick = () => {
    if (active) return active.recognition?.stop();
    // a phone gives the microphone to one of them only: the other person would hear nothing
    if (isCallInProgress()) return showStatus("Во время звонка можно написать текст. Надиктуйте его после разговора.");
    if (native) return void askPhone();
    const Recognition = window.SpeechRecognition ?? window.webkitSpeechRecognition;
    if (Recognition) return listen(new Recognition());
    showStatus(
      "В этом браузере распознавание недоступно. Используйте микрофон клавиатуры телефона в поле текста или сохраните аудиозапись ниже.",
    );
    field.focus();
  };

  function stop(): void {
    const recognition = active?.recognition;
    if (recognition) showStatus("");
    endDictation();
    recognition?.abort();
  }
  return stop;
}
