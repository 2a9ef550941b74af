/*
 * Draws the form of a new listing in a panel and posts what was filled in. The action handed out
 * by openSection builds the markup, binds place, choices, photos and draft to one form element,
 * and registers what happens on submit. A submit saves the draft, uploads the photos one after
 * another and then posts the fields together with the photo ids. The form element itself holds the
 * state: functions look fields up by name, so a name changed in the markup has to change in its
 * readers too.
 */
import { uploadAccountFile } from "../account/account-upload";
import { createProfileNeed } from "../account/profile-need";
import type { App, OwnProfile } from "../app/app";
import { needOwner } from "../app/need-owner";
import { sendByButton } from "../forms/by-button";
import { choiceField } from "../forms/choice-field";
import { contactFields } from "../forms/contact-fields";
import { fold } from "../forms/fold";
import { sendingFailure } from "../forms/form-draft";
import { createFormRun } from "../forms/form-run";
import { openPanel } from "../forms/panel";
import { orElse, unheard } from "../kit/faults";
import { counted } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { isRecord, messageOf } from "../kit/records";
import { resize } from "../media/resize";
import {
  isRental,
  type itemConditions,
  listingCategories,
  listingKinds,
  listingLengths,
  mostPhotos,
  mostRubles,
  type rentalPeriods,
  type sellerTypes,
} from "../model/listing";
import { bindLocationFields, locationFields } from "../territory/location-fields";
import { setupListingPhotoPreview } from "./listing-photos";
import { publicationFields } from "./listing-publication-ui";
import { audienceFields, bindAudienceFields, checkedAudiences } from "./market-audience";
import { bindMarketDraft } from "./market-draft";
import { shownListings } from "./shown-listings";

/** «Новое объявление»: the form of a new listing. It is published once, however often it has to be sent. */

const selectField = (name: string, choices: readonly string[], chosen: string): Markup =>
  html`<select name="${name}" autocomplete="off">${choices.map(
    (choice) => html`<option${choice === chosen && html` selected`}>${choice}</option>`,
  )}</select>`;

/**
 * The Record type asks for words for every seller type, so a new type doesn't compile until it has
 * a label here. Object.entries later turns the object into pairs of value and words for the choice
 * field, in the order written.
 */
const sellers: Record<(typeof sellerTypes)[number], string> = {
  personal: "Продаю своё / личное",
  business: "Продаю как бизнес",
};
const conditions: Record<(typeof itemConditions)[number], string> = {
  unspecified: "Не применимо / не указано",
  new: "Новое",
  used: "Б/у",
};
const periods: Record<(typeof rentalPeriods)[number], string> = {
  unspecified: "Не применимо / по договорённости",
  daily: "Посуточно — цена за ночь",
  monthly: "Долгосрочно — цена за месяц",
};

/**
 * The request id is drawn once with the markup, so repeated sends of one opened form carry the
 * same id. Opened from the jobs route, the form starts at «Работа» and «Доставка». The names
 * "seller", "reach" and "place" given to the folds are the keys that chosenIn returns. The
 * advertiser label starts hidden and bindChoices decides when it appears.
 */
const listingForm = (profile: OwnProfile | null, isJob: boolean): Markup => html`<form id="listingForm" data-draft>
  <input type="hidden" name="requestId" value="${uuid()}">
  <div class="halves"><label>Тип${selectField("kind", listingKinds, isJob ? "Работа" : "Продаю")}</label><label>Категория${selectField("category", listingCategories, isJob ? "Доставка" : "Бьюти")}</label></div>
  ${fold(
    "Продавец и состояние",
    html`${choiceField("Продавец", "seller_type", Object.entries(sellers))}${choiceField("Состояние товара", "item_condition", Object.entries(conditions))}`,
    "seller",
  )}
  ${choiceField("Период аренды недвижимости", "rental_period", Object.entries(periods))}
  ${fold(
    "Аудитория, реклама и срок",
    html`${audienceFields()}
      <label><input type="checkbox" name="ad_requested"><span>Хочу оформить рекламное размещение</span></label>
      <label hidden>Рекламодатель: название / ФИО и ИНН<input name="advertiser" maxlength="${listingLengths.advertiser}" autocomplete="off"></label>
      <p class="hint">Личная продажа, состояние товара и реклама — разные признаки. Заявка на рекламу сохраняется без публикации до подключения ОРД и проверки маркировки.</p>
      ${publicationFields()}`,
    "reach",
  )}
  <label>Заголовок<input name="title" required maxlength="${listingLengths.title}" autocomplete="off" placeholder="Например: нужен пеший курьер завтра"></label>
  <label>Описание и условия<textarea name="body" required maxlength="${listingLengths.body}" rows="3" autocomplete="off" placeholder="Условия, сроки, способ доставки или срок аренды"></textarea></label>
  <label>Цена / бюджет, ₽<input name="price" type="number" required min="0" max="${mostRubles}" step="1" inputmode="numeric" autocomplete="off"></label>
  ${fold("Место и связь", html`${locationFields(profile, { place: profile })}${contactFields(profile ?? {})}`, "place")}
  <label class="file-field" data-icon="photo">До ${mostPhotos} фотографий<input type="file" accept="image/jpeg,image/png,image/webp" multiple></label>
  <div data-photos></div>
  <p class="hint" role="status" data-progress></p>
  <p class="hint" data-visibility></p>
  <p class="form-error" role="alert"></p>
  <button type="submit">Опубликовать</button></form>`;

/** What is set in the folded parts of the form. */
function chosenIn(form: HTMLFormElement): Record<string, (string | false)[]> {
  // The cast hides a null: a name that is missing from the form fails at the first property read.
  const fieldOf = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  // Takes the words a person sees in the chosen option, not its value. With nothing selected the
  // answer is an empty string.
  const optionOf = (name: string) =>
    (form.elements.namedItem(name) as HTMLSelectElement).selectedOptions[0]?.text ?? "";
  const audiences = checkedAudiences(form).length;
  // Trimmed, so a field holding just spaces counts as empty.
  const place = ["country", "city", "district"].map((name) => fieldOf(name).value.trim());
  // False and empty entries are allowed here because showFields filters them out before joining.
  // With just a city filled in, place is ["", "Тула", ""] and is shown as «Тула»; with all three
  // empty it becomes «Весь мир».
  return {
    seller: [optionOf("seller_type"), fieldOf("item_condition").value !== "unspecified" && optionOf("item_condition")],
    reach: [
      audiences > 0 && counted(audiences, ["аудитория", "аудитории", "аудиторий"]),
      optionOf("product_group"),
      fieldOf("promotion_text").value.trim() !== "" && "акция",
      fieldOf("ad_requested").checked && "реклама",
      optionOf("publication_days"),
    ],
    place: place.some(Boolean) ? place : ["Весь мир"],
  };
}

/** Shows the fields that matter for what is offered. Answers with a function that does so again. */
function bindChoices(form: HTMLFormElement): () => void {
  const fieldOf = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const countAudiences = bindAudienceFields(form);
  const visibility = form.querySelector("[data-visibility]") as HTMLElement;
  const submit = form.querySelector("[type=submit]") as HTMLElement;
  // Hides the whole label, so the words disappear together with their field.
  const showLabel = (name: string, isShown: boolean) =>
    fieldOf(name).closest("label")?.toggleAttribute("hidden", !isShown);

  function showFields(): void {
    countAudiences();
    const isAd = fieldOf("ad_requested").checked;
    showLabel("advertiser", isAd);
    // Required has to follow visibility: a hidden empty field that is required would make the
    // browser refuse the submit, with no field on screen to point at.
    fieldOf("advertiser").required = isAd;
    submit.textContent = isAd ? "Сохранить рекламную заявку" : "Опубликовать";
    visibility.textContent = isAd
      ? "Заявка будет доступна только вам. Рекламный показ ещё не подключён."
      : "Объявление будет видно участникам сайта.";
    // Depends on type and category together, so both are read anew on every run. Hiding the label
    // doesn't clear the field; its value still goes into the form data.
    showLabel("rental_period", isRental({ kind: fieldOf("kind").value, category: fieldOf("category").value }));
    for (const [part, words] of Object.entries(chosenIn(form)))
      (form.querySelector(`[data-chosen=${part}]`) as HTMLElement).textContent = words.filter(Boolean).join(" · ");
  }
  // Change events bubble, so one listener on the form hears its fields. Toggle events don't
  // bubble, which is why the listener after this one has to capture.
  form.addEventListener("change", showFields);
  // a place that was chosen on the map or among suggestions
  form.addEventListener("toggle", showFields, { capture: true });
  // The first run brings labels, button and summaries in line with the starting values, before any
  // event. The function is also returned because values set by script fire no change event.
  showFields();
  return showFields;
}

/**
 * Form data holds strings. An empty one becomes null, where Number("") would give 0, a real
 * coordinate; "0" is a non-empty string and still becomes 0.
 */
const numberOf = (value: unknown): number | null => (value ? Number(value) : null);

/** The listing in the form that the server expects. */
function listingOf(form: HTMLFormElement, photos: readonly string[]) {
  // The file input has no name, so its files are not in the form data; the photos travel as ids
  // instead.
  const { lat, lng, ...texts } = Object.fromEntries(new FormData(form));
  const isTicked = (name: string) => (form.elements.namedItem(name) as HTMLInputElement).checked;
  // The spread comes first so that the later keys win. An unticked checkbox is absent from form
  // data and a ticked one without a value reads "on", so the three flags are taken from the
  // elements as booleans. Audiences are replaced by a full list because fromEntries keeps just the
  // last of several equal names.
  return {
    ...texts,
    lat: numberOf(lat),
    lng: numberOf(lng),
    audiences: checkedAudiences(form),
    photos,
    ad_requested: isTicked("ad_requested"),
    allow_messages: isTicked("allow_messages"),
    allow_calls: isTicked("allow_calls"),
  };
}

/** Gives the form a new id, also in its draft. */
function renewRequest(form: HTMLFormElement): void {
  const field = form.elements.namedItem("requestId") as HTMLInputElement;
  field.value = uuid();
  // Assigning a value from script fires no event, so listeners on the form learn of the new id
  // through this one.
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

export function openSection(app: App) {
  const { needProfile } = createProfileNeed(app);

  async function createListing(): Promise<void> {
    // The owner is fixed at opening. Draft, uploads and the final request use this value, and the
    // submit compares it with the current account.
    const owner = needOwner(app);
    // The callback presses this same action again; when the answer is false, nothing is opened
    // now.
    if (!needProfile(() => app.press({ createListing: "" }))) return;
    const content = listingForm(app.state.me?.profile ?? null, app.state.route === "jobs");
    const panel = openPanel(app, { title: "Новое объявление", content, owner });
    const form = panel.root.querySelector("#listingForm") as HTMLFormElement;
    const progress = form.querySelector("[data-progress]") as HTMLElement;
    sendByButton(form);
    bindLocationFields(form, app);
    // Has to come before the draft is bound, since the draft gets this function to redraw the
    // fields after a restore.
    const showFields = bindChoices(form);
    const photos = setupListingPhotoPreview(
      form.querySelector("[type=file]") as HTMLInputElement,
      form.querySelector("[data-photos]") as HTMLElement,
    );
    // Ties the preview addresses to the life of the panel: dispose revokes them.
    panel.life.own(photos.dispose);
    const draft = bindMarketDraft({
      form,
      photos,
      owner,
      life: panel.life,
      isCurrent: panel.isCurrent,
      onRestore: showFields,
    });
    // A draft that can't be opened doesn't stop the form. The error becomes a notice, or is
    // dropped when the panel is no longer the current one.
    draft.opened.catch((error: unknown) => panel.isCurrent() && app.notice(messageOf(error)));

    /** The photos that have arrived: a repeat uploads only the others, in whatever order they are by then. */
    const uploaded = new Map<File, string>();
    async function upload(photo: File): Promise<string> {
      // The key is the File object, and an id is stored after its upload has succeeded. If the
      // third of three photos fails, the next try takes two ids from the map and sends one file.
      const id = uploaded.get(photo) ?? (await uploadAccountFile(await resize(photo), owner));
      uploaded.set(photo, id);
      return id;
    }

    /** Locks the form while it is sent, so that exactly the visible text is published. */
    function lock(isLocked: boolean): void {
      photos.lock(isLocked);
      // Inert rather than disabled: disabled fields would be left out of the form data, which is
      // read while the lock is on. Children with a role, the progress and error lines, stay
      // reachable so that they can still be announced.
      for (const part of form.children) part.toggleAttribute("inert", isLocked && !part.matches("[role]"));
    }

    async function publish(): Promise<unknown> {
      const files = photos.files();
      const saving = "Сохраняем объявление…";
      progress.textContent = saving;
      // after a crash the draft has the id under which the listing may have arrived
      await draft.save();
      // Uploads run in sequence, so the ids keep the order of the photos and the cover stays
      // first.
      const ids: string[] = [];
      for (const [index, file] of files.entries()) {
        progress.textContent = `Загрузка фото ${index + 1} из ${files.length}…`;
        ids.push(await upload(file));
      }
      if (files.length > 0) progress.textContent = saving;
      // The fields are read here, after the uploads; the lock keeps them as they were at the
      // submit.
      return app.api("listings", listingOf(form, ids), owner);
    }

    createFormRun(app.notice)("#listingForm", async () => {
      // The account may have changed while the panel was open. Stopping here keeps text written
      // under one account from being sent under another.
      if (app.getOwner() !== owner) throw new Error("Аккаунт изменился. Откройте объявление заново");
      lock(true);
      try {
        const reply = await publish();
        // The listing is on the server by now, so a failure to clear the draft becomes false
        // instead of reaching the catch below, where it would look like a failed sending.
        const isForgotten = await draft.published().then(() => true, orElse(false));
        // Checked again because the account may have changed during the waits. The finally block
        // still runs on this return.
        if (app.getOwner() !== owner) return;
        panel.close();
        const isAd = isRecord(reply) && reply.status === "pending_ad";
        const published = isForgotten
          ? "Объявление опубликовано"
          : "Объявление опубликовано, но локальный черновик не удалось очистить";
        app.notice(isAd ? "Рекламная заявка сохранена без публикации" : published);
        // the list shows a failure itself
        void shownListings(owner)
          ?.refresh(isAd ? { mine: "1" } : {})
          .catch(unheard);
      } catch (error) {
        // the listing was published before the last changes: they are sent as a new one
        if (sendingFailure(error) === "taken") renewRequest(form);
        // Thrown on, so that the form run learns of the failure and not just this handler.
        throw error;
      } finally {
        // Runs on success, failure and early return alike; without it a failed form would stay
        // locked and could not be sent again.
        progress.textContent = "";
        lock(false);
      }
    });
  }

  return { actions: { createListing } };
}
