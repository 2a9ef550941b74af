/*
 * Turns a publication draft into the markup of its form and reads the filled-in form back into a
 * draft. Both directions must agree on the field names.
 */
import { html, type Markup } from "../kit/html";
import { longestMessage } from "../model/longest-texts";
import { buttonFields, readButtonFields } from "./channel-button-fields";
import type { ChannelPublicationDraft } from "./channel-publication-draft";

/** The fields of «Новая публикация». */

export interface PublicationPoll {
  id: string;
  question: string;
}

const labels = {
  comments: "Комментарии",
  discuss: "Обсудить",
  question: "Задать вопрос",
  direct: "Написать в директ",
  poll: "Опрос",
};

export const savedFile = ({ attachment }: ChannelPublicationDraft): string =>
  attachment ? `Сохранено вложение: ${attachment.name}` : "";

export function publicationForm(draft: ChannelPublicationDraft, polls: readonly PublicationPoll[]): Markup {
  const { body, actions } = draft;
  // A draft may name a poll that is no longer in the list. With "poll1" chosen and an empty list,
  // a substitute option is added, so the choice isn't lost when the form is read back.
  const isKnown = !actions.pollId || polls.some(({ id }) => id === actions.pollId);
  const choices = isKnown ? polls : [...polls, { id: actions.pollId ?? "", question: "Ранее выбранный опрос" }];
  // HTML drops one line break right after the opening textarea tag, so the one in the markup
  // protects a body that itself starts with a line break.
  return html`<form data-draft>
    <h3 class="unseen">Новая публикация</h3>
    <label>Текст публикации<textarea name="body" maxlength="${longestMessage}" rows="5" autocomplete="off" dir="auto">
${body}</textarea></label>
    <label class="file-field" data-icon="clip">Фото, видео или файл<input type="file"></label><p class="hint" role="status" data-file>${savedFile(draft)}</p><button class="text-button" type="button" data-remove-file hidden>Убрать файл</button>
    <fieldset><legend>Кнопки под публикацией</legend>${buttonFields({ actions, labels, polls: choices })}</fieldset>
    <div data-versions></div>
    <p class="hint" role="status" data-state></p>
    <button type="submit"></button>
  </form>`;
}

/** The draft with the current values of its form. */
export function readFields(form: HTMLFormElement, draft: ChannelPublicationDraft): ChannelPublicationDraft {
  const body = form.elements.namedItem("body") as HTMLTextAreaElement;
  // The id, the pending mark and the attachment come from the given draft; the file input isn't
  // read here.
  return { ...draft, body: body.value, actions: readButtonFields(form) };
}
