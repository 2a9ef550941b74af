import type { Api } from "../app/app";
import { keepRequest } from "../forms/kept-fields";
import { orElse, reportFault } from "../kit/faults";
import { fill, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { longestNote } from "../model/longest-texts";
import { bindDictation } from "../notes/dictation";
import { createDirectNotes } from "../notes/direct-notes";

/** «KVI-помощник»: somebody speaks or writes, the server's model turns it into a text, and a notebook keeps the result. */

/** The server gives its model almost this long to answer. */
const answerMs = 120_000;

const screen = html`
  <h1>Я KVI-помощник</h1>
  <p class="lead">Скажи мне — помогу записать мысль, составить текст или список дел.</p>
  <button id="helperVoice" class="listen" type="button" aria-pressed="false"><span class="glyph">🎙 </span>Скажи мне</button>
  <p class="hint">Диктовка зависит от браузера и может обрабатываться его поставщиком. Микрофон включается только по нажатию. Не диктуйте пароли, паспортные или медицинские сведения.</p>
  <form id="helperTexts" hidden><input type="hidden" name="requestId"></form>
  <label>Ваш текст<textarea id="helperInput" form="helperTexts" name="input" maxlength="2500" rows="4" autocomplete="off" dir="auto" placeholder="Например: составь вежливое сообщение о переносе встречи"></textarea></label>
  <div class="plates"><button type="button" data-helper-mode="rewrite" data-icon="edit">Красивый текст</button><button type="button" data-helper-mode="plan" data-icon="tasks">Список дел</button><button type="button" data-helper-mode="answer" data-icon="chats">Ответить</button></div>
  <p class="hint">Кнопка ИИ отправляет только этот текст локальной модели на сервере QUILBA. Модель может ошибаться; другие переписки и документы ей недоступны.</p>
  <p id="helperStatus" role="status"></p>
  <label>Результат — можно изменить<textarea id="helperResult" form="helperTexts" name="result" maxlength="6000" rows="6" autocomplete="off" dir="auto"></textarea></label>
  <div class="action-bar"><button id="helperSave" class="primary" type="button">В блокнот</button><button id="helperFavorite" class="icon-only" data-icon="star" type="button" title="В избранное блокнота">☆ В избранное блокнота</button><button id="helperCopy" class="icon-only" data-icon="copy" type="button" title="Копировать">Копировать</button></div>
  <a class="text-button" data-icon="note" href="/#notebook">Открыть блокнот</a>`;

interface HelperTexts {
  /** The id of the note that these texts become. */
  requestId: string;
  input: string;
  result: string;
}

function readTexts(value: unknown): HelperTexts {
  if (!isRecord(value)) throw new Error("Сохранённый текст не читается");
  const { requestId, input, result } = value;
  return { requestId: textOf(requestId) || uuid(), input: textOf(input), result: textOf(result) };
}

/**
 * Draws the assistant, with the texts that the device has kept for `owner`. Answers with a function that ends a running
 * dictation.
 */
export function renderHelper(root: HTMLElement, api: Api, owner: Promise<string>): () => void {
  fill(root, screen);
  const part = <Kind extends HTMLElement>(id: string) => root.querySelector(`#helper${id}`) as Kind;
  const [input, result] = [part<HTMLTextAreaElement>("Input"), part<HTMLTextAreaElement>("Result")];
  const [status, voice] = [part("Status"), part<HTMLButtonElement>("Voice")];
  const modes = [...root.querySelectorAll<HTMLButtonElement>("[data-helper-mode]")];
  const saves = [part<HTMLButtonElement>("Save"), part<HTMLButtonElement>("Favorite")];
  const notes = createDirectNotes(api);
  const texts = part<HTMLFormElement>("Texts");
  const request = texts.elements.namedItem("requestId") as HTMLInputElement;
  request.value = uuid();

  /** The fields lie outside of their form, which hears of their changes here. */
  const textChanged = () => texts.dispatchEvent(new Event("input"));
  for (const field of [input, result]) field.addEventListener("input", textChanged);

  async function keepTexts() {
    const opened = keepRequest<HelperTexts>(texts, {
      owner: await owner,
      target: "assistant",
      maxLength: 16_000,
      read: readTexts,
      // another tab of the page may have taken the fields out of their form
      valuesOf: () => ({ requestId: request.value, input: input.value, result: result.value }),
      fillForm(_, values) {
        request.value = values.requestId;
        input.value = values.input;
        result.value = values.result;
      },
    });
    // what was typed before the account was known is newer than what the device has
    if (input.value || result.value) textChanged();
    return opened;
  }
  const kept = keepTexts().catch(orElse(null));

  function showStatus(text: string, isError = false): void {
    status.textContent = text;
    status.className = isError ? "form-error error" : "";
    // the line stands between two long fields and may be out of view
    status.scrollIntoView({ block: "nearest" });
  }
  // the dictation writes into the same line: its texts must not look like an error
  voice.addEventListener("click", () => {
    status.className = "";
  });
  const stopDictation = bindDictation(voice, input, status, textChanged);

  /** Runs `work` while these buttons are disabled, and shows its failure. */
  async function runLocked(buttons: HTMLButtonElement[], work: () => Promise<void>): Promise<void> {
    for (const button of buttons) button.disabled = true;
    try {
      await work();
    } catch (error) {
      showStatus(failureText(error), true);
    } finally {
      for (const button of buttons) button.disabled = false;
    }
  }

  function askModel(mode: string): Promise<void> | void {
    stopDictation();
    const text = input.value.trim();
    if (!text) return showStatus("Сначала скажите или напишите текст.");
    showStatus("Готовлю черновик…");
    const before = result.value;
    return runLocked(modes, async () => {
      const reply = await api("assistant", { mode, text }, undefined, { timeoutMs: answerMs });
      if (!isRecord(reply)) throw new Error("Помощник не ответил. Повторите.");
      if (!texts.isConnected) return;
      // whoever has written there meanwhile keeps his text
      const written = result.value === before ? "" : result.value;
      result.value = [written, textOf(reply.text)].filter(Boolean).join("\n\n");
      textChanged();
      showStatus(textOf(reply.notice));
    });
  }

  function saveNote(pinned: boolean): Promise<void> | void {
    stopDictation();
    const body = (result.value || input.value).trim();
    if (!body) return showStatus("Нечего сохранять.");
    if (body.length > longestNote)
      return showStatus(`Для заметки сократите результат до ${longestNote} символов.`, true);
    return runLocked(saves, async () => {
      async function send(own: { requestId?: string }): Promise<void> {
        const notebook = await notes.findTopic("Мои заметки", () => true);
        await notes.save({ notebook, body, pinned, source: "KVI-помощник", ...own });
      }
      const draft = await kept;
      // what stands in the notebook needs no copy here any more. The fields stay as they are until the page is left
      await (draft ? draft.submit(({ requestId }) => send({ requestId })) : send({}));
      request.value = uuid();
      showStatus(pinned ? "Сохранено в избранных заметках." : "Сохранено в блокноте.");
    });
  }

  async function copy(): Promise<void> {
    try {
      await navigator.clipboard.writeText(result.value || input.value);
      showStatus("Скопировано.");
    } catch (error) {
      reportFault(error);
      showStatus("Выделите текст и скопируйте вручную.");
    }
  }

  for (const button of modes) button.onclick = () => askModel(button.dataset.helperMode ?? "");
  part("Save").onclick = () => saveNote(false);
  part("Favorite").onclick = () => saveNote(true);
  part("Copy").onclick = copy;
  return stopDictation;
}
