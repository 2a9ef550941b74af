import { changesOf, stillShown } from "../forms/changes";
import { reportFault, unheard } from "../kit/faults";
import { isRecord, messageOf, statusOf, textOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { DatingFields } from "../model/dating-fields";
import { accountChanged } from "../store/device-record";
import { type DatingDraftInfo, type DatingDraftRead, readDatingFields, type ShownFields } from "./dating-draft-records";
import type { DatingOpening } from "./dating-opening";

/** The server has refused, and an offline draft can't get around that. Any other failure means that it can't be reached. */
export const isRefusal = (error: unknown): boolean => statusOf(error) > 0 && statusOf(error) < 500;

const isLockedOut = (error: unknown): boolean => [403, 429].includes(statusOf(error));

/** The section's present PIN isn't the one that closes the draft, or the draft is locked. */
const isClosed = (error: unknown): boolean =>
  isRecord(error) && ["PIN_MISMATCH", "PIN_REQUIRED", "LOCAL_LOCKED"].includes(textOf(error.code));

const accepted = async () => ({ ok: true });

const savedText = "Черновик сохранён на устройстве";

/**
 * The draft of the device as one opening reads and writes it. What is typed goes there at once: one save at a time, and
 * the newest text wins. After a failure nothing is written by itself any more, since another window may have a newer text.
 */
export function createDraftCopy(opening: DatingOpening) {
  const { app, owner, drafts } = opening;
  let localPending: { value: DatingFields; pin: string | null } | null = null;
  let localSaving: Promise<void> | null = null;

  /** The server's text as far as the form shows it: what differs from that was typed here. Null: all of it was. */
  let shown: ShownFields | null = null;
  const shownOf = (record: DatingDraftRead | null) => (record?.confirmed ? record.value : (record?.shown ?? null));

  const closingPin = () => (opening.protectedMode ? opening.pin : null);

  const findForm = () => (opening.isCurrent() ? app.main.querySelector<HTMLFormElement>("#datingDraft") : null);

  /** The text in the form; null while no form is shown. */
  function readForm(): DatingFields | null {
    const form = findForm();
    return form && readDatingFields(Object.fromEntries(new FormData(form)));
  }

  function fillForm(fields: DatingFields): void {
    const elements = findForm()?.elements;
    for (const [name, text] of Object.entries(fields)) {
      const field = elements?.namedItem(name);
      if (field && "value" in field) field.value = text;
    }
  }

  function showStatus(text: string, state: "saved" | "conflict"): void {
    const line = opening.isCurrent() && app.main.querySelector<HTMLElement>("#datingLocalStatus");
    if (!line) return;
    if (line.textContent !== text) line.textContent = text;
    line.dataset.state = state;
  }

  async function saveAll(): Promise<void> {
    try {
      while (localPending && opening.localRecord) {
        const { value, pin } = localPending;
        localPending = null;
        const { token, epoch } = opening.localRecord;
        opening.localRecord = await drafts.save(owner, value, pin, token, epoch, { shown });
      }
      showStatus(opening.offlineMode ? `${savedText} · без интернета` : savedText, "saved");
    } catch (error) {
      localPending = null;
      opening.localError = messageOf(error);
      showStatus(`Не удалось сохранить на устройстве: ${opening.localError}`, "conflict");
      throw error;
    } finally {
      localSaving = null;
    }
  }

  /** `isAgain`: what the form has shown is another now. */
  async function persist(value: DatingFields, isAgain = false): Promise<void> {
    if (app.getOwner() !== owner) throw accountChanged();
    const { localRecord, localError } = opening;
    const isStored = !localSaving && !isAgain && sameData(localRecord?.value, value);
    if (localRecord && !localError && !isStored) {
      localPending = { value, pin: closingPin() };
      localSaving ??= saveAll();
    }
    await localSaving;
  }

  /**
   * Stores the text because somebody has pressed a button: also after a failure, and over what another window has written.
   */
  async function store(value: DatingFields): Promise<void> {
    if (!opening.localError) {
      try {
        return await persist(value);
      } catch (error) {
        reportFault(error);
        // another window may have been faster: then the draft has a new token
      }
    }
    opening.localRecord = await drafts.read(owner, closingPin(), { ignoresLock: true });
    opening.localError = "";
    await persist(value);
  }

  /** Notes that the server has this text: a newer one that another device saves there may then replace it. */
  async function confirm(value: DatingFields): Promise<void> {
    const record = opening.localRecord;
    if (!record?.token || record.confirmed || !sameData(record.value, value)) return;
    await drafts.confirm(owner, record.token, record.epoch);
    if (opening.localRecord === record) opening.localRecord = { ...record, confirmed: true };
  }

  async function readDraft(
    { protected: isProtected, protectionPending }: DatingDraftInfo,
    pin: string,
    server: DatingFields | null,
  ): Promise<DatingDraftRead> {
    const closing = opening.protectedMode ? pin : null;
    try {
      return await (protectionPending && server
        ? drafts.finishProtectionChange(owner, isProtected ? pin : null, closing, accepted)
        : drafts.read(owner, closing, { ignoresLock: server !== null }));
    } catch (error) {
      if (!server || !isProtected || !isClosed(error)) throw error;
      // the PIN was changed elsewhere: the old text is set aside, readable with the PIN that closed it
      const { draft } = opening;
      return drafts.archiveAndReplace(owner, draft ?? server, closing, accepted, { confirmed: !draft });
    }
  }

  /** Until an answer comes the server may have this text: also what is taken back after that is a change, with or without this page. */
  async function noteSent(value: DatingFields): Promise<void> {
    const left = shown && stillShown(shown, value);
    if (sameData(left, shown)) return;
    shown = left;
    // somebody may have typed on since he has pressed
    const text = readForm();
    if (text) await persist(text, true).catch(unheard);
  }

  return {
    readForm,
    fillForm,
    persist,
    store,
    confirm,

    /** Puts what was typed in this text over the server's, which another device may have changed since. */
    overServer(text: DatingFields, server: DatingFields | null): DatingFields {
      const before = shownOf(opening.localRecord);
      shown = server ?? before;
      return server && before && text !== server ? { ...server, ...changesOf(before, text) } : text;
    },

    isSaving: () => localSaving !== null,

    /** Waits for a running save. The status line shows whether it fails. */
    settle: async (): Promise<void> => localSaving?.catch(unheard),

    /** Opens the draft. `server`: the text that the server gave for this PIN. Without it the draft has to prove the PIN. */
    async open(pin: string, server: DatingFields | null): Promise<DatingFields | null> {
      opening.localError = "";
      try {
        opening.localRecord = await readDraft(await drafts.inspect(owner), pin, server);
        opening.retainedEntries = (await drafts.inspect(owner)).retained;
      } catch (error) {
        if (!server) throw error;
        opening.localRecord = null;
        opening.localError = messageOf(error);
      }
      return opening.localRecord?.value ?? null;
    },

    /**
     * Call it when somebody comes back to this window: shows what another one has written since, unless there is unsaved
     * text here. If the profile was deleted there, or its PIN was set or switched off, the section opens anew.
     */
    async follow(): Promise<void> {
      const text = readForm();
      const { localRecord: record, localError } = opening;
      if (!text || !record || localError || localSaving || !sameData(text, record.value)) return;
      const { token, exists, protected: isProtected } = await drafts.inspect(owner);
      if (token === record.token) return;
      if (!exists || isProtected !== opening.protectedMode) return opening.reopen();
      const newer = await drafts.read(owner, closingPin(), { ignoresLock: true });
      // somebody may have begun to type
      if (!newer.value || opening.localRecord !== record || !sameData(readForm(), text)) return;
      opening.localRecord = newer;
      shown = shownOf(newer);
      fillForm(newer.value);
    },

    /** Stores the text before it leaves the screen. */
    async flush(): Promise<void> {
      const value = readForm();
      if (!value) return localSaving ?? undefined;
      if (opening.localError && opening.localChanged)
        throw new Error("Локальная копия недоступна. Сначала сохраните текст на сервер или восстановите прежний PIN");
      await persist(value);
    },

    /** Saves the text on the device and, with a connection, on the server. */
    async saveCurrent(): Promise<void> {
      const value = readForm();
      if (!value) return;
      // a lock forgets it while the text is on its way
      const { pin } = opening;
      const failure = await store(value).then(
        () => null,
        (error: unknown) => ({ error }),
      );
      if (!navigator.onLine && !failure) opening.goOffline();
      if (opening.offlineMode) {
        if (failure) throw failure.error;
        return;
      }
      let saved = value;
      try {
        await opening.tellWhenLeft("Нет подтверждения, что черновик знакомств сохранён на сервере.", async () => {
          await noteSent(value);
          const newest = readDatingFields(await app.api("dating", { action: "open", pin }, owner));
          saved = { ...newest, ...changesOf(shown ?? {}, value) };
          await opening.request({ action: "save", ...saved, pin });
        });
      } catch (error) {
        // another window or device has set or changed the PIN: the text goes on behind the new one
        if (isLockedOut(error)) await opening.reopen(value);
        throw error;
      }
      opening.localChanged = !sameData(readForm() ?? value, value);
      shown = value;
      if (!sameData(saved, value) && !opening.localChanged && readForm()) {
        shown = saved;
        fillForm(saved);
        await persist(saved).catch(unheard);
      }
      await confirm(saved).catch(unheard);
    },
  };
}

export type DraftCopy = ReturnType<typeof createDraftCopy>;
