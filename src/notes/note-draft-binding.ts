import { fillFields, readFields } from "../forms/form-fields";
import { openVersions } from "../forms/offer-versions";
import { createChain } from "../kit/chain";
import { isEditedField } from "../kit/edited-forms";
import { elementsOf, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import { type ClaimedDevice, claimDeviceOfForm } from "../store/device-claim";
import { accountChanged } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { createNoteDrafts, type NoteDraft, type NoteDraftValue } from "./note-drafts";
import type { NoteSubmission } from "./note-queue-controller";
import type { Note } from "./note-records";

/**
 * Ties the form of a note to its draft: what is typed is on the device a moment later. Each form goes on with its own draft;
 * what an earlier form or another window has left waits beside it until somebody asks for it.
 */

export interface NoteDraftBindingOptions {
  /** With the fields `body`, `notebook`, `due`, `pinned` and `calendar`. */
  form: HTMLFormElement;
  owner: string;
  /** Null for a new one. */
  note: Note | null;
  /** The topic that the form was opened in. */
  notebook: string;
  getOwner: () => string | null;
  /** Of the form. */
  life: Lifetime;
  drafts?: ReturnType<typeof createNoteDrafts>;
  device?: ClaimedDevice;
}

/** Exactly what stood in the form. */
type Submission = NoteSubmission<NoteDraftValue>;

const saved = "Черновик сохранён на устройстве";

export function bindNoteDraft({
  form,
  owner,
  note,
  notebook,
  getOwner,
  life,
  drafts = createNoteDrafts(),
  device = offlineStore,
}: NoteDraftBindingOptions) {
  const target = { id: note?.id ?? null, notebook };
  const queue = createChain();
  const [line, restore] = elementsOf(
    html`<small role="status"></small><button class="text-button" data-icon="refresh" type="button" hidden>Восстановить черновик</button>`,
  ) as [HTMLElement, HTMLButtonElement];
  form.prepend(line, restore);
  let epoch: number | undefined;
  /** As this form has last stored it, or taken it over. */
  let own: Submission | null = null;
  let isTouched = false;

  function tell(text: string): void {
    if (!life.ended && line.textContent !== text) line.textContent = text;
  }
  const fail = (error: unknown): void => tell(messageOf(error));

  const readValue = (): NoteDraftValue => ({
    ...(readFields(form) as Pick<NoteDraftValue, "body" | "notebook" | "due" | "pinned" | "calendar">),
    baseRevision: note?.revision ?? null,
  });

  /** A note needs a text or a file. */
  const isWorthKeeping = ({ body }: NoteDraftValue): boolean =>
    [...form.elements].some(isEditedField) && (body.trim() !== "" || Boolean(note?.media));

  /** Runs `work` in its turn. A device that couldn't be opened is tried again. */
  const inTurn = <Result>(work: (epoch: number) => Promise<Result>): Promise<Result> =>
    queue(async () => {
      epoch ??= (await claimDeviceOfForm(device, owner, () => getOwner() === owner)) ?? undefined;
      if (epoch === undefined) throw accountChanged();
      return work(epoch);
    });

  const findOthers = async (): Promise<NoteDraft[]> =>
    (await drafts.read(owner, target)).filter(({ revision }) => revision !== own?.token);

  async function offerOthers(): Promise<void> {
    const [newest] = await findOthers();
    restore.hidden = !newest;
    if (newest)
      tell(
        newest.value.baseRevision === (note?.revision ?? null)
          ? "Есть сохранённый черновик"
          : "Есть черновик прежней версии. Восстановление заменит поля этой формы.",
      );
    else tell(own ? saved : "");
  }

  /** Takes what stands in the form at once; done when the device has it. */
  async function flush(): Promise<Submission> {
    isTouched = false;
    const value = readValue();
    return inTurn(async (at) => {
      // what has a token already may be on its way under it, also from another window
      if (!own || !sameData(own.value, value)) {
        const token = await drafts.save(owner, target, value, own?.token ?? null, at);
        own = { token, value, epoch: at };
      }
      if (restore.hidden) tell(saved);
      return own;
    });
  }

  /** What somebody has emptied isn't offered to him again. */
  async function forget(): Promise<void> {
    isTouched = false;
    await inTurn(async (at) => {
      if (own) await drafts.clear(owner, own.token, at);
      own = null;
      if (restore.hidden) tell("");
    });
  }

  async function keep(): Promise<void> {
    if (!isTouched) return;
    try {
      await (isWorthKeeping(readValue()) ? flush() : forget());
    } catch (error) {
      isTouched = true;
      throw error;
    }
  }

  /** What stands in the form stays beside the draft that takes its place. */
  async function choose(revision: string): Promise<void> {
    // a letter typed now would belong to neither of the two
    form.inert = true;
    try {
      await keep();
      await inTurn(async (at) => {
        const draft = (await findOthers()).find((other) => other.revision === revision);
        if (!draft) throw new Error("Черновик изменён в другом окне. Закройте форму и откройте заново.");
        const { baseRevision, ...fields } = draft.value;
        const { options } = form.elements.namedItem("notebook") as HTMLSelectElement;
        if (![...options].some(({ value }) => value === fields.notebook))
          throw new Error("Папка черновика недоступна. Сначала выберите папку.");
        fillFields(form, fields);
        own = { token: revision, value: draft.value, epoch: at };
      });
      await offerOthers();
      // whoever shows or hides a field by a box hears of it
      for (const box of form.querySelectorAll("[type=checkbox]"))
        box.dispatchEvent(new Event("change", { bubbles: true }));
    } finally {
      form.inert = false;
    }
  }

  restore.onclick = async () => {
    try {
      await keep();
      const others = await findOthers();
      const [only] = others;
      if (!only) await offerOthers();
      else if (others.length === 1) await choose(only.revision);
      else
        openVersions(
          "Черновики заметки",
          others.map(({ revision, value: { body } }) => ({
            revision,
            text: body.slice(0, 200),
            label: "Восстановить",
          })),
          choose,
        );
    } catch (error) {
      fail(error);
    }
  };

  // at once: what is begun when the page goes never gets through its sealing
  const keepTyped = createRounds(() => keep().catch(fail));
  function edited(): void {
    if (life.ended) return;
    isTouched = true;
    void keepTyped();
  }
  form.addEventListener("input", edited);
  form.addEventListener("change", edited);
  const keepNow = () => void keep().catch(fail);
  // a phone kills pages that nobody sees
  life.listen(document, "visibilitychange", () => document.hidden && keepNow());
  life.listen(window, "pagehide", keepNow);
  life.own(keepNow);
  inTurn(offerOthers).catch(fail);

  return {
    flush,

    /** The queue has it. What was typed since stays. */
    acknowledge: ({ token }: Submission): Promise<boolean> =>
      inTurn(async (at) => {
        if (own?.token !== token || !sameData(own.value, readValue())) return false;
        // where another window has gone on with it, that is a draft of its own by now
        await drafts.clear(owner, token, at);
        own = null;
        return true;
      }),
  };
}
