import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { emptyFields, type FormFields, fillFields, readFields, wordsOf } from "./form-fields";
import { type KeptRequest, keepRequest } from "./kept-fields";
import { needChoice } from "./long-choices";

/**
 * Forms that make something on the server, once. The device keeps their text and the id under which they are sent, so that a
 * second press after a lost answer, or after a reload, makes no second thing.
 */

interface OnceValues {
  requestId: string;
  fields: FormFields;
}

function readValues(value: unknown): OnceValues {
  if (!isRecord(value) || !isRecord(value.fields)) throw new Error("Сохранённая форма не читается");
  return { requestId: textOf(value.requestId) || uuid(), fields: value.fields as FormFields };
}

const valuesOf = (form: HTMLFormElement): OnceValues => ({
  requestId: form.dataset.requestId ?? "",
  fields: readFields(form),
});

/** `room` names the page: equal forms of another page have drafts of their own. */
export function createOnceForms(owner: string, room: string) {
  const drafts = new WeakMap<HTMLFormElement, KeptRequest<OnceValues>>();

  function fillForm(form: HTMLFormElement, { requestId, fields }: OnceValues): void {
    form.dataset.requestId = requestId;
    for (const select of form.querySelectorAll("select")) needChoice(select, fields[select.name]);
    fillFields(form, fields);
    // the choices of one field may depend on another field
    form.dispatchEvent(new CustomEvent<FormFields>("restored", { detail: fields }));
    const fold = form.closest("details");
    if (fold) fold.open = true;
  }

  return {
    /** `place` names the record that the new thing will belong to. */
    keep(form: HTMLFormElement, place: string): void {
      form.dataset.requestId = uuid();
      form.dataset.draft = "";
      const draft = keepRequest<OnceValues>(form, {
        owner,
        target: `${room}/${form.id}/${place}`,
        maxLength: 16_000,
        read: readValues,
        valuesOf,
        fillForm,
        nameOf: ({ fields }) => wordsOf(form, fields),
        setId(requestId) {
          form.dataset.requestId = requestId;
        },
      });
      drafts.set(form, draft);
    },

    /** Sends what stands in the form, and empties it when the server has it. Answers with the server's reply. */
    async send<Reply>(form: HTMLFormElement, make: (requestId: string) => Promise<Reply>): Promise<Reply> {
      const draft = drafts.get(form);
      if (!draft) throw new Error("Откройте форму повторно");
      // what was typed meanwhile would be missing in the request, and emptied with the rest
      form.inert = true;
      try {
        const reply = await draft.submit(({ requestId }) => make(requestId));
        emptyFields(form);
        form.dataset.requestId = uuid();
        return reply;
      } finally {
        form.inert = false;
      }
    },
  };
}
