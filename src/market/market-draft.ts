import { bindDraft } from "../forms/draft-binding";
import { type FormFields, fieldsOf, fillFields, isBox, readFields } from "../forms/form-fields";
import { unheard } from "../kit/faults";
import { elementsOf, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { ClaimedDevice } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import type { ListingPhotos } from "./listing-photos";
import { type DraftContent, type DraftFields, type MarketDraft, marketDrafts } from "./market-draft-store";

export { createMarketDraftStore, marketDrafts } from "./market-draft-store";

/** Keeps a new listing on the device from its first letter or photo on, with the id under which it will be published. */

const audienceBoxes = (form: HTMLFormElement) =>
  fieldsOf(form).filter((field): field is HTMLInputElement => field.name === "audiences" && isBox(field));

const readDraftFields = (form: HTMLFormElement): DraftFields => ({
  ...readFields(form),
  audiences: audienceBoxes(form).flatMap(({ checked, value }) => (checked ? [value] : [])),
});

function fillForm(form: HTMLFormElement, { audiences, ...fields }: DraftFields): void {
  fillFields(form, fields as FormFields);
  if (Array.isArray(audiences)) for (const box of audienceBoxes(form)) box.checked = audiences.includes(box.value);
  // the map shows what the form holds
  form.querySelector("[name=lat]")?.dispatchEvent(new Event("territory-restored", { bubbles: true }));
}

const isText = (value: unknown): boolean => typeof value === "string" && value.trim() !== "";

export interface MarketDraftOptions {
  form: HTMLFormElement;
  photos: Pick<ListingPhotos, "files" | "subscribe" | "restore">;
  owner: string;
  /** Of the dialog. What was changed last is written when it ends. */
  life: Lifetime;
  isCurrent: () => boolean;
  /** The form has got the fields of a draft. */
  onRestore: () => void;
  drafts?: typeof marketDrafts;
  device?: ClaimedDevice;
}

/** Call it after the photos are bound: it still needs them when the dialog closes. */
export function bindMarketDraft({
  form,
  photos,
  owner,
  life,
  isCurrent,
  onRestore,
  drafts = marketDrafts,
  device = offlineStore,
}: MarketDraftOptions) {
  const [offer, line] = elementsOf(
    html`<button class="text-button" type="button" data-icon="refresh" hidden>Восстановить сохранённый черновик</button>
      <p class="hint" role="status"></p>`,
  ) as [HTMLButtonElement, HTMLElement];
  form.prepend(offer, line);
  /** What has become of the photos. */
  let loss = "";

  const draft = bindDraft<DraftContent, MarketDraft>({
    form,
    owner,
    isCurrent,
    device,
    life,
    line,
    drafts: {
      read: () => drafts.read(owner),
      async save(content, token, epoch) {
        const { revision, failure } = await drafts.save(owner, content, token, epoch);
        loss = failure ? messageOf(failure) : "";
        // without this attribute closing the form asks first: a photo would be lost with it
        form.toggleAttribute("data-draft", !failure);
        return revision;
      },
      clear: (token, epoch) => drafts.clear(owner, token, epoch).then(() => true),
    },
    onOpen: () => drafts.removeLostPhotos(owner).catch(unheard),
    onEdited: () => draft.say("Сохраняем черновик…"),
    read: () => ({ fields: readDraftFields(form), files: photos.files() }),
    async fill(stored) {
      const files = await drafts.openPhotos(owner, stored);
      loss = files.length < stored.photos.length ? "Не удалось восстановить фото черновика" : "";
      if (isCurrent()) {
        fillForm(form, stored.fields);
        photos.restore(files);
        onRestore();
      }
      return { fields: stored.fields, files };
    },
    isWorthKeeping: ({ fields, files }) => isText(fields.title) || isText(fields.body) || files.length > 0,
    show(others, isKept) {
      offer.hidden = others.length === 0;
      if (isKept) draft.say(loss || "Черновик сохранён на этом устройстве");
      else draft.say(others.length > 0 ? "Есть сохранённый черновик на этом устройстве" : "");
    },
    title: "Сохранённые черновики",
    describe: ({ fields: { title, body } }) => ({
      name: isText(title) ? String(title) : "Без названия",
      text: String(body ?? "").slice(0, 240),
    }),
  });
  offer.onclick = draft.offerOthers;
  life.own(photos.subscribe(draft.edited));

  return {
    opened: draft.opened,

    /** Done when the device has what stands in the form, or has refused it. */
    save: draft.keep,

    /** Nothing of it is kept any more. Fails when the device can't forget it. */
    published: (): Promise<unknown> => draft.forget(),
  };
}
