/*
 * Builds the form of a new poll, with 2 to 12 option rows, and passes the checked result to
 * `create`. The rows in the DOM are the only record of the options; `settle` renumbers them and
 * sets which controls are usable, so it has to follow each change in their number or in `isBusy`.
 * Edits go through `noteChange`, which saves the texts as typed, while `submit` trims and checks
 * them first. Both use the same `id`, and the `changes` counter keeps late draft results from
 * covering newer messages.
 */
import { sendByButton } from "../forms/by-button";
import { FieldError, showFieldError } from "../forms/field-error";
import { sendingFailure } from "../forms/form-draft";
import { showStatus } from "../forms/status-line";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import type { PollDraft } from "./poll-form-draft";
import { pollOptions, pollOptionsRule, wrongOption } from "./poll-options";

export interface PollFormOptions {
  /** Called with trimmed texts. */
  create: (value: PollDraft) => Promise<unknown>;
  /**
   * Not called while the poll is being created.
   */
  cancel: () => void;
  /**
   * Fills the form, and its id is taken over too, so a reopened draft is still the same poll.
   * Without it the form gets a new id and two empty rows.
   */
  initial?: PollDraft | null;
  /** Called after every change. Resolves when the device has saved it. */
  onDraftChange?: (value: PollDraft) => unknown;
  isCurrent?: () => boolean;
  makeId?: () => string;
}

/**
 * `pollOptions`, the draft reader and the hint in the form state the same limits, so they have to
 * change together.
 */
const most = 12;
const least = 2;

const optionRow = () =>
  elementOf(
    html`<div class="removable"><label><span></span><input required maxlength="100" autocomplete="off"></label><button class="icon-only" type="button" data-icon="close" aria-label="Удалить вариант">×</button></div>`,
  );

/** The form of a new poll. Its id stays the same at every attempt, unless the server has another poll under it. */
export function pollCreateForm({
  create,
  cancel,
  initial,
  onDraftChange,
  isCurrent = () => true,
  makeId = uuid,
}: PollFormOptions): HTMLFormElement {
  const form = elementOf(html`<form novalidate><h3>Новый опрос</h3>
    <label>Вопрос опроса<input name="question" required maxlength="300" placeholder="Вопрос" autocomplete="off"></label>
    <button class="text-button" type="button" data-icon="plus" data-add><span class="glyph">＋ </span>Добавить вариант</button>
    <label><input type="checkbox" name="multiple"><span>Несколько ответов</span></label>
    <p class="hint">От 2 до 12 вариантов. Ответы видны участникам этой переписки.</p>
    <p class="hint" role="status"></p>
    <button type="submit">Создать опрос</button><button class="text-button" type="button" data-cancel>Отменить</button></form>`) as HTMLFormElement;
  if (onDraftChange) form.dataset.draft = "";
  const part = partsOf(form);
  const [question, multiple] = [part<HTMLInputElement>("[name=question]"), part<HTMLInputElement>("[name=multiple]")];
  const [add, status] = [part<HTMLButtonElement>("[data-add]"), part("[role=status]")];
  let id = initial?.id ?? makeId();
  let isBusy = false;
  /** Counts the changes: only the newest saving reports its result. */
  let changes = 0;

  const rows = () => [...form.querySelectorAll<HTMLElement>(".removable")];
  const fieldOf = (row: HTMLElement) => row.querySelector("input") as HTMLInputElement;

  const tellStatus = (text: string, isError = false) => showStatus(status, text, isError);

  /** Numbers the rows, and disables the buttons that can't be used now. */
  function settle(): void {
    const all = rows();
    // This general pass must come first. The two finer rules below override it; in the other order
    // the add button would work again at 12 rows, and the remove buttons at 2.
    for (const control of form.querySelectorAll<HTMLInputElement | HTMLButtonElement>("input, button"))
      control.disabled = isBusy;
    add.disabled = isBusy || all.length >= most;
    for (const [index, row] of all.entries()) {
      row.querySelector("span")?.replaceChildren(`Вариант ответа ${index + 1}`);
      row.querySelector("button")?.toggleAttribute("disabled", isBusy || all.length <= least);
    }
  }

  // Inserts above the add button, which keeps the rows in order. The row has no number until the
  // caller runs `settle`.
  function addRow(text = ""): HTMLInputElement {
    const row = optionRow();
    const field = fieldOf(row);
    field.value = text;
    add.before(row);
    return field;
  }

  async function noteChange(): Promise<void> {
    if (!onDraftChange || !isCurrent() || isBusy) return;
    changes += 1;
    // If a second change comes while the first is being saved, `own` is 1 and `changes` is 2, so
    // the first saving ends without a word.
    const own = changes;
    const isNewest = () => own === changes && isCurrent() && !isBusy;
    tellStatus("Сохраняем черновик…");
    try {
      // Texts go in untrimmed and may be empty or repeated, because a draft needn't be a valid
      // poll yet.
      const options = rows().map((row) => fieldOf(row).value);
      await onDraftChange({ id, question: question.value, options, multiple: multiple.checked });
      if (isNewest()) tellStatus("Черновик опроса сохранён на устройстве");
    } catch (error) {
      if (isNewest()) tellStatus(`Черновик: ${messageOf(error)}`, true);
    }
  }

  async function submit(): Promise<void> {
    if (!isCurrent() || isBusy) return;
    // Silences savings still under way, before the checks, so that a late draft message can't
    // replace a field error or the result of creating.
    changes += 1;
    const text = question.value.trim();
    if (!text) return showFieldError(new FieldError("Введите вопрос опроса", question), form);
    const typed = rows().map((row) => fieldOf(row).value);
    const options = pollOptions(typed);
    if (!options) {
      // For "Да" and "да " this is row 1, since options are compared trimmed and in lower case.
      const row = rows()[wrongOption(typed)] ?? form;
      return showFieldError(new FieldError(pollOptionsRule, fieldOf(row)), form);
    }
    isBusy = true;
    settle();
    tellStatus("Создаём опрос…");
    try {
      await create({ id, question: text, options, multiple: multiple.checked });
      tellStatus("Опрос создан");
    } catch (error) {
      // Only this failure calls for a new id. After others the poll may exist although its answer
      // was lost, and a repeat under the same id can be recognised.
      if (sendingFailure(error) === "taken") id = makeId();
      tellStatus(messageOf(error), true);
    } finally {
      isBusy = false;
      if (isCurrent()) settle();
    }
  }

  // Values set from code fire no input event, so filling the form doesn't save a draft.
  question.value = initial?.question ?? "";
  multiple.checked = initial?.multiple ?? false;
  for (const option of initial?.options ?? ["", ""]) addRow(option);
  settle();

  add.onclick = () => {
    const field = addRow();
    settle();
    field.focus();
    void noteChange();
  };
  form.addEventListener("click", ({ target }) => {
    // One listener on the form serves rows that are added later, and `closest` also catches
    // presses on something inside a button.
    const row = target instanceof Element && target.closest(".removable button")?.closest<HTMLElement>(".removable");
    if (!row) return;
    // Has to be found before the row is removed, since a removed row has no siblings.
    const next = row.nextElementSibling?.matches(".removable") ? row.nextElementSibling : row.previousElementSibling;
    row.remove();
    settle();
    const button = next?.querySelector<HTMLButtonElement>("button");
    // Removing one of three rows leaves two, whose remove buttons `settle` has just disabled; the
    // focus then goes to the add button instead of getting lost.
    (button?.disabled === false ? button : add).focus();
    void noteChange();
  });
  // not on "change": that comes with the press on the next button, and would move it away from under the finger
  form.addEventListener("input", () => void noteChange());
  form.onsubmit = (event) => {
    event.preventDefault();
    void submit();
  };
  sendByButton(form);
  part("[data-cancel]").onclick = () => {
    if (!isBusy) cancel();
  };
  return form;
}
