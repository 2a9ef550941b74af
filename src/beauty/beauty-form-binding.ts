import { fieldsOf, fillFields, isBox, readFields } from "../forms/form-fields";
import { needChoice } from "../forms/long-choices";
import { openVersions } from "../forms/offer-versions";
import { createChain } from "../kit/chain";
import { ask } from "../kit/dialogs";
import { isEditedField } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import { elementOf, fill, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { messageOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import { type ClaimedDevice, claimDeviceOfForm } from "../store/device-claim";
import { accountChanged } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import {
  type BeautyFormDrafts,
  type CrmDraftTarget,
  type CrmDraftValue,
  type CrmFormDraft,
  createBeautyFormDrafts,
} from "./beauty-form-drafts";
import type { CrmRecord, RecordKind } from "./crm-records";

/**
 * Ties the record forms of the CRM to their drafts: what is typed is on the device a moment later, and there before it is
 * sent. A draft never takes the place of what somebody has just typed.
 */

/** Where a record belongs. The choosers of the page may have gone on when it is saved. */
export interface CrmFormContext {
  business: string;
  branch: string;
  /** As it was when its form opened; null for a new one. */
  prior: CrmRecord | null;
}

export interface BeautyFormBindingOptions {
  owner: string;
  drafts?: BeautyFormDrafts;
  device?: ClaimedDevice;
  onError: (error: unknown) => void;
}

const restored = "Черновик восстановлен на этом устройстве";
const saved = "Черновик сохранён на этом устройстве";

/** As it stands in the form, for somebody who has to choose. */
function wordsOf(form: HTMLFormElement, { fields }: CrmDraftValue): string {
  const lines = fieldsOf(form).flatMap((field) => {
    const value = fields[field.name];
    const label = field.closest("label")?.firstChild?.textContent?.trim();
    if (!label || !value || isBox(field)) return [];
    const option = field instanceof HTMLSelectElement && [...field.options].find((one) => one.value === value);
    return [`${label}: ${option ? option.text : value}`];
  });
  return lines.join(" · ");
}

export function createBeautyFormBinding({
  owner,
  drafts = createBeautyFormDrafts(),
  device = offlineStore,
  onError,
}: BeautyFormBindingOptions) {
  const queue = createChain();
  const bindings = new WeakMap<HTMLFormElement, CrmFormBinding>();
  /** Whose last letters aren't on the device yet. */
  const unsaved = new Set<CrmFormBinding>();

  function bind(form: HTMLFormElement, context: CrmFormContext) {
    const { business, prior } = context;
    const target: CrmDraftTarget = {
      business,
      branch: prior ? prior.branch : context.branch,
      kind: form.dataset.kind as RecordKind,
      id: prior?.id ?? "",
      variant: form.dataset.variant ?? "",
    };
    const line = form.querySelector("[data-form-draft-status]") as HTMLElement;
    const offer = form.querySelector(".draft-offer") as HTMLElement;
    const copies = elementOf(html`<button class="text-button" type="button" hidden></button>`);
    offer.after(copies);
    const drawn = readFields(form);
    let pendingId = uuid();
    let epoch: number | undefined;
    let token: string | null = null;
    let isTouched = false;
    /** An older draft waits for a choice: until then nothing is sent. */
    let offered: CrmFormDraft | undefined;

    const tell = (text: string) => {
      if (line.textContent !== text) line.textContent = text;
    };
    const readValue = (): CrmDraftValue => ({
      pendingId,
      baseVersion: context.prior?.version ?? 0,
      fields: readFields(form),
    });

    function restore({ revision, value }: CrmFormDraft): void {
      for (const select of form.querySelectorAll("select")) needChoice(select, value.fields[select.name]);
      fillFields(form, value.fields);
      pendingId = value.pendingId || pendingId;
      token = revision;
      isTouched = false;
      unsaved.delete(binding);
      closeOffer();
      const fold = form.closest("details");
      if (fold) fold.open = true;
      tell(restored);
    }

    function closeOffer(): void {
      offered = undefined;
      offer.replaceChildren();
    }

    function showOffer(draft: CrmFormDraft): void {
      offered = draft;
      const isOld = draft.value.baseVersion !== (context.prior?.version ?? 0);
      tell(
        isOld
          ? "Запись изменилась. Старый черновик сохранён отдельно."
          : "Есть сохранённый черновик. Ваш новый ввод не заменён.",
      );
      fill(
        offer,
        html`<button class="secondary" type="button">${isOld ? "Посмотреть старый черновик" : "Восстановить черновик"}</button>
          <button class="secondary" type="button">Продолжить с текущими данными</button>`,
      );
      const [first, second] = offer.querySelectorAll("button");
      if (!first || !second) return;
      first.onclick = () => (isOld ? openCopies([draft]) : restoreOffered(draft));
      second.onclick = async () => {
        closeOffer();
        tell("");
        await showCopies();
      };
      const fold = form.closest("details");
      if (fold) fold.open = true;
    }

    async function restoreOffered(draft: CrmFormDraft): Promise<void> {
      const isMeant =
        !isTouched ||
        (await ask({
          title: "Восстановить черновик?",
          text: "Заменить введённые в этой форме данные сохранённым черновиком?",
          yes: "Заменить",
        }));
      if (isMeant) await choose(draft.revision);
    }

    /** What stands in the form now stays beside the draft that takes its place. */
    async function choose(revision: string): Promise<void> {
      await flush();
      const draft = (await drafts.read(owner, target)).find((one) => one.revision === revision);
      if (!draft) throw new Error("Черновик изменён в другом окне. Закройте форму и откройте заново.");
      restore(draft);
      await showCopies();
    }

    function openCopies(found: readonly CrmFormDraft[]): void {
      const versions = found.map(({ revision, value }) => ({
        revision,
        text: wordsOf(form, value),
        label: "Восстановить",
      }));
      openVersions("Отдельные копии черновиков", versions, choose);
    }

    async function showCopies(): Promise<void> {
      const others = (await drafts.read(owner, target)).filter(
        ({ revision }) => revision !== token && revision !== offered?.revision,
      );
      copies.hidden = others.length === 0;
      copies.textContent = `Отдельные копии черновиков (${others.length})`;
      copies.onclick = () => openCopies(others);
    }

    async function open(): Promise<void> {
      const claimed = await claimDeviceOfForm(device, owner, () => !document.body.hidden);
      if (claimed === null) throw accountChanged();
      const found = await drafts.read(owner, target);
      // sent by a page that didn't live to hear of it: the record has it
      const arrived = found.filter(({ value }) => prior !== null && sameData(value.fields, drawn));
      for (const { revision } of arrived) await drafts.clear(owner, revision, claimed);
      const [newest] = found.filter((draft) => !arrived.includes(draft));
      epoch = claimed;
      if (!newest) return;
      if (isTouched || newest.value.baseVersion !== (context.prior?.version ?? 0)) showOffer(newest);
      else restore(newest);
      await showCopies();
    }

    /** Runs `work` in its turn. A device that couldn't be opened is tried again. */
    const inTurn = <Result>(work: (epoch: number) => Promise<Result>): Promise<Result> =>
      queue(async () => {
        if (epoch === undefined) await open();
        return work(epoch as number);
      });

    function fail(error: unknown): never {
      tell(messageOf(error));
      onError(error);
      throw error;
    }

    /** Takes what stands in the form at once, and gives its token when the device has it. */
    async function write(): Promise<string> {
      unsaved.delete(binding);
      const value = readValue();
      return inTurn(async (at) => {
        token = await drafts.save(owner, target, value, token, at);
        if (!unsaved.has(binding) && !offered) tell(saved);
        return token;
      }).catch((error: unknown) => {
        unsaved.add(binding);
        return fail(error);
      });
    }

    /** What somebody has emptied isn't offered to him again. */
    async function forget(): Promise<void> {
      unsaved.delete(binding);
      await inTurn(async (at) => {
        if (token !== null) await drafts.clear(owner, token, at);
        token = null;
        if (!offered) tell("");
      }).catch(fail);
    }

    async function flush(): Promise<void> {
      if (!unsaved.has(binding)) return;
      if ([...form.elements].some(isEditedField)) await write();
      else await forget();
    }

    const binding = {
      form,
      get context(): CrmFormContext {
        return context;
      },
      get pendingId(): string {
        return pendingId;
      },
      flush,

      /** Everything in the form is safe now; gives the token of that draft. */
      async prepare(): Promise<string> {
        const prepared = await write();
        if (offered) throw new Error("Черновик требует восстановления. Введённые данные сохранены отдельной копией.");
        return prepared;
      },

      /** The server has what was prepared under this token: what comes next is something new. */
      async confirmed(prepared: string): Promise<boolean> {
        pendingId = uuid();
        isTouched = false;
        token = null;
        tell("");
        return inTurn((at) => drafts.clear(owner, prepared, at));
      },

      /** The server has something else under the id: what stands here becomes a record of its own. */
      async renew(): Promise<void> {
        pendingId = uuid();
        await write();
      },

      /** The record has changed, and what is new in it comes from this very form. */
      async follow(record: CrmRecord): Promise<void> {
        context = { ...context, prior: record };
        unsaved.add(binding);
        await flush();
      },
    };

    form.addEventListener("input", edited);
    form.addEventListener("change", edited);
    // at once: what is begun when the page goes never gets through its sealing
    const keepTyped = createRounds(() => flush().catch(unheard));
    function edited(): void {
      isTouched = true;
      unsaved.add(binding);
      void keepTyped();
    }
    inTurn(async () => undefined).catch((error: unknown) => {
      tell(messageOf(error));
      onError(error);
    });
    return binding;
  }

  const flushAll = () => {
    for (const binding of unsaved) binding.flush().catch(unheard);
  };
  // a phone kills pages that nobody sees
  document.addEventListener("visibilitychange", () => document.hidden && flushAll());
  window.addEventListener("pagehide", flushAll);

  return {
    /** Once for each form: it keeps its draft for as long as it lives, also while its section isn't seen. */
    bind(form: HTMLFormElement, context: CrmFormContext): void {
      bindings.set(form, bind(form, context));
    },
    forForm: (form: HTMLFormElement): CrmFormBinding | undefined => bindings.get(form),
  };
}

export interface CrmFormBinding {
  form: HTMLFormElement;
  readonly context: CrmFormContext;
  readonly pendingId: string;
  flush: () => Promise<void>;
  prepare: () => Promise<string>;
  confirmed: (token: string) => Promise<boolean>;
  renew: () => Promise<void>;
  follow: (record: CrmRecord) => Promise<void>;
}
