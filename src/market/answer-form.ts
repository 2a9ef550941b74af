import { changesOf, stillShown } from "../forms/changes";
import { watchCutText } from "../forms/cut-text-notice";
import { openFormDraft } from "../forms/form-draft";
import { createFormRun } from "../forms/form-run";
import { keepRequest } from "../forms/kept-fields";
import type { Panel } from "../forms/panel";
import { uuid } from "../kit/ids";
import { isRecord, messageOf, textOf } from "../kit/records";
import { longestAnswer } from "../model/longest-texts";

/** The small forms below a listing: for a reply, a comment, a review. */

export type Answer = Record<string, string>;

export interface AnswerFormOptions {
  panel: Panel;
  notice: (text: string) => void;
  form: HTMLFormElement;
  /** Names its draft on the device. */
  target: string;
  send: (answer: Answer) => Promise<unknown>;
  /** Called once the server has the answer. */
  onSent: (answer: Answer) => Promise<void>;
  /** What the form holds after that, for the next answer. */
  next?: Answer;
}

const longestDraft = 3 * longestAnswer;

const valuesOf = (form: HTMLFormElement): Answer =>
  Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value)]));

function fillForm(form: HTMLFormElement, values: Answer): void {
  for (const [name, value] of Object.entries(values)) {
    const field = form.elements.namedItem(name);
    // a group of radio buttons has a value, too
    if (field && "value" in field) field.value = value;
  }
}

function readAnswer(value: unknown): Answer {
  if (!isRecord(value)) throw new Error("Сохранённый текст требует проверки");
  return Object.fromEntries(Object.entries(value).map(([name, text]) => [name, textOf(text)]));
}

/** Lets the text of an answer go that stands at the listing already: the page was gone before it could hear of that. */
export async function forgetAnswer(owner: string, target: string, { body }: { body: string }): Promise<void> {
  await openFormDraft<Answer>({
    owner,
    scope: "chat",
    target,
    maxLength: longestDraft,
    read: readAnswer,
    renew: (answer) => answer,
    // the service has trimmed it
    isSent: async (answer) => answer.body?.trim() === body,
  });
}

/**
 * Keeps what is typed on the device until the server has it, with an id in the field `requestId`: an answer that is sent
 * twice, because its reply got lost, arrives once.
 */
export function bindAnswerForm({ panel, notice, form, target, send, onSent, next }: AnswerFormOptions): void {
  const texts = [...form.querySelectorAll("textarea")];
  for (const text of texts) watchCutText(text, notice);
  fillForm(form, { requestId: uuid() });
  /** The price of the listing, or the review that is being changed. */
  const drawn = valuesOf(form);
  /** What of it a draft can count on: an answer that was sent without a reply may stand at the listing or not. */
  let certain: Partial<Answer> = drawn;
  const draft = keepRequest<Answer>(form, {
    owner: panel.owner,
    target,
    maxLength: longestDraft,
    read: readAnswer,
    // only what was typed: the listing may cost something else when the form comes back
    valuesOf() {
      const { requestId = "", ...answer } = valuesOf(form);
      return { requestId, ...changesOf(certain, answer) };
    },
    fillForm: (_, answer) => fillForm(form, { ...drawn, ...answer }),
    // a review whose answer was lost stands in the form by now, without the blanks at its ends
    isSent: async ({ requestId: _, ...answer }) =>
      Object.entries(answer).every(([name, text]) => text.trim() === drawn[name]),
    answers: true,
    isCurrent: () => panel.isCurrent() && form.isConnected,
    onSaved: (failure) => failure && notice(messageOf(failure)),
  });

  createFormRun(notice)(`#${form.id}`, async () => {
    let sent: Answer = {};
    // the text that is being sent can't be changed
    for (const text of texts) text.readOnly = true;
    try {
      await draft.submit((answer) => {
        sent = { ...drawn, ...answer };
        certain = stillShown(certain, sent);
        return send(sent);
      });
    } finally {
      for (const text of texts) text.readOnly = false;
    }
    certain = drawn;
    fillForm(form, { ...next, requestId: uuid() });
    await onSent(sent);
  });
}
