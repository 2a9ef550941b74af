import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { statusOf } from "../kit/records";
import { DraftConflictError } from "../store/draft-store";
import { type FormDraft, type FormDraftOptions, openFormDraft, sendingFailure } from "./form-draft";
import { type FormFields, wordsOf } from "./form-fields";
import { followSaving } from "./kept-mark";
import { offerVersions, placeIn, type VersionsOffer } from "./kept-versions";

export interface KeptFieldsOptions<Values extends object> extends FormDraftOptions<Values> {
  /** The content of the form now. */
  valuesOf: (form: HTMLFormElement) => Values;
  fillForm: (form: HTMLFormElement, values: Values) => void;
  /** The newest change is safe on the device, or `failure` says why not. */
  onSaved?: (failure?: unknown) => void;
  /** How the form offers what other windows have left of it. */
  offer?: VersionsOffer<Values>;
}

/**
 * Fills a form with what the device has kept of it, and keeps what is typed into it from now on. Fails like
 * `openFormDraft`, and then keeps nothing.
 */
export async function keepFields<Values extends object>(
  form: HTMLFormElement,
  { valuesOf, fillForm, onSaved, offer, isCurrent = () => form.isConnected, ...options }: KeptFieldsOptions<Values>,
) {
  const drawn = JSON.stringify(valuesOf(form));
  let draft: FormDraft<Values> | undefined;
  let edits = 0;
  let showOffer: (() => void) | undefined;

  async function save(way: "save" | "displace" = "save"): Promise<void> {
    if (!draft) return;
    const edit = edits;
    const failure = await followSaving<unknown>(form, draft[way](valuesOf(form))).then(
      () => undefined,
      (error: unknown) => error,
    );
    if (edit !== edits || !isCurrent()) return;
    if (failure instanceof DraftConflictError && !form.hidden) showOffer?.();
    onSaved?.(failure);
  }

  function edited(): void {
    edits += 1;
    void save();
  }
  form.addEventListener("input", edited);
  // the event of a reset comes before the fields are emptied
  form.addEventListener("reset", () => queueMicrotask(edited));

  // what was typed before the form closed is kept, also when the device opens only after that
  draft = await followSaving(form, openFormDraft<Values>({ ...options, isCurrent: () => edits > 0 || isCurrent() }));
  const kept = draft;
  const { value, hasVersions, versions, remove, flush, forget } = kept;
  // a text that was typed while the draft was being read is the newer one
  const isTouched = edits > 0 || JSON.stringify(valuesOf(form)) !== drawn;
  if (isTouched) void save(edits > 0 && value ? "displace" : "save");
  else if (value) fillForm(form, value);

  /** The content of the form becomes a version, and the chosen one takes its place. */
  async function restore(revision: string, expected?: string): Promise<void> {
    // a letter typed now would belong to neither of the two
    form.inert = true;
    try {
      await kept.save(valuesOf(form)).catch((error: unknown) => {
        if (!(error instanceof DraftConflictError)) throw error;
      });
      const restored = await kept.restore(revision, expected);
      if (isCurrent()) fillForm(form, restored);
    } finally {
      form.inert = false;
    }
  }

  if (offer) showOffer = offerVersions({ versions, restore, remove }, offer);
  if (hasVersions) showOffer?.();

  return {
    /** Whether the kept content stands in the form. */
    isRestored: value !== null && !isTouched,
    hasVersions,
    versions,
    restore,
    remove,
    /** For a change of the form that fires no event. */
    save: (): Promise<void> => save(),
    flush,
    /** Removes what the device has of this form: its text isn't wanted any more. */
    forget,

    /** Makes the text of this form the current one. The newer text of another window stays as a version. */
    takeOver: (): Promise<void> => kept.takeOver(valuesOf(form)),

    /** Sends what stands in the form now. */
    submit: <Reply>(send: (values: Values) => Promise<Reply>): Promise<Reply> => kept.submit(valuesOf(form), send),
  };
}

export type KeptFields<Values extends object> = Awaited<ReturnType<typeof keepFields<Values>>>;

export interface KeptRequestOptions<Values extends object>
  extends Omit<KeptFieldsOptions<Values>, "scope" | "renew" | "onRenewed" | "offer">,
    Partial<Pick<KeptFieldsOptions<Values>, "scope">> {
  /** Puts another id into the form: by default into its field `requestId`. */
  setId?: (requestId: string) => void;
  /** The words by which somebody tells one version from another: by default what it would show in the form. */
  nameOf?: (values: Values) => string;
  /** The form answers something that others may take away: a 404 says so, and then nobody finds back to a kept text. */
  answers?: boolean;
}

/**
 * Like `keepFields`, for a form that makes one thing under the id in its `requestId`. It can be sent even where the device
 * can't keep its text, and offers the versions of other windows at its end.
 */
export function keepRequest<Values extends { requestId?: string }>(
  form: HTMLFormElement,
  {
    setId = (requestId) => {
      (form.elements.namedItem("requestId") as HTMLInputElement).value = requestId;
    },
    nameOf = (values) => wordsOf(form, values as FormFields),
    answers = false,
    ...options
  }: KeptRequestOptions<Values>,
) {
  const opened = keepFields<Values>(form, {
    scope: "chat",
    offer: {
      place: placeIn(form),
      nameOf,
      tell(text) {
        const line = form.querySelector(".form-error");
        if (line) line.textContent = text;
      },
    },
    ...options,
    renew: (values) => ({ ...values, requestId: uuid() }),
    onRenewed: ({ requestId = "" }) => setId(requestId),
  }).catch(orElse(null));

  return {
    /** Done when the kept content stands in the form. */
    opened,

    /** Sends what stands in the form now: again after a lost answer it is the same thing, and made once. */
    async submit<Reply>(send: (values: Values) => Promise<Reply>): Promise<Reply> {
      const kept = await opened;
      try {
        await kept?.takeOver();
        return await (kept ? kept.submit(send) : send(options.valuesOf(form)));
      } catch (error) {
        if (!kept && sendingFailure(error) === "taken") setId(uuid());
        if (kept && answers && statusOf(error) === 404) {
          await kept.forget().catch(unheard);
          // the text stands only here now, so closing the form asks
          form.toggleAttribute("data-unkept", true);
        }
        throw error;
      }
    },
  };
}

export type KeptRequest<Values extends object> = ReturnType<typeof keepRequest<Values>>;
