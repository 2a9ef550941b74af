/*
 * Builds two forms out of shared pieces, so that a status and the other publications use the same
 * field names. Both have the id postForm and a select named kind, which lets showKind work on
 * either. Fields marked data-story-only start out visible, so the form for all kinds needs
 * showKind once it is built and again whenever the kind changes.
 */
import type { OwnProfile } from "../app/app";
import { html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { longestPost } from "../model/longest-texts";
import { type PublicationKind, publicationTopics } from "../model/publication";
import { statusDays, statusHours } from "../model/status-life";
import { locationFields } from "../territory/location-fields";

/** The form of a status, and the form of all other publications. */

const kinds: Record<PublicationKind, string> = { post: "Пост", story: "Сторис", reel: "Рилс" };

const audience = html`<label>Кто увидит<select name="audience" autocomplete="off"><option value="all">Все участники сайта</option><option value="contacts">Мои контакты</option></select></label>`;

/**
 * The file input has no name, so FormData leaves it out; code that sends the form has to take the
 * file from the input itself.
 */
const file = html`<label>Фото или видео<input type="file" accept="image/jpeg,image/png,image/webp,video/mp4,video/webm"></label>
  <p class="fragment" role="status"></p>
  <button class="text-button" type="button" data-remove-file hidden>Убрать файл</button>`;

/**
 * The browser counts maxlength in UTF-16 units, so 👍 takes two. It limits typing but not a value
 * set by script, which is why insertStoryText checks the length too.
 */
const text = (name: string) =>
  html`<label>${name}<textarea name="body" maxlength="${longestPost}" rows="3" autocomplete="off" placeholder="Можно оставить пустым, если есть фото или видео"></textarea></label>`;

/**
 * The option's value is a number of days, though its words come from statusHours.
 */
const duration = html`<label data-story-only>Срок показа<select name="duration" autocomplete="off">${statusDays.map((days) => html`<option value="${days}">${statusHours(days)}</option>`)}</select></label>`;

/**
 * An unchecked box is absent from FormData, and a checked one gives "on".
 */
const comments = html`<label><input name="allow_comments" type="checkbox" checked><span>Разрешить комментарии</span></label>`;

/**
 * Each call makes a new storyId, so building the form again gives another identity to the status.
 * The hidden kind select has a single option, which keeps "story" among the form's data.
 */
export const storyForm = (
  profile: OwnProfile | null,
): Markup => html`<form id="postForm" class="stories-form" data-draft>
  <input type="hidden" name="storyId" value="${uuid()}">
  <label hidden>Формат<select name="kind"><option value="story">Stories</option></select></label>
  ${audience}${file}
  <p class="hint">Выберите фото или видео. Редактирование откроется после выбора файла.</p>
  ${text("Текст Stories")}${duration}
  <p class="hint">До отправки материал сохраняется на устройстве. Закрытие приложения может приостановить загрузку; продолжите её при следующем открытии.</p>
  ${comments}${locationFields(profile, { place: profile })}
  <p class="form-error" role="alert"></p>
  <p class="hint" role="status" data-draft-status></p>
  <button type="submit">Опубликовать Stories</button></form>`;

/**
 * The topic options have no value attribute, so the topic's own words are what the form submits.
 */
export const postForm = (profile: OwnProfile | null, kind: PublicationKind): Markup => html`<form id="postForm">
  <label>Формат<select name="kind" autocomplete="off">${Object.entries(kinds).map(([value, name]) => html`<option value="${value}"${value === kind && html` selected`}>${name}</option>`)}</select></label>
  ${audience}${file}
  <p class="hint">Видео: до 5 минут, в сторис — до 1 минуты 30 секунд на фрагмент; до 15 МиБ. Большие видео сжимаются на устройстве. Посты — фото или текст.</p>
  <label>Тема публикации<select name="topic" autocomplete="off">${publicationTopics.map((topic) => html`<option${topic === "Другое" && html` selected`}>${topic}</option>`)}</select></label>
  ${text("Текст — по желанию")}${duration}
  <p class="hint" data-story-only>Сторис доступны ${statusHours()}.</p>
  ${comments}${locationFields(profile, { place: profile })}
  <p class="form-error" role="alert"></p>
  <button type="submit">Опубликовать для участников сайта</button></form>`;

/** Shows the fields that only a status has, such as how long it is shown. */
export function showKind(form: HTMLFormElement): void {
  const isStory = (form.elements.namedItem("kind") as HTMLSelectElement).value === "story";
  for (const part of form.querySelectorAll<HTMLElement>("[data-story-only]")) part.hidden = !isStory;
  // Hiding a field doesn't keep it out of the form's data, but disabling does: with "post" chosen,
  // FormData has no duration.
  (form.elements.namedItem("duration") as HTMLSelectElement).disabled = !isStory;
}
