import { orElse } from "../kit/faults";
import { uuid } from "../kit/ids";
import { DraftConflictError } from "../store/draft-store";
import { type FormDraft, type FormDraftOptions, openFormDraft, sendingFailure } from "./form-draft";

export interface KeptFieldsOptions<Values extends object> extends FormDraftOptions<Values> {
  /** The content of the form now. */
  valuesOf: (form: HTMLFormElement) => Values;
  fillForm: (form: HTMLFormElement, values: Values) => void;
  /** The newest change is safe on the device, or `failure` says why not. */
  onSaved?: (failure?: unknown) => void;
}

/**
 * Fills a form with what the device has kept of it, and keeps what is typed into it from now on. Fails like
 * `openFormDraft`, and then keeps nothing.
 */
export async function keepFields<Values extends object>(
  form: HTMLFormElement,
  { valuesOf, fillForm, onSaved, isCurrent = () => form.isConnected, ...options }: KeptFieldsOptions<Values>,
) {
  const drawn = JSON.stringify(valuesOf(form));
  let draft: FormDraft<Values> | undefined;
  let edits = 0;

  async function save(way: "save" | "displace" = "save"): Promise<void> {
    if (!draft) return;
    const edit = edits;
    const failure = await draft[way](valuesOf(form)).then(
      () => undefined,
      (error: unknown) => error,
    );
    if (edit === edits && isCurrent()) onSaved?.(failure);
  }

  function edited(): void {
    edits += 1;
    void save();
  }
  form.addEventListener("input", edited);
  // the event of a reset comes before the fields are emptied
  form.addEventListener("reset", () => queueMicrotask(edited));

  draft = await openFormDraft<Values>({ ...options, isCurrent });
  const kept = draft;
  const { value, hasVersions, versions, flush } = kept;
  // a text that was typed while the draft was being read is the newer one
  const isTouched = edits > 0 || JSON.stringify(valuesOf(form)) !== drawn;
  if (isTouched) void save(edits > 0 && value ? "displace" : "save");
  else if (value) fillForm(form, value);

  return {
    /** Whether the kept content stands in the form. */
    isRestored: value !== null && !isTouched,
    hasVersions,
    versions,
    /** For a change of the form that fires no event. */
    save: (): Promise<void> => save(),
    flush,

    /** The content of the form becomes a version, and the chosen one takes its place. */
    async restore(revision: string, expected: string): Promise<void> {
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
    },

    /** Makes the text of this form the current one. The newer text of another window stays as a version. */
    takeOver: (): Promise<void> => kept.takeOver(valuesOf(form)),

    /** Sends what stands in the form now. */
    submit: <Reply>(send: (values: Values) => Promise<Reply>): Promise<Reply> => kept.submit(valuesOf(form), send),
  };
}

export type KeptFields<Values extends object> = Awaited<ReturnType<typeof keepFields<Values>>>;

export interface KeptRequestOptions<Values extends object>
  extends Omit<KeptFieldsOptions<Values>, "scope" | "renew" | "onRenewed">,
    Partial<Pick<KeptFieldsOptions<Values>, "scope">> {
  /** Puts another id into the form: by default into its field `requestId`. */
  setId?: (requestId: string) => void;
}

/**
 * Like `keepFields`, for a form that makes one thing under the id in its `requestId`. It can be sent even where the device
 * can't keep its text.
 */
export function keepRequest<Values extends { requestId?: string }>(
  form: HTMLFormElement,
  {
    setId = (requestId) => {
      (form.elements.namedItem("requestId") as HTMLInputElement).value = requestId;
    },
    ...options
  }: KeptRequestOptions<Values>,
) {
  const opened = keepFields<Values>(form, {
    scope: "chat",
    ...options,
    renew: (values) => ({ ...values, requestId: uuid() }),
    onRenewed: ({ requestId = "" }) => setId(requestId),
  }).catch(orElse(null));

  return {
    /** Done when the kept content stands in the form. */
    opened,

    /** Sends what stands in the form now: again after a lost answer it is the same thing, and made once. */
    async submit(send: (values: Values) => Promise<unknown>): Promise<void> {
      const kept = await opened;
      try {
        await kept?.takeOver();
        await (kept ? kept.submit(send) : send(options.valuesOf(form)));
      } catch (error) {
        if (!kept && sendingFailure(error) === "taken") setId(uuid());
        throw error;
      }
    },
  };
}

export type KeptRequest<Values extends object> = ReturnType<typeof keepRequest<Values>>;
