/*
 * Opens the form for a new or an existing note and turns a submit into one queue entry. Opening
 * builds the fields, ties the date field to its box and binds the draft. A submit flushes the
 * draft, builds the change from the flushed value and hands both to the queue, which clears the
 * draft through `acknowledge`. The panel closes after the queue has resolved; an error before that
 * leaves it open with its text.
 */
import type { PageApp } from "../app/app";
import { choiceField } from "../forms/choice-field";
import { watchCutText } from "../forms/cut-text-notice";
import { FieldError } from "../forms/field-error";
import { createFormRun } from "../forms/form-run";
import { openPanel } from "../forms/panel";
import { html, type Markup } from "../kit/html";
import { localDateInput } from "../kit/local-time";
import { longestNote } from "../model/longest-texts";
import { bindNoteDraft } from "./note-draft-binding";
import type { NoteQueueController } from "./note-queue-controller";
import type { Note, Notebook } from "./note-records";

export interface NoteEditorOptions {
  app: PageApp;
  /**
   * The account that the form is opened for. A submit stops after the flush if the page has
   * another one by then.
   */
  owner: string;
  /** Null for a new note. */
  note: Note | null;
  notebooks: readonly Notebook[];
  /** The topic of a new note, until another one is chosen. */
  topic: string;
  queue: Pick<NoteQueueController, "enqueue">;
  /** The change is safe on the device, in this topic. */
  onQueued: (topic: string) => void;
}

/**
 * The text is required unless the note has a file. The line break before the body is needed: the
 * HTML parser drops the first one in a textarea, which would otherwise cost a body its own leading
 * line break.
 */
const noteForm = (note: Note | null, notebooks: readonly Notebook[], topic: string): Markup =>
  html`<form id="noteForm" data-draft>
    ${choiceField(
      "Папка",
      "notebook",
      notebooks.map(({ id, title }) => [id, title] as const),
      topic,
    )}
    <label>Текст<textarea name="body" maxlength="${longestNote}" rows="5" autocomplete="off" dir="auto"${!note?.media && html` required`}>
${note?.body}</textarea></label>
    <label><input type="checkbox" name="pinned" autocomplete="off"${note?.pinned && html` checked`}><span>Закрепить заметку</span></label>
    <label><input type="checkbox" id="noteCalendar" name="calendar" autocomplete="off"${note?.due_at && html` checked`}><span>Добавить в календарь</span></label>
    <label>Дата и время<input type="datetime-local" name="due" autocomplete="off" value="${note?.due_at && localDateInput(note.due_at)}"></label>
    <p class="hint">Время по часовому поясу вашего устройства. Дата отображается в блокноте и календаре; push и повторяющиеся напоминания пока не подключены. Пароли здесь не храните: защищённый сейф ещё не готов.</p>
    <p class="form-error" role="alert"></p>
    <button type="submit">Сохранить</button></form>`;

/** The form of a note. It never writes to the server: what is saved goes into the queue, and from there once. */
export function openNoteEditor({ app, owner, note, notebooks, topic, queue, onQueued }: NoteEditorOptions): void {
  // A note whose topic is no longer in the list falls back to the given one: a note of "a" with
  // the topics "b" and "c" and `topic` "b" opens in "b".
  const notebook = notebooks.some(({ id }) => id === note?.notebook) ? (note?.notebook ?? topic) : topic;
  const panel = openPanel(app, {
    title: note ? "Редактировать заметку" : "Новая заметка",
    content: noteForm(note, notebooks, notebook),
    owner,
  });
  const form = panel.root.querySelector("#noteForm") as HTMLFormElement;
  const box = form.querySelector("#noteCalendar") as HTMLInputElement;
  const due = form.elements.namedItem("due") as HTMLInputElement;
  // Both change together, since a hidden field that is required would block the submit. A date
  // already typed stays in the hidden field.
  const showDue = () => {
    (due.parentElement as HTMLElement).hidden = !box.checked;
    due.required = box.checked;
  };
  // Restoring a draft sends this event too, so the date field follows the restored box.
  box.addEventListener("change", showDue);
  showDue();
  // The binding reads the fields of an existing note at once, as what the form has shown, so they
  // must still be untouched here.
  const draft = bindNoteDraft({ form, owner, note, notebook, getOwner: app.getOwner, life: panel.life });
  const text = form.querySelector("textarea") as HTMLTextAreaElement;
  watchCutText(text, app.notice, "заметку");
  if (!note) text.focus();

  createFormRun(app.notice, { holds: true })("#noteForm", async () => {
    // An empty date parses to NaN, which the queue can't take as a date.
    if (box.checked && Number.isNaN(Date.parse(due.value))) throw new FieldError("Выберите дату и время", due);
    const submitted = await draft.flush();
    // whoever closes the form believes that his note is saved
    if (app.getOwner() !== owner) return;
    // The change is built from the flushed value, not from the fields, which may have been edited
    // during the wait.
    const { value } = submitted;
    // The revision is that of the opened note, even after an older draft was restored. The date
    // text has no zone and is read as local time: 10:00 at UTC+3 becomes 07:00 UTC in ms. An
    // unticked box gives null whatever the field holds. The file has no field here, so it is
    // carried over.
    const body = {
      id: note?.id ?? null,
      revision: note?.revision ?? null,
      notebook: value.notebook,
      body: value.body,
      due_at: value.calendar ? Date.parse(value.due) : null,
      pinned: value.pinned,
      media: note?.media ?? null,
    };
    const { entry, cleanupPending } = await queue.enqueue({
      owner,
      submitted,
      body,
      shown: note,
      acknowledge: draft.acknowledge,
    });
    // The draft also remains when the text was changed while the note was being queued.
    const waiting = cleanupPending
      ? "Изменение в очереди. Черновик пока не очищен."
      : "Изменение сохранено на устройстве и ожидает отправки";
    // The status is already "sent" when, for example, the device had no room and the note went
    // straight to the server.
    app.notice(entry.status === "sent" ? "Заметка сохранена" : waiting);
    panel.close();
    onQueued(value.notebook);
  });
}
