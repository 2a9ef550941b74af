import { type FormFields, fieldsOf, fillFields, isBox, readFields } from "../forms/form-fields";
import { openVersions } from "../forms/offer-versions";
import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { type ClaimedDevice, claimDeviceOfForm } from "../store/device-claim";
import { accountChanged } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import type { ListingPhotos } from "./listing-photos";
import { type DraftContent, type DraftFields, type MarketDraft, marketDrafts } from "./market-draft-store";

export { createMarketDraftStore, marketDrafts } from "./market-draft-store";

/** Keeps a new listing on the device from its first letter or photo on, with the id under which it will be published. */

const saved = "Черновик сохранён на этом устройстве";

const isFile = (field: unknown): boolean => field instanceof HTMLInputElement && field.type === "file";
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
const isEmpty = ({ fields, files }: DraftContent): boolean =>
  !isText(fields.title) && !isText(fields.body) && files.length === 0;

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
  const offer = elementOf(
    html`<button class="text-button" type="button" data-icon="refresh" hidden>Восстановить сохранённый черновик</button>`,
  ) as HTMLButtonElement;
  const status = elementOf(html`<p class="hint" role="status"></p>`);
  form.prepend(offer, status);
  const tell = (text: string) => {
    if (isCurrent() && status.textContent !== text) status.textContent = text;
  };

  const queue = createChain();
  /** The stored draft that the form goes on with. */
  let revision: string | null = null;
  let isEdited = false;
  let isPublished = false;

  async function claim(): Promise<number> {
    const epoch = await claimDeviceOfForm(device, owner, isCurrent);
    if (epoch === null) throw accountChanged();
    return epoch;
  }
  const claimed = claim();

  async function write(content: DraftContent): Promise<void> {
    const epoch = await claimed;
    if (isEmpty(content)) {
      // what somebody has emptied isn't offered to him again
      if (revision !== null) await drafts.clear(owner, revision, epoch);
      revision = null;
      return tell("");
    }
    const { failure, ...draft } = await drafts.save(owner, content, revision, epoch);
    revision = draft.revision;
    if (failure) throw failure;
    if (!isEdited) tell(saved);
  }

  /** Writes what was changed since the last time. A failure stands above the form, which goes on without. */
  async function save(): Promise<void> {
    const content = isEdited && !isPublished ? { fields: readDraftFields(form), files: photos.files() } : null;
    isEdited = false;
    await queue(async () => content && write(content)).catch((error: unknown) => tell(messageOf(error)));
  }

  // at once: what is begun when the page goes never gets through its sealing
  const saveTyped = createRounds(save);
  function edited(): void {
    if (isPublished) return;
    isEdited = true;
    tell("Сохраняем черновик…");
    void saveTyped();
  }

  /** What stands in the form now stays beside the draft that takes its place. */
  async function restore(chosen: string): Promise<void> {
    // a letter typed now would belong to neither of the two
    form.inert = true;
    try {
      await save();
      const draft = (await drafts.read(owner)).find((one) => one.revision === chosen);
      if (!draft) throw new Error("Черновик изменён в другом окне. Закройте форму и откройте заново.");
      const files = await drafts.openPhotos(owner, draft);
      if (!isCurrent()) return;
      fillForm(form, draft.fields);
      photos.restore(files);
      onRestore();
      revision = chosen;
      // it stands there already, just as it is
      isEdited = false;
      tell(files.length < draft.photos.length ? "Не удалось восстановить фото черновика" : saved);
    } finally {
      form.inert = false;
    }
    await findOthers();
  }

  /** Earlier listings that were never published: each can be taken up again. */
  async function findOthers(): Promise<readonly MarketDraft[]> {
    const others = (await drafts.read(owner)).filter((draft) => draft.revision !== revision);
    offer.hidden = others.length === 0;
    return others;
  }

  async function choose(): Promise<void> {
    const [first, ...more] = await queue(findOthers);
    // it was published meanwhile
    if (!first) return tell("");
    if (more.length === 0) return restore(first.revision);
    const versions = [first, ...more].map(({ revision, fields }) => ({
      revision,
      name: isText(fields.title) ? String(fields.title) : "Без названия",
      text: String(fields.body ?? "").slice(0, 240),
      label: "Восстановить",
    }));
    openVersions("Сохранённые черновики", versions, restore);
  }

  offer.onclick = () => choose().catch((error: unknown) => tell(messageOf(error)));
  life.listen(form, "input", ({ target }: Event) => !isFile(target) && edited());
  life.own(photos.subscribe(edited));
  // a phone kills pages that nobody sees
  life.listen(document, "visibilitychange", () => document.hidden && save());
  life.own(() => void save());

  async function open(): Promise<void> {
    await claimed;
    await drafts.removeLostPhotos(owner).catch(unheard);
    const others = await findOthers();
    if (others.length > 0 && !isEdited) tell("Есть сохранённый черновик на этом устройстве");
  }

  return {
    /** Older drafts are offered, if there are any. Fails with a sentence when the device can't be read. */
    opened: open(),

    /** Done when the device has what stands in the form, or has refused it. */
    save,

    /** Nothing of it is kept any more. Fails when the device can't forget it. */
    async published(): Promise<void> {
      isPublished = true;
      await queue(async () => revision !== null && drafts.clear(owner, revision, await claimed));
    },
  };
}
