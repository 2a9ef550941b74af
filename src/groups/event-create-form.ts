/*
 * Builds the form of an event and returns it with its handlers set. The fields hold the state:
 * `readDraft` takes their texts as they are, and `send` turns them into trimmed texts and times,
 * checks these and gives `create` both the event and the draft. Each input hands the draft to
 * `onDraftChange`. `id` is shared by both paths, so the kept draft and the sent event bear the
 * same one.
 */
import { sendByButton } from "../forms/by-button";
import { FieldError, showFieldError } from "../forms/field-error";
import { sendingFailure } from "../forms/form-draft";
import { showStatus } from "../forms/status-line";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { chatEventRule } from "./chat-event-rule";
import type { EventDraft } from "./event-form-draft";

export interface NewChatEvent {
  id: string;
  title: string;
  description: string;
  location: string;
  startsAt: number;
  endsAt: number;
}

export interface EventFormOptions {
  /** `draft`: the event as it was typed. */
  create: (event: NewChatEvent, draft: EventDraft) => Promise<unknown>;
  cancel: () => void;
  initial?: EventDraft | null;
  /** Called after every change. Resolves when the device has saved it. */
  onDraftChange?: (value: EventDraft) => unknown;
  isCurrent?: () => boolean;
  makeId?: () => string;
}

/**
 * `readDraft` takes the values apart in this order, so a change here has to be made there, too.
 */
const names = ["title", "startsAt", "endsAt", "location", "description"] as const;

/** The time of a field in ms; `NaN` when the field is empty. */
const timeOf = (text: string): number => (text ? new Date(text).getTime() : Number.NaN);

/** The form of a new event. Its id stays the same at every attempt, unless the server has another event under it. */
export function chatEventCreateForm({
  create,
  cancel,
  initial,
  onDraftChange,
  isCurrent = () => true,
  makeId = uuid,
}: EventFormOptions): HTMLFormElement {
  // `novalidate` turns off the browser's own check at submit; `send` checks the title and the
  // times and shows its own error.
  const form = elementOf(html`<form novalidate><h3>Мероприятие</h3>
    <label>Название<input name="title" required maxlength="150" autocomplete="off"></label>
    <label>Начало (местное время)<input name="startsAt" type="datetime-local" required autocomplete="off"></label>
    <label>Окончание (местное время)<input name="endsAt" type="datetime-local" required autocomplete="off"></label>
    <label>Место<input name="location" maxlength="500" autocomplete="off"></label>
    <label>Описание<textarea name="description" maxlength="2000" rows="3" autocomplete="off"></textarea></label>
    <p class="hint" role="status"></p>
    <button type="submit">Создать мероприятие</button><button class="text-button" type="button" data-cancel>Отменить</button></form>`) as HTMLFormElement;
  const part = partsOf(form);
  const [submit, status] = [part<HTMLButtonElement>("[type=submit]"), part("[role=status]")];
  const field = (name: (typeof names)[number]) => part<HTMLInputElement>(`[name=${name}]`);
  // A restored draft brings its id, so an attempt after reopening goes out under the one used
  // before.
  let id = initial?.id ?? makeId();
  if (initial) for (const name of names) field(name).value = initial[name];
  if (onDraftChange) form.dataset.draft = "";

  const tellStatus = (text: string, isError = false) => showStatus(status, text, isError);

  // Nothing is trimmed or parsed, so an unfinished form comes back just as it was; a missing time
  // is "".
  function readDraft(): EventDraft {
    const [title, startsAt, endsAt, location, description] = names.map((name) => field(name).value) as [
      string,
      string,
      string,
      string,
      string,
    ];
    return { id, title, startsAt, endsAt, location, description };
  }

  async function send(): Promise<void> {
    // The disabled button doubles as the mark of a running sending, so a second submit meanwhile
    // does nothing.
    if (!isCurrent() || submit.disabled) return;
    const draft = readDraft();
    const event = {
      id,
      title: draft.title.trim(),
      description: draft.description.trim(),
      location: draft.location.trim(),
      startsAt: timeOf(draft.startsAt),
      endsAt: timeOf(draft.endsAt),
    };
    // with a missing time every comparison is false
    const isRight = {
      title: event.title !== "",
      startsAt: event.startsAt > serverNow(),
      endsAt: event.endsAt > event.startsAt,
    };
    // Names the first wrong field in this order. With no start, both times fail and the start is
    // shown; a start at 10:00 with an end at 10:00 fails on `endsAt`, as the end must be later.
    const wrong = (["title", "startsAt", "endsAt"] as const).find((name) => !isRight[name]);
    if (wrong) return showFieldError(new FieldError(chatEventRule, field(wrong)), form);
    submit.disabled = true;
    tellStatus("");
    try {
      await create(event, draft);
    } catch (error) {
      // Both `readDraft` and `send` read this variable, so the next attempt and the next saved
      // draft take the new id. After other failures it stays.
      if (sendingFailure(error) === "taken") id = makeId();
      if (isCurrent()) tellStatus(messageOf(error), true);
    } finally {
      // A form that is no longer current stays disabled.
      if (isCurrent()) submit.disabled = false;
    }
  }

  form.oninput = async () => {
    try {
      // Awaited inside the `try`, so a throw and a rejected promise are both told. A draft that
      // can't be saved doesn't keep the event from being sent.
      await onDraftChange?.(readDraft());
    } catch (error) {
      if (isCurrent()) tellStatus(`Черновик: ${messageOf(error)}`, true);
    }
  };
  form.onsubmit = (event) => {
    event.preventDefault();
    void send();
  };
  sendByButton(form);
  part("[data-cancel]").onclick = cancel;
  return form;
}
