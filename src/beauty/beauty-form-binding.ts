import { changesOf, stillShown } from "../forms/changes";
import { bindDraft } from "../forms/draft-binding";
import { drawFields, type FormFields, fillFields, readFields, wordsOf } from "../forms/form-fields";
import { needChoice } from "../forms/long-choices";
import { type Chain, createChain } from "../kit/chain";
import { ask } from "../kit/dialogs";
import { isEditedForm } from "../kit/edited-forms";
import { elementOf, fill, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { sameData } from "../kit/same-data";
import type { ClaimedDevice } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import {
  type BeautyFormDrafts,
  type CrmDraftTarget,
  type CrmDraftValue,
  type CrmFormDraft,
  createBeautyFormDrafts,
} from "./beauty-form-drafts";
import type { CrmRecord, RecordKind } from "./crm-records";
import { fieldsOfPayload, hasPayload, payloadOf } from "./record-fields";

/**
 * The drafts of the record forms in the CRM. A form takes up the newest one by itself, unless somebody has typed already or
 * the record has changed: then he chooses, and nothing is sent before that.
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
  /** A record that the page has from the server. */
  find?: (id: string) => CrmRecord | undefined;
  drafts?: BeautyFormDrafts;
  device?: ClaimedDevice;
}

function bindForm(
  form: HTMLFormElement,
  context: CrmFormContext,
  { owner, find, drafts, device, queue }: Required<BeautyFormBindingOptions> & { queue: Chain },
) {
  const { business, prior } = context;
  const target: CrmDraftTarget = {
    business,
    branch: prior ? prior.branch : context.branch,
    kind: form.dataset.kind as RecordKind,
    id: prior?.id ?? "",
    variant: form.dataset.variant ?? "",
  };
  const offer = form.querySelector(".draft-offer") as HTMLElement;
  const copies = elementOf(html`<button class="text-button" type="button" hidden></button>`);
  offer.after(copies);
  /** The record as it stands in the form. */
  let shown: FormFields = prior ? readFields(form) : {};
  /** What of it a draft can count on: a change that was sent without an answer may be in the record or not. */
  let certain: Partial<FormFields> = shown;
  let pendingId = uuid();
  let isTouched = false;
  /** An older draft waits for a choice: until then nothing is sent. */
  let offered: CrmFormDraft | undefined;

  const baseVersion = () => context.prior?.version ?? 0;

  /** The record with what was typed in a draft: everything else may have been changed elsewhere since. */
  const restoredFields = ({ value }: CrmFormDraft) =>
    ({ ...shown, ...changesOf(value.shown, value.fields) }) as FormFields;

  /** Whether the server has a new record just as it stands here: its answer was lost, or the page didn't live to hear it. */
  function hasArrived({ pendingId: id, fields }: Pick<CrmDraftValue, "pendingId" | "fields">): boolean {
    const record = find(id);
    return record !== undefined && hasPayload(record, payloadOf(fields));
  }

  function closeOffer(): void {
    offered = undefined;
    offer.replaceChildren();
  }

  function unfold(): void {
    const fold = form.closest("details");
    if (fold) fold.open = true;
  }

  function showOffer(older: CrmFormDraft): void {
    offered = older;
    const isOld = older.value.baseVersion !== baseVersion();
    draft.say(
      isOld
        ? "Запись изменилась. Старый черновик сохранён отдельно."
        : "Есть сохранённый черновик. Ваш новый ввод не заменён.",
    );
    fill(
      offer,
      html`<button class="secondary" type="button">${isOld ? "Посмотреть старый черновик" : "Восстановить черновик"}</button>
        <button class="secondary" type="button">Продолжить с текущими данными</button>`,
    );
    const [restore, goOn] = offer.querySelectorAll("button");
    if (!restore || !goOn) return;
    restore.onclick = () => (isOld ? draft.openList([older]) : restoreOffered(older));
    goOn.onclick = () => {
      closeOffer();
      return draft.refresh();
    };
    unfold();
  }

  async function restoreOffered({ revision }: CrmFormDraft): Promise<void> {
    const isMeant =
      !isTouched ||
      (await ask({
        title: "Восстановить черновик?",
        text: "Заменить введённые в этой форме данные сохранённым черновиком?",
        yes: "Заменить",
      }));
    if (isMeant) await draft.choose(revision);
  }

  async function takeUpNewest(epoch: number): Promise<void> {
    const found = await drafts.read(owner, target);
    // sent by a page that didn't live to hear of it: the record has it
    const arrived = found.filter((older) => (prior ? sameData(restoredFields(older), shown) : hasArrived(older.value)));
    for (const { revision } of arrived) await drafts.clear(owner, revision, epoch);
    const newest = found.find((one) => !arrived.includes(one));
    if (!newest) return;
    if (isTouched || newest.value.baseVersion !== baseVersion()) showOffer(newest);
    else await draft.takeOver(newest, epoch);
  }

  const draft = bindDraft<CrmDraftValue, CrmFormDraft>({
    form,
    owner,
    device,
    queue,
    isCurrent: () => !document.body.hidden,
    line: form.querySelector("[data-form-draft-status]") as HTMLElement,
    drafts: {
      read: () => drafts.read(owner, target),
      save: (value, token, epoch) => drafts.save(owner, target, value, token, epoch),
      clear: (token, epoch) => drafts.clear(owner, token, epoch),
    },
    onOpen: takeUpNewest,
    onEdited() {
      isTouched = true;
    },
    read: () => ({ pendingId, baseVersion: baseVersion(), shown: certain as FormFields, fields: readFields(form) }),
    fill(older) {
      const { value } = older;
      const fields = restoredFields(older);
      for (const select of form.querySelectorAll("select")) needChoice(select, fields[select.name]);
      fillFields(form, fields);
      pendingId = value.pendingId || pendingId;
      isTouched = false;
      closeOffer();
      unfold();
      return value;
    },
    isWorthKeeping: () => isEditedForm(form) || !sameData(certain, shown),
    show(others, isKept) {
      const found = others.filter(({ revision }) => revision !== offered?.revision);
      copies.hidden = found.length === 0;
      copies.textContent = `Отдельные копии черновиков (${found.length})`;
      copies.onclick = () => draft.openList(found);
      if (offered) return;
      const kept = `Черновик ${isTouched ? "сохранён" : "восстановлен"} на этом устройстве`;
      draft.say(isKept ? kept : "");
    },
    title: "Отдельные копии черновиков",
    describe: ({ value }) => ({ text: wordsOf(form, value.fields) }),
  });

  return {
    get context(): CrmFormContext {
      return context;
    },
    get pendingId(): string {
      return pendingId;
    },
    flush: draft.keep,

    /** Everything in the form is safe now; gives the token of that draft. */
    async prepare(): Promise<string> {
      isTouched = true;
      certain = stillShown(certain, readFields(form));
      const { token } = await draft.flush();
      if (offered) throw new Error("Черновик требует восстановления. Введённые данные сохранены отдельной копией.");
      return token;
    },

    /** The server has what was prepared under this token: what comes next is something new. */
    async confirmed(prepared?: string): Promise<boolean> {
      pendingId = uuid();
      isTouched = false;
      certain = shown;
      return draft.forget(prepared);
    },

    /** Whether what stands in the form is a record by now, though no answer has said so. */
    hasArrived: () => !prior && hasArrived({ pendingId, fields: readFields(form) }),

    /** The server has something else under the id: what stands here becomes a record of its own. */
    async renew(): Promise<void> {
      pendingId = uuid();
      await draft.flush();
    },

    /** The record has changed, and what is new in it comes from this very form. */
    async follow(record: CrmRecord): Promise<void> {
      context = { ...context, prior: record };
      const fields = fieldsOfPayload(record.payload);
      shown = { ...shown, ...fields };
      certain = shown;
      // what was taken back meanwhile is a change of the record as it is now
      drawFields(form, fields);
      draft.edited();
      await draft.keep();
    },
  };
}

export type CrmFormBinding = ReturnType<typeof bindForm>;

export function createBeautyFormBinding({
  owner,
  find = () => undefined,
  drafts = createBeautyFormDrafts(),
  device = offlineStore,
}: BeautyFormBindingOptions) {
  // a form that is opened anew finds what was typed last in the one before it
  const queue = createChain();
  const bindings = new WeakMap<HTMLFormElement, CrmFormBinding>();

  return {
    /** Once for each form: it keeps its draft for as long as it lives, also while its section isn't seen. */
    bind(form: HTMLFormElement, context: CrmFormContext): void {
      bindings.set(form, bindForm(form, context, { owner, find, drafts, device, queue }));
    },
    forForm: (form: HTMLFormElement): CrmFormBinding | undefined => bindings.get(form),
  };
}
