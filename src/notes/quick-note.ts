import { findProfile } from "../account/profile-wish";
import type { App } from "../app/app";
import { FieldError } from "../forms/field-error";
import { createFormRun } from "../forms/form-run";
import { openPanel } from "../forms/panel";
import { html, type Markup } from "../kit/html";
import { localDateInput } from "../kit/local-time";
import { partsOf } from "../kit/parts";
import { failPlainly } from "../kit/request-json";
import { longestNote } from "../model/longest-texts";
import { bindDictation, dictationSupportText } from "./dictation";
import { createDirectNotes } from "./direct-notes";
import { attachmentFields, bindNoteAttachment } from "./note-attachment";
import { parseDictation } from "./parse-dictation";

/** «Голосовая заметка»: a note that is written or spoken on any screen, and goes to the server at once. */

export interface QuickNoteRequest {
  notebook: string;
  body: string;
  source: "Быстрая запись";
  due_at: number | null;
  media: string | null;
}

const notebookTitle = "Быстрые записи";

const form = (now: number): Markup => html`<form id="quickNoteForm">
  <label>Куда записать<select name="destination" autocomplete="off"><option value="note">Блокнот</option><option value="calendar">Блокнот и календарь</option></select></label>
  <label>Текст<textarea name="body" maxlength="${longestNote}" rows="3" autocomplete="off" dir="auto" placeholder="Например: календарь завтра в 15:30 встреча"></textarea></label>
  <div class="dictation"><button class="listen" type="button" aria-pressed="false"><span class="glyph">🎙 </span>Надиктовать текст</button>
    <p class="hint">${dictationSupportText()}</p><p role="status" data-heard></p></div>
  <label hidden>Дата и время<input type="datetime-local" name="due" autocomplete="off" value="${localDateInput(now)}"></label>
  <p class="hint" role="status" data-date-hint></p>
  ${attachmentFields}
  <p class="hint">Проверьте текст, дату и время перед сохранением. Напоминания вне открытого приложения пока не подключены.</p>
  <p class="form-error" role="alert"></p>
  <button type="submit">Сохранить запись</button>
</form>`;

function openQuickNote(app: App, owner: string): void {
  const { api, notice } = app;
  const panel = openPanel(app, { title: "Записать в блокнот или календарь", owner, content: form(Date.now()) });
  const part = partsOf(panel.root);
  const [destination, body, due] = [
    part<HTMLSelectElement>("[name=destination]"),
    part<HTMLTextAreaElement>("[name=body]"),
    part<HTMLInputElement>("[name=due]"),
  ];
  const attachment = bindNoteAttachment(panel, notice);
  /** The fields that were set by hand: the text doesn't change them any more. */
  const chosen = new Set<EventTarget>();
  const notes = createDirectNotes(api, owner);

  function readDate(): void {
    const isPlanned = chosen.has(destination) && destination.value === "calendar";
    const found = parseDictation(body.value, Date.now(), isPlanned);
    if (found.calendar && !chosen.has(destination)) destination.value = "calendar";
    due.required = destination.value === "calendar";
    due.parentElement?.toggleAttribute("hidden", !due.required);
    if (due.required && !chosen.has(due)) due.value = localDateInput(found.due);
    // what was set by hand is no guess, but the text may still name a day that doesn't exist
    const warning = chosen.has(due) && !found.isImpossible ? "" : found.warning;
    const hint = part("[data-date-hint]");
    // it is read aloud each time it is written
    if (hint.textContent !== warning) hint.textContent = warning;
  }

  function readDue(): number | null {
    if (destination.value !== "calendar") return null;
    const time = new Date(due.value).getTime();
    if (Number.isNaN(time)) throw new FieldError("Выберите дату и время.", due);
    return time;
  }

  /** Gives the id of the topic that the note was saved in. */
  async function saveNote(text: string, due_at: number | null, file: File | undefined): Promise<string> {
    try {
      const notebook = await notes.findTopic(notebookTitle, (title) => title === notebookTitle);
      const save = (media: string | null) => {
        const body = text || (file?.name ?? "");
        const note: QuickNoteRequest = { notebook, due_at, media, body, source: "Быстрая запись" };
        return notes.save(note);
      };
      await (file ? attachment.save(file, save) : save(null));
      return notebook;
    } catch (error) {
      return failPlainly(error);
    }
  }

  const stopDictation = bindDictation(part(".listen"), body, part("[data-heard]"), readDate);
  panel.life.own(stopDictation);
  // not on "change": that comes with the press on the button, and the date would move it away from under the mouse
  body.oninput = readDate;
  destination.onchange = () => {
    chosen.add(destination);
    readDate();
  };
  due.oninput = () => {
    chosen.add(due);
    readDate();
  };

  createFormRun(notice)("#quickNoteForm", async () => {
    stopDictation();
    const file = await attachment.take();
    const text = body.value.trim();
    if (!text && !file) throw new FieldError("Добавьте текст, аудио или файл.", body);
    const time = readDue();
    if (file && !app.state.me?.profile && !(await findProfile(app)))
      throw new Error("Для вложений сначала заполните профиль.");
    const notebook = await saveNote(text, time, file);
    if (panel.isCurrent()) {
      panel.close();
      // the notebook may have been left in its bin, or in another topic
      await (time === null ? app.press({ openNote: "", notebook }) : app.route("calendar"));
    }
    notice(`Запись сохранена в блокноте${time === null ? "" : " и календаре"}`);
  });
}

export const openSection = (app: App) => ({
  actions: {
    quickNote(): void {
      const owner = app.getOwner();
      if (owner) openQuickNote(app, owner);
      else app.notice("Сначала войдите в аккаунт");
    },
  },
});
