import { type Chain, createChain } from "../kit/chain";
import { uuid } from "../kit/ids";
import type { Lifetime } from "../kit/lifetime";
import { isOutOfRoom, messageOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import { type ClaimedDevice, claimDeviceOfForm } from "../store/device-claim";
import { accountChanged } from "../store/device-record";
import type { ListedDraft } from "../store/draft-list";
import { followSaving } from "./kept-mark";
import { openVersions, type ShownVersion } from "./version-list";

/**
 * Ties a form to its drafts: what is typed is on the device a moment later. Each form goes on with a draft of its own; what
 * an earlier form or another window has left stays beside it until somebody asks for it.
 */

/** The content of a form, and the token under which the device has exactly that content. */
export interface KeptContent<Value> {
  token: string;
  value: Value;
  epoch: number;
}

export interface DraftBindingOptions<Value extends object, Draft extends ListedDraft> {
  form: HTMLFormElement;
  owner: string;
  /** The page still shows this account. */
  isCurrent: () => boolean;
  device: ClaimedDevice;
  /** The lifetime of the dialog, if the content of the form is gone once that has closed. */
  life?: Lifetime;
  /** A form finds what the one before it has written last if both share this chain. */
  queue?: Chain;
  /** The place of the drafts of this form. */
  drafts: {
    /** The newest first. */
    read: () => Promise<readonly Draft[]>;
    /** The new draft takes the place of the one with this token. Gives its own token. */
    save: (value: Value, token: string | null, epoch: number) => Promise<string>;
    /** False: another window has gone on with the draft. */
    clear: (token: string, epoch: number) => Promise<boolean>;
  };
  /** This runs before anything is written, and again when it has failed. */
  onOpen?: (epoch: number) => Promise<unknown>;
  onEdited?: () => void;
  /** The content of the form now. */
  read: () => Value;
  /** Puts a draft into the form, and gives its content. An edit that the form reports meanwhile is written. */
  fill: (draft: Draft) => Value | Promise<Value>;
  isWorthKeeping: (value: Value) => boolean;
  /** Says in `line` how the form does. `isKept`: the device has what stands in it. */
  line: HTMLElement;
  show: (others: readonly Draft[], isKept: boolean) => void;
  /** The heading above the drafts, when somebody has to choose one. */
  title: string;
  /** The words by which somebody tells one draft from another. */
  describe: (draft: Draft) => Pick<ShownVersion, "name" | "text">;
}

const changedElsewhere = () => new Error("Черновик изменён в другом окне. Закройте форму и откройте заново.");

/** The forms whose last letters aren't on the device yet: how each of them tries again. */
const unsaved = new Set<() => Promise<void>>();
function saveAll(): void {
  for (const keep of unsaved) void keep();
}

export function bindDraft<Value extends object, Draft extends ListedDraft>({
  form,
  owner,
  isCurrent,
  device,
  life,
  queue = createChain(),
  drafts,
  onOpen,
  onEdited,
  read,
  fill,
  isWorthKeeping,
  line,
  show,
  title,
  describe,
}: DraftBindingOptions<Value, Draft>) {
  let epoch: number | undefined;
  /** The content that this form has last stored or taken over. */
  let own: KeptContent<Value> | null = null;
  /** A content that is being sent although the device had no room for it. */
  let loose: KeptContent<Value> | null = null;
  let others: readonly Draft[] = [];

  function say(text: string): void {
    if (line.textContent !== text) line.textContent = text;
  }
  const sayFailure = (error: unknown): void => say(messageOf(error));

  async function findOthers(): Promise<void> {
    others = (await drafts.read()).filter(({ revision }) => revision !== own?.token);
    show(others, own !== null);
  }

  async function openDevice(): Promise<number> {
    const claimed = await claimDeviceOfForm(device, owner, isCurrent);
    if (claimed === null) throw accountChanged();
    await onOpen?.(claimed);
    epoch = claimed;
    await findOthers();
    return claimed;
  }

  /** A device that couldn't be opened is tried again. */
  const inTurn = <Result>(work: (epoch: number) => Promise<Result>): Promise<Result> =>
    queue(async () => work(epoch ?? (await openDevice())));

  function tryAgain(error: unknown): never {
    // a closed dialog has let go of its photos
    if (!life?.ended) unsaved.add(keep);
    throw error;
  }

  /** While newer letters wait for their own write, nothing is said about the older ones. */
  function showKept(): void {
    if (!unsaved.has(keep)) show(others, own !== null);
  }

  /** Takes what stands in the form at once; done when the device has it. */
  async function write(): Promise<KeptContent<Value>> {
    unsaved.delete(keep);
    const value = read();
    const saving = inTurn(async (at) => {
      // a content with a token may be on its way to the server under that token, also from another window
      if (!own || !sameData(own.value, value))
        own = { token: await drafts.save(value, own?.token ?? null, at), value, epoch: at };
      showKept();
      return own;
    });
    return followSaving(form, saving).catch(tryAgain);
  }

  /** For a content that is to be sent: one that finds no room has a token all the same, at each press the same. */
  async function flush(): Promise<KeptContent<Value>> {
    const value = read();
    return write().catch((error: unknown) => {
      if (!isOutOfRoom(error) || epoch === undefined) throw error;
      if (!loose || !sameData(loose.value, value)) loose = { token: uuid(), value, epoch };
      return loose;
    });
  }

  /** Removes the draft of a content that has been sent or emptied, so that it is never offered again. */
  async function forget(token?: string): Promise<boolean> {
    unsaved.delete(keep);
    return inTurn(async (at) => {
      const known = token === undefined || token === loose?.token ? own?.token : token;
      const isCleared = known !== undefined && (await drafts.clear(known, at));
      own = null;
      showKept();
      return isCleared;
    });
  }

  async function writeTyped(): Promise<void> {
    // a write that is still running may fail, and then the content has to be written again
    if (!unsaved.has(keep)) await queue(async () => undefined);
    if (unsaved.has(keep)) await (isWorthKeeping(read()) ? write() : forget().catch(tryAgain));
  }
  const keep = (): Promise<void> => writeTyped().catch(sayFailure);

  // not after a pause in typing: a write that begins when the page closes never ends
  const keepTyped = createRounds(keep);
  function edited(): void {
    unsaved.add(keep);
    onEdited?.();
    void keepTyped();
  }

  async function takeOver(draft: Draft, at: number): Promise<void> {
    unsaved.delete(keep);
    own = { token: draft.revision, value: await fill(draft), epoch: at };
    show(others, true);
  }

  /** The content of the form is kept as a draft of its own when another draft takes its place. */
  async function choose(revision: string): Promise<void> {
    // a letter typed now would belong to neither of the two
    form.inert = true;
    try {
      await writeTyped();
      await inTurn(async (at) => {
        const draft = (await drafts.read()).find((one) => one.revision === revision);
        if (!draft) throw changedElsewhere();
        await takeOver(draft, at);
        await findOthers();
      });
    } finally {
      form.inert = false;
    }
  }

  const remove = (revision: string): Promise<void> =>
    inTurn(async (at) => {
      const isRemoved = await drafts.clear(revision, at);
      await findOthers();
      if (!isRemoved) throw changedElsewhere();
    });

  const openList = (found: readonly Draft[]): void =>
    openVersions(
      title,
      found.map((draft) => ({
        ...describe(draft),
        revision: draft.revision,
        label: "Восстановить",
        remove: () => remove(draft.revision),
      })),
      choose,
    );

  async function offerOthers(): Promise<void> {
    await writeTyped();
    await inTurn(findOthers);
    const [first, ...more] = others;
    if (more.length > 0) openList(others);
    else if (first) await choose(first.revision);
  }

  for (const type of ["input", "change"])
    form.addEventListener(type, ({ target }) => {
      // drafts leave out the content of a file field
      if (!(target instanceof HTMLInputElement && target.type === "file")) edited();
    });
  life?.own(() => void keep());
  // a phone kills pages that nobody sees
  document.addEventListener("visibilitychange", saveAll);
  const opened = inTurn(async () => undefined);
  opened.catch(sayFailure);

  return {
    /** Older drafts are offered, if there are any. Fails with a sentence when the device can't be read. */
    opened,
    say,
    /** For a change of the form that fires no event. */
    edited,
    /** Done when the device has what was typed, or when `line` says why not. */
    keep,
    flush,
    forget,
    takeOver,
    choose,
    openList,
    /** Looks again what lies beside the form. */
    refresh: (): Promise<void> => inTurn(findOthers).catch(sayFailure),
    /** A single other draft takes the place of the content at once; of several, the user chooses one. */
    offerOthers: (): Promise<void> => offerOthers().catch(sayFailure),
  };
}
