import { createChanges } from "../forms/changes";
import { FieldError } from "../forms/field-error";
import { tellWhenLeft } from "../forms/left-form";
import { showStatus } from "../forms/status-line";
import { elementOf, fill, html } from "../kit/html";
import { isRecord, messageOf, textOf } from "../kit/records";
import { type PublicationAudience as Audience, publicationAudiences as audiences } from "../model/publication";

/** The account's setting of who sees its publications: loaded, shown and saved in the form of a status. */

interface PublicationPrivacy {
  audience: Audience;
  excluded: readonly string[];
  contacts: readonly { id: string; name: string }[];
}

export interface PublicationPrivacyOptions {
  /** GET without a body, POST with one; always for the account of the form. */
  request: (path: string, body?: unknown) => Promise<unknown>;
  /** The form is still open, for the same account. */
  isCurrent: () => boolean;
  notice: (text: string) => void;
  events?: EventTarget;
}

export interface PublicationPrivacyForm {
  /** To be called before each submit. Fails while the shown audience isn't saved on the server. */
  needSaved(): Promise<void>;
}

const stricterOf = (one: string, other: Audience): Audience =>
  audiences.findLast((audience) => audience === one || audience === other) ?? other;
const path = "publication-privacy";
/** Whoever has closed the form believes that the others see nothing any more. */
const unconfirmed = "Нет подтверждения, что настройка «Кто увидит» сохранена.";

function readPrivacy(value: unknown): PublicationPrivacy {
  const audience = isRecord(value) && audiences.find((one) => one === value.audience);
  if (!audience || !Array.isArray(value.excluded) || !Array.isArray(value.contacts))
    throw new Error("Сервер ответил непонятно. Повторите.");
  const contacts = value.contacts.filter(isRecord).map(({ id, name }) => ({ id: textOf(id), name: textOf(name) }));
  return { audience, excluded: value.excluded.map(textOf), contacts };
}

const peopleOf = ({ contacts, excluded }: PublicationPrivacy) => [
  ...contacts,
  ...excluded
    .filter((id) => !contacts.some((contact) => contact.id === id))
    .map((id) => ({ id, name: "Ранее исключённый контакт" })),
];

/**
 * Resolves when the setting is shown or has failed to load. The form may publish while its data attributes say
 * `privacyReady`, and neither `privacyBusy` nor `privacyDirty`.
 */
export async function bindPublicationPrivacy(
  form: HTMLFormElement,
  { request, isCurrent, notice, events = window }: PublicationPrivacyOptions,
): Promise<PublicationPrivacyForm> {
  const flags = form.dataset;
  const choice = form.elements.namedItem("audience") as HTMLSelectElement;
  const group =
    elementOf(html`<fieldset class="choices exceptions" hidden><legend>Кому не показывать публикации</legend>
    <div hidden></div><button class="secondary" type="button" hidden>Сохранить исключения</button><p class="hint" role="status"></p></fieldset>`);
  const [people, button, line] = ["div", "button", "p"].map((tag) => group.querySelector(tag)) as [
    HTMLElement,
    HTMLButtonElement,
    HTMLElement,
  ];
  /** The audience in force. After a failed save the form offers no wider one. */
  let settled: Audience = "all";
  /** Puts the ticks over the people who are excluded now: another device may have excluded more. */
  let exclude = createChanges<Pick<PublicationPrivacy, "excluded">>({ excluded: [] });
  let changes = 0;
  let loading: Promise<void> | null = null;

  Object.assign(flags, { privacyReady: "0", privacyBusy: "0", privacyDirty: "0" });
  choice.add(new Option("Мои контакты, кроме…", "contacts_except"));
  choice.closest("label")?.after(group);

  function rest(isResting: boolean): void {
    choice.disabled = isResting;
    button.disabled = isResting;
  }

  /** `isNeeded`: there is a message to read, whatever audience is chosen. */
  const showGroup = (isNeeded = false) => {
    group.hidden = !isNeeded && choice.value !== "contacts_except";
  };

  const boxes = () => [...people.querySelectorAll("input")];
  const readExcluded = (): readonly string[] => boxes().flatMap(({ checked, value }) => (checked ? [value] : []));
  function showExcluded({ excluded }: PublicationPrivacy): void {
    for (const box of boxes()) box.checked = box.defaultChecked = excluded.includes(box.value);
    // whoever has no box here can't have been let in again
    exclude = createChanges({ excluded: readExcluded() });
  }

  function showPrivacy(privacy: PublicationPrivacy): void {
    // the account's setting doesn't widen a narrower audience that was chosen for this device
    settled = stricterOf(choice.value, privacy.audience);
    choice.value = settled;
    const rows = peopleOf(privacy).map(
      ({ id, name }) => html`<label><input type="checkbox" value="${id}"><span>${name || "Без имени"}</span></label>`,
    );
    fill(people, rows.length > 0 ? html`${rows}` : html`<p class="hint">В ваших контактах пока никого нет.</p>`);
    showExcluded(privacy);
    people.hidden = false;
    button.hidden = false;
    showStatus(line, "");
    showGroup();
  }

  async function load(): Promise<void> {
    try {
      const privacy = readPrivacy(await request(path));
      if (!isCurrent()) return;
      showPrivacy(privacy);
      flags.privacyReady = "1";
      rest(false);
    } catch (error) {
      if (!isCurrent()) return;
      showStatus(line, `Не удалось загрузить приватность: ${messageOf(error)}`, true);
      showGroup(true);
      events.addEventListener("quilba-online", ensureLoaded, { once: true });
    }
  }

  async function ensureLoaded(): Promise<void> {
    if (flags.privacyReady === "1" || !isCurrent()) return;
    loading ??= load().finally(() => {
      loading = null;
    });
    await loading;
  }

  async function save(): Promise<void> {
    if (flags.privacyBusy === "1" || !isCurrent()) return;
    const focused = document.activeElement;
    const saved = changes;
    const excluded = readExcluded();
    flags.privacyBusy = "1";
    rest(true);
    showStatus(line, "Сохраняем…");
    try {
      const audience = choice.value;
      const send = async () => {
        const newest = readPrivacy(await request(path));
        return request(path, {
          audience,
          excluded: exclude({ excluded: newest.excluded }, { excluded }).excluded,
        });
      };
      const privacy = readPrivacy(await tellWhenLeft(send, { isCurrent, notice, text: unconfirmed }));
      if (!isCurrent()) return;
      settled = privacy.audience;
      choice.value = settled;
      if (saved === changes) {
        flags.privacyDirty = "0";
        showExcluded(privacy);
        showStatus(line, "Список сохранён. Выбранные люди не видят ваши публикации. Переписка и звонки доступны.");
      } else askToSave();
      form.dispatchEvent(new Event("input", { bubbles: true }));
    } catch (error) {
      if (!isCurrent()) return;
      // when narrowing the audience fails, the next press must not save or publish a wider one
      choice.value = stricterOf(choice.value, settled);
      showStatus(line, `Не сохранено: ${messageOf(error)}`, true);
    } finally {
      flags.privacyBusy = "0";
      if (isCurrent()) {
        rest(false);
        // this group tells why the status can't be published yet
        showGroup(flags.privacyDirty === "1");
        if (document.activeElement === document.body && focused instanceof HTMLElement) focused.focus();
      }
    }
  }

  const askToSave = () => showStatus(line, "Сохраните изменённые исключения перед публикацией.");

  choice.addEventListener("change", () => {
    flags.privacyDirty = "1";
    showGroup();
    void save();
  });
  people.addEventListener("change", () => {
    changes += 1;
    flags.privacyDirty = "1";
    if (flags.privacyBusy !== "1") askToSave();
  });
  button.addEventListener("click", () => void save());

  rest(true);
  await ensureLoaded();

  return {
    async needSaved() {
      await ensureLoaded();
      const isWaiting = flags.privacyReady !== "1" || flags.privacyDirty === "1";
      const refusal = "Сначала дождитесь сохранения настроек аудитории";
      if (flags.privacyBusy === "1") throw new Error(refusal);
      // the message goes to the button that saves them, which may be far above the pressed one
      if (isWaiting) throw new FieldError(refusal, button);
    },
  };
}
