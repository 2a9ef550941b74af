import { sendingFailure } from "../forms/form-draft";
import { keepToldFields } from "../forms/told-fields";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ClaimedDevice } from "../store/device-claim";
import type { DraftDevice } from "../store/draft-store";
import * as offlineStore from "../store/offline-store";

/** Keeps an unfinished status on the device, with the id under which it will be published, but without its file. */

const texts = [
  ...(["storyId", "body", "audience", "duration"] as const),
  ...(["country", "city", "district", "lat", "lng", "radius", "area"] as const),
];

export type StoryFormState = Partial<Record<(typeof texts)[number], string>> & { allow_comments?: boolean };

/** In characters of JSON, where a line break takes two. The longest text may consist of line breaks. */
const maxLength = 16_000;
const radiusLabel = "Радиус, км";

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const isRadius = (field: Element): field is HTMLInputElement =>
  field instanceof HTMLInputElement &&
  (field.ariaLabel === radiusLabel || field.labels?.[0]?.textContent.trim() === radiusLabel);

const fieldOf = (form: HTMLFormElement, name: string): Field | null =>
  (name === "radius" && [...form.elements].find(isRadius)) || (form.elements.namedItem(name) as Field | null);

/** The radius around the chosen point in km, as the form shows it. */
export const storyRadius = (form: HTMLFormElement): string => fieldOf(form, "radius")?.value ?? "";

function valuesOf(form: HTMLFormElement): StoryFormState {
  const values: StoryFormState = {};
  for (const name of texts) {
    const field = fieldOf(form, name);
    // the map fills in its own radius when it loads, which is not an edit
    const isUntouched = name === "radius" && field instanceof HTMLInputElement && field.value === field.defaultValue;
    if (field && !isUntouched) values[name] = field.value;
  }
  const comments = fieldOf(form, "allow_comments");
  if (comments instanceof HTMLInputElement) values.allow_comments = comments.checked;
  return values;
}

/** Leaves the audience as it is: the account's setting decides it, not an old draft. */
function fillForm(form: HTMLFormElement, { audience: _, allow_comments: comments, ...values }: StoryFormState): void {
  for (const [name, value] of Object.entries(values)) {
    const field = fieldOf(form, name);
    if (field) field.value = value;
  }
  const box = fieldOf(form, "allow_comments");
  if (box instanceof HTMLInputElement && comments !== undefined) box.checked = comments;
  (fieldOf(form, "lat") ?? form).dispatchEvent(new Event("territory-restored", { bubbles: true }));
}

function readStoryForm(value: unknown): StoryFormState {
  if (!isRecord(value)) throw new Error("сохранённый текст не читается");
  const state: StoryFormState = Object.fromEntries(
    texts.flatMap((name) => (typeof value[name] === "string" ? [[name, value[name]]] : [])),
  );
  if (typeof value.allow_comments === "boolean") state.allow_comments = value.allow_comments;
  return { ...state, storyId: state.storyId || uuid() };
}

const versionName = ({ body, audience, country, city, district, radius, allow_comments }: StoryFormState): string =>
  [
    body,
    audience === "all" ? "Все" : "Контакты",
    country,
    city,
    district,
    radius && `Радиус ${radius} км`,
    allow_comments ? "Комментарии включены" : "Комментарии выключены",
  ]
    .filter(Boolean)
    .join(" · ");

export interface StoryFormOptions {
  owner: string;
  isCurrent: () => boolean;
  /** The status with this id waits for its publication, or has been published. */
  isQueued: (id: string) => Promise<boolean>;
  store?: DraftDevice & ClaimedDevice;
}

/** Shows in `status` whether the draft is saved. The form can be sent even when no draft can be kept. */
export async function bindStoryFormDraft(
  form: HTMLFormElement,
  status: HTMLElement,
  { owner, isCurrent, isQueued, store = offlineStore }: StoryFormOptions,
) {
  const setId = (storyId = uuid()) => {
    (fieldOf(form, "storyId") as Field).value = storyId;
  };
  const kept = await keepToldFields<StoryFormState>(form, {
    status,
    owner,
    store,
    maxLength,
    valuesOf,
    fillForm,
    isCurrent,
    scope: "chat",
    target: "demo-story-form-v1",
    read: readStoryForm,
    isSent: ({ storyId = "" }) => isQueued(storyId),
    renew: (values) => ({ ...values, storyId: uuid() }),
    onRenewed: ({ storyId }) => setId(storyId),
    saved: "Текст и настройки сохранены на устройстве. Фото или видео сохранится при публикации.",
    restored: "Восстановлен текст и настройки Stories. Фото или видео выберите заново.",
    versions: "Версии формы Stories",
    nameOf: versionName,
  });

  async function attempt<Reply>(send: (values: StoryFormState) => Promise<Reply>): Promise<Reply> {
    if (!kept) return send(valuesOf(form));
    await kept.takeOver();
    return kept.submit(send);
  }

  return {
    /** Passes the form's values to `send`, and clears the draft once that has succeeded. */
    async submit<Reply>(send: (values: StoryFormState) => Promise<Reply>): Promise<Reply> {
      try {
        return await attempt(send);
      } catch (error) {
        if (sendingFailure(error) !== "taken") throw error;
        // another status was published under this id, so this one needs a new id
        if (!kept) setId();
        return attempt(send);
      }
    },
  };
}
