import { emptyFields, fieldsOf, fillFields, readFields } from "../forms/form-fields";
import { foldForm } from "../forms/kept-content";
import { followSaving } from "../forms/kept-mark";
import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { accountChanged } from "../store/device-record";
import {
  type ReadyMovement,
  readMovement,
  type StockDraftBody,
  type StockMovement,
  type StockOutbox,
  stockOutbox,
} from "./stock-outbox";

/**
 * The form of a manual movement. While the server hasn't answered for the last one, the form holds that one, and sends
 * nothing else.
 */

export interface MovementFormOptions {
  owner: string;
  business: string;
  outbox?: StockOutbox;
  /** Fails with the server's refusal. */
  send: (movement: StockMovement & { id: string }) => Promise<unknown>;
  tell: (text: string, isError?: boolean) => void;
  /** The balances on the screen may be old. */
  onSentElsewhere: () => void;
}

const waits = "Есть неподтверждённое движение. Повторите его с прежними данными: повтор не создаст второе списание.";

export function bindMovementForm(
  form: HTMLFormElement,
  { owner, business, outbox = stockOutbox, send, tell, onSentElsewhere }: MovementFormOptions,
) {
  const button = form.querySelector("button") as HTMLButtonElement;
  let epoch = 0;
  /** The revision of the draft in the form. */
  let revision: string | undefined;
  /** The movement that waits for the server's word. */
  let waiting: string | null = null;
  let saves: Promise<boolean> = Promise.resolve(true);
  let saved = "";

  const typed = () => readFields(form) as StockDraftBody;

  function lock(id: string | null): void {
    waiting = id;
    for (const field of fieldsOf(form)) field.disabled = id !== null;
    if (id === null) button.textContent = "Сохранить движение";
  }

  function unfoldForm(): void {
    const fold = form.closest("details");
    if (fold) fold.open = true;
  }

  /** Fills the form with what the device has: a movement that waits, else the text that was typed last. */
  async function restore(): Promise<void> {
    for (const field of fieldsOf(form)) field.disabled = true;
    const [slot, draft] = await Promise.all([outbox.read(owner, business), outbox.draft(owner, business)]);
    if (!form.isConnected) return;
    epoch = draft.epoch;
    const text = draft.value && "body" in draft.value ? draft.value : null;
    const isWaiting = slot?.status === "pending";
    // another window may have changed the draft: then it isn't the text of this movement
    const isOwnText = !isWaiting || JSON.stringify(readMovement(text?.body)) === JSON.stringify(slot.body);
    revision = isOwnText ? text?.revision : undefined;
    // a refused movement may have been changed since: the draft comes first
    const body = isWaiting ? slot.body : (text?.body ?? slot?.body);
    if (body) fillFields(form, Object.fromEntries(Object.entries(body).map(([name, value]) => [name, String(value)])));
    else emptyFields(form);
    saved = JSON.stringify(typed());
    lock(isWaiting ? slot.id : null);
    if (body) unfoldForm();
    if (!isWaiting) return;
    button.textContent = "Повторить сохранённое движение";
    tell(waits);
  }

  function edited(): void {
    const body = typed();
    const next = JSON.stringify(body);
    if (waiting !== null || next === saved) return;
    saved = next;
    const own = uuid();
    revision = own;
    const saveDraft = () => outbox.saveDraft(owner, business, body, own, epoch);
    const saving = saves.then(async () => {
      if (await saveDraft()) return true;
      // somebody has signed in anew, with the same account
      epoch = (await outbox.draft(owner, business)).epoch;
      if (await saveDraft()) return true;
      throw accountChanged();
    });
    saves = followSaving(form, saving)
      .catch(orElse(false))
      .then((isSaved) => {
        if (!isSaved) tell("Черновик пока не сохранён на устройстве. Не закрывайте экран.", true);
        return isSaved;
      });
  }
  form.addEventListener("input", edited);
  form.addEventListener("change", edited);

  /** Makes the typed text a movement that waits. Null when another window has sent the same text. */
  async function prepareTyped(): Promise<ReadyMovement | null> {
    const { value } = await outbox.draft(owner, business);
    if (value !== null && "cleared" in value && value.revision === revision) return null;
    const body = typed();
    try {
      return await outbox.prepare(owner, business, { ...body, quantity: Number(body.quantity) });
    } catch (error) {
      // the movement of another window comes first: it takes the place of a text that is safe
      const slot = await outbox.read(owner, business).catch(orElse(null));
      if (slot?.status === "pending" && (await saves)) await restore();
      throw error;
    }
  }

  return {
    form,
    restore,
    get isWaiting(): boolean {
      return waiting !== null;
    },

    /** Sends what stands in the form, and says how it went. */
    async submit(): Promise<string> {
      await saves;
      const movement = waiting === null ? await prepareTyped() : await outbox.repeat(owner, business, waiting);
      if (movement === null) {
        await restore();
        onSentElsewhere();
        return waiting === null ? "Это движение уже отправлено." : waits;
      }
      const { id, body, epoch: at } = movement;
      lock(id);
      let reply: unknown;
      try {
        // the movement is safe in its slot; a draft that stayed beside it would be sent as a second one
        await outbox.clearDraft(owner, business, revision, at);
        reply = await send({ id, ...body });
      } catch (error) {
        const code = error instanceof ApiError ? error.code : undefined;
        const isFinal = await outbox.rejected(owner, business, id, at, code).catch(orElse(false));
        if (isFinal) {
          revision = undefined;
          lock(null);
        } else button.textContent = "Повторить сохранённое движение";
        throw error;
      }
      if (!(await outbox.acknowledge(owner, business, id, at).catch(orElse(false)))) {
        button.textContent = "Повторить сохранённое движение";
        throw new Error(
          "Движение сохранено сервером. Локальное подтверждение не записалось; повтор использует прежний номер.",
        );
      }
      emptyFields(form);
      foldForm(form);
      await restore().catch(unheard);
      return isRecord(reply) && reply.negative === true
        ? `Списание сохранено. Остаток отрицательный: ${reply.balance}`
        : "Движение сохранено";
    },
  };
}

export type MovementForm = ReturnType<typeof bindMovementForm>;
