import { emptyFields, readFields } from "../forms/form-fields";
import { foldForm } from "../forms/kept-content";
import { ask, wordsOf } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { sameData } from "../kit/same-data";
import type { createBeautyFormBinding } from "./beauty-form-binding";
import type { FormAction } from "./beauty-page";
import { type CrmRecord, type CrmState, commonKinds, type RecordKind, recordKinds } from "./crm-records";
import type { CrmPage } from "./crm-sections";
import { monthOf } from "./crm-view";
import { hasPayload, payloadOf } from "./record-fields";

/** Saves the record forms of the CRM, and does what the buttons of the rows say. */

export interface RecordActionsOptions {
  page: CrmPage;
  formDrafts: ReturnType<typeof createBeautyFormBinding>;
  /** Opens the form of a record; null closes it. */
  edit: (id: string | null) => void;
  /** Shows at once what the server has confirmed. */
  applyChange: (change: (state: CrmState) => CrmState) => void;
  /** The next reading shows this month. */
  turnTo: (month: string) => void;
}

const withRecord =
  (record: CrmRecord) =>
  (state: CrmState): CrmState => {
    const old = state.records.find(({ id }) => id === record.id);
    // the list has been read since, or nothing was changed
    if (old && (old.version >= record.version || sameData(old.payload, record.payload))) return state;
    const records = old
      ? state.records.map((one) => (one.id === record.id ? record : one))
      : [...state.records, record];
    return { ...state, records };
  };

/** Records that were sent from a form and got no answer: the server may have them or not. */
const unanswered = new WeakMap<HTMLFormElement, Omit<CrmRecord, "isArchived">>();

/** Whether `record` is what this form has sent. Then only the answer was lost, and the next change builds on it. */
export function isOwnChange(form: HTMLFormElement, record: CrmRecord): boolean {
  const sent = unanswered.get(form)?.payload;
  return sent !== undefined && hasPayload(record, sent);
}

export function bindRecordActions({ page, formDrafts, edit, applyChange, turnTo }: RecordActionsOptions): void {
  const save: FormAction = async ({ form }) => {
    const binding = formDrafts.forForm(form);
    if (!binding) throw new Error("Откройте форму повторно");
    const { business, branch, prior } = binding.context;
    const kind = form.dataset.kind as RecordKind;
    const payload = payloadOf(readFields(form));
    const record = {
      kind,
      payload,
      id: prior?.id ?? binding.pendingId,
      version: prior?.version ?? 0,
      branch: prior ? prior.branch : commonKinds.includes(kind) ? "" : branch,
    };
    const isSamePlace = () => {
      const { place } = page.getView();
      return place.business === business && place.branch === branch;
    };
    const send = async (sent: Omit<CrmRecord, "isArchived">) => {
      unanswered.set(form, sent);
      try {
        const reply = await page.api("beauty-crm/save", { business, ...sent });
        if (!isRecord(reply) || reply.ok !== true) throw new Error("Сервер не подтвердил сохранение");
        unanswered.delete(form);
      } catch (error) {
        if (statusOf(error) >= 400 && statusOf(error) < 500) unanswered.delete(form);
        throw error;
      }
    };
    let token = await binding.prepare();
    // a draft that was restored meanwhile brought an id of its own
    if (!prior) record.id = binding.pendingId;
    try {
      const lost = unanswered.get(form);
      if (prior && lost?.version === prior.version && !sameData(lost.payload, payload)) {
        // sent once more, the lost record stands for certain, and the new text is a change of it
        await send(lost);
        record.version += 1;
        await binding.follow({ ...prior, payload: lost.payload, version: record.version });
        token = await binding.prepare();
      }
      await send(record);
    } catch (error) {
      if (error instanceof ApiError && error.code === "request-taken") await binding.renew().catch(unheard);
      else if (statusOf(error) === 409 && form.isConnected && isSamePlace())
        throw new ApiError(
          `${messageOf(error, "Конфликт сохранения")} Ввод остаётся в форме. Проверьте актуальную запись перед повторным сохранением. Не закрывайте форму до проверки.`,
          409,
        );
      throw error;
    }
    // if the device can't forget the draft now, its id tells later that it was saved
    await binding.confirmed(token).catch(unheard);
    emptyFields(form);
    foldForm(form);
    if (!isSamePlace()) return undefined;
    const isOpen = form.isConnected;
    applyChange(withRecord({ ...record, version: record.version + 1, isArchived: false }));
    if (!isOpen) return undefined;
    if (prior) edit(null);
    // a visit that was booked for January should be seen there
    turnTo(monthOf(payload));
    return "Сохранено на сервере";
  };

  page.forms(Object.fromEntries(recordKinds.map((kind) => [kind, save])));

  page.buttons({
    edit: async (id) => edit(id),
    async cancel(_, button) {
      const { form } = button;
      if (!form) return;
      // the draft stays, and comes back when the record is opened again
      void formDrafts.forForm(form)?.flush();
      emptyFields(form);
      edit(null);
    },
    async archive(id, button) {
      const view = page.getView();
      const record = view.find(id);
      if (!record) return;
      const isMeant = await ask({
        title: "Переместить в архив?",
        about: wordsOf(button),
        text: "Переместить запись в архив?",
        yes: "В архив",
        isHarmful: true,
      });
      if (!isMeant) return;
      const { kind, branch, version } = record;
      await page.api("beauty-crm/archive", { business: view.place.business, branch, kind, id, version });
      applyChange((state) => ({
        ...state,
        records: state.records.map((one) => (one.id === id ? { ...one, isArchived: true } : one)),
      }));
      edit(null);
    },
    async online(id, button) {
      const { action } = button.dataset;
      const { business, branch } = page.getView().place;
      const isDone = action === "complete";
      const isMeant = await ask({
        title: isDone ? "Завершить визит?" : "Отменить запись?",
        about: wordsOf(button),
        text: isDone ? "Отметить визит выполненным?" : "Отменить онлайн-запись?",
        yes: isDone ? "Завершить" : "Отменить запись",
        no: isDone ? "Отмена" : "Вернуться",
        isHarmful: !isDone,
      });
      if (!isMeant) return;
      await page.api("beauty-crm/online-action", { business, branch, id, action });
      const status = isDone ? "done" : "cancelled";
      applyChange((state) => ({
        ...state,
        onlineVisits: state.onlineVisits.map((visit) =>
          visit.id === id ? { ...visit, payload: { ...visit.payload, status } } : visit,
        ),
      }));
    },
  });
}
