/*
 * Builds the publication form inside a panel and ties it to a draft that the device keeps. Typing,
 * choosing a file and removing it each save the fields and take the saved draft over as `current`,
 * from which `paint`, together with the flags `isBusy` and `isPublished`, derives the state of the
 * controls. Submitting gives the draft a snapshot of the fields and `publish`, which puts the
 * publication into the publisher's queue, with its file read back from the store, and then sends
 * it. While `current.pending` is set the content is frozen, and submitting continues the
 * publication that was begun.
 */
import { sendByButton } from "../forms/by-button";
import { NotSentError, sendingFailure } from "../forms/form-draft";
import { followSaving } from "../forms/kept-mark";
import type { Panel } from "../forms/panel";
import { showStatus } from "../forms/status-line";
import { versionList } from "../forms/version-list";
import { announce } from "../kit/announce";
import { unheard } from "../kit/faults";
import { fill } from "../kit/html";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { bytesDigest } from "../kit/text-digest";
import { DraftConflictError } from "../store/draft-store";
import { fileRecord, SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import type { ChannelPublicationQueue } from "./channel-publication";
import { type ChannelPublicationDraft, newPublicationDraft, openPublicationDraft } from "./channel-publication-draft";
import { type PublicationPoll, publicationForm, readFields, savedFile } from "./channel-publication-fields";
import { keyOf, type PublicationReceipt, publicationTrouble } from "./publication-entries";
import { publicationFolder, removeLostFiles, whileNaming } from "./publication-files";

export interface ChannelPublicationFormOptions {
  panel: Pick<Panel, "root" | "owner" | "isCurrent" | "life">;
  notice: (text: string, visibleMs?: number) => void;
  group: string;
  publisher: ChannelPublicationQueue;
  /** The polls that can still be answered. */
  polls?: readonly PublicationPoll[];
  /** Makes the chosen file small enough to upload. */
  prepareFile?: (file: File) => Promise<File>;
  onPublished?: (receipt: PublicationReceipt, post: string) => void;
  store?: offlineStore.OfflineStore;
}

/**
 * The form «Новая публикация». The device keeps its draft from the first letter on until the post is published. Returns
 * nothing when the panel is closed meanwhile; `flush` waits for the newest saving.
 */
export async function mountChannelPublicationForm(
  options: ChannelPublicationFormOptions,
): Promise<{ flush: () => Promise<void> } | undefined> {
  const { panel, group, publisher, polls = [], prepareFile, onPublished, notice, store = offlineStore } = options;
  const { root, owner, isCurrent } = panel;
  if (!isCurrent()) return undefined;
  const draft = await openPublicationDraft({
    owner,
    group,
    store,
    // Later snapshots are read against this renewed value; the fields on the screen are not filled
    // again here.
    onRenewed: (value) => {
      current = value;
    },
  });
  // The panel may have closed while the draft was being opened, and its root must not be filled
  // after that.
  if (!isCurrent()) return undefined;
  let current = draft.value ?? newPublicationDraft();
  let isBusy = false;
  let isPublished = false;
  let isSending = false;
  // Not awaited, with failures going to `unheard`, so that tidying up neither delays the form nor
  // breaks it.
  const sweep = () => void removeLostFiles(store, owner).catch(unheard);
  sweep();

  fill(root, publicationForm(current, polls));
  const part = partsOf(root);
  const form = part<HTMLFormElement>("form");
  sendByButton(form);
  const chooser = part<HTMLInputElement>("[type=file]");
  const remove = part<HTMLButtonElement>("[data-remove-file]");
  const submit = part<HTMLButtonElement>("[type=submit]");
  // The result carries the attachment along with the fields, which is why removing a file has to
  // take it out explicitly.
  const snapshot = () => readFields(form, current);

  const tellLine = (line: "file" | "state", words: string, isTrouble = false) =>
    showStatus(part(`[data-${line}]`), words, isTrouble);

  // Has to be called after a change of either flag, of the pending state or of the attachment,
  // because nothing else updates these controls.
  function paint(): void {
    const isFrozen = isBusy || isPublished || current.pending;
    for (const field of form.querySelectorAll<HTMLInputElement>("textarea, select, input, li button"))
      field.disabled = isFrozen;
    // The text may stay empty only when a file goes with it; the queue applies the same rule.
    part<HTMLTextAreaElement>("textarea").required = !current.attachment;
    remove.hidden = isFrozen || !current.attachment;
    // Not tied to `isFrozen`: a pending publication locks its fields, but this button has to stay
    // usable to continue it.
    submit.disabled = isBusy || isPublished;
    const waiting = current.pending ? "Продолжить публикацию" : "Опубликовать";
    submit.textContent = isPublished ? "Опубликовано" : isBusy ? "Отправляем…" : waiting;
  }

  /** Offers the versions from other windows. Restoring one keeps the current text as a version, too. */
  async function showVersions(): Promise<void> {
    const versions = await draft.versions();
    const list = versionList({
      versions: versions.map(({ revision, value: { body, attachment }, isCurrent }) => ({
        revision,
        text: body.trim().slice(0, 240) || attachment?.name || "Без текста",
        remove: isCurrent ? undefined : () => draft.remove(revision),
      })),
      // The whole form is mounted again, so that its fields, flags and `current` all start from
      // the restored draft.
      async restore(revision) {
        await draft.restore(revision);
        await mountChannelPublicationForm(options);
      },
      tell: (text) => tellLine("state", text, true),
    });
    part("[data-versions]").replaceChildren(list);
  }

  async function tellTrouble(error: unknown, before = ""): Promise<void> {
    tellLine("state", before + messageOf(error), true);
    // A conflict means that there are versions to choose from. If they can't be listed, the
    // trouble told above still stands.
    if (error instanceof DraftConflictError) await showVersions().catch(unheard);
  }

  /** During quick typing only the newest text is saved. */
  const saveTyped = createRounds(async () => {
    // Both conditions are checked again here, because a file or a submission may have taken over
    // since the letter was typed. The fields are read now, not at the time of the event.
    if (!isBusy && !current.pending) current = await followSaving(form, draft.save(snapshot()));
  });

  form.addEventListener("input", async ({ target }) => {
    // The file chooser fires this event, too, but its file is handled by its own `change`
    // listener.
    if (target === chooser || isBusy || current.pending) return;
    tellLine("state", "Сохраняем черновик…");
    try {
      await saveTyped();
      if (!isBusy) tellLine("state", "Черновик сохранён");
    } catch (error) {
      if (!isBusy) await tellTrouble(error);
    }
  });

  // Stores the draft twice: first with the text alone, then with the prepared file. A failure in
  // between costs the file, not the text.
  async function keepFile(chosen: File): Promise<void> {
    // the text is saved first, because preparing a film takes long
    current = await draft.save(snapshot());
    tellLine("state", "Черновик сохранён");
    const file = prepareFile ? await prepareFile(chosen) : chosen;
    // Preparing may outlast the panel. The text is saved by then, and no file is stored for a form
    // that is gone.
    if (!isCurrent()) return;
    // The limit applies to the prepared file, so a larger choice passes if preparing shrinks it
    // enough. A file of exactly the limit is accepted, an empty one is not.
    if (file.size === 0 || file.size > SMALL_ATTACHMENT_BYTES)
      throw new Error("Подготовленное вложение должно быть до 15 МиБ");
    // The digest of the bytes ends the path, so the same content chosen twice for one draft leads
    // to the same place.
    const path = `${publicationFolder}form-media/${current.id}/${await bytesDigest(await file.arrayBuffer())}`;
    // The bytes are stored before the draft names them. If that fails, the error keeps the draft
    // from pointing at a file that isn't there.
    await whileNaming(owner, async () => {
      const { epoch } = await store.offlineIdentity();
      if (!isCurrent() || !(await store.saveBlobSnapshot(owner, path, file, epoch, "strict")))
        throw new Error("Не удалось сохранить вложение");
      current = await draft.save({ ...snapshot(), attachment: { path, ...fileRecord(file) } });
    });
    tellLine("file", savedFile(current));
  }

  chooser.addEventListener("change", async () => {
    const file = chooser.files?.[0];
    if (!file || isBusy || current.pending) return;
    isBusy = true;
    paint();
    tellLine("file", "Подготавливаем и сохраняем вложение. Не закрывайте окно…");
    try {
      await keepFile(file);
    } catch (error) {
      tellLine("file", messageOf(error), true);
    }
    // lets the user choose the same file again
    chooser.value = "";
    isBusy = false;
    paint();
  });

  remove.onclick = async () => {
    if (isBusy || current.pending) return;
    isBusy = true;
    paint();
    try {
      const { attachment: _, ...rest } = snapshot();
      current = await draft.save(rest);
      tellLine("file", "Файл убран.");
      // Runs after the saving, once the draft no longer names the file.
      sweep();
    } catch (error) {
      await tellTrouble(error);
    }
    isBusy = false;
    paint();
    // `paint` hides the remove button once the file is gone, so the focus needs another place.
    chooser.focus();
  };

  async function readFile({ attachment }: ChannelPublicationDraft): Promise<File | null> {
    if (!attachment) return null;
    const bytes = (await store.loadSnapshot(owner, attachment.path))?.value;
    if (!(bytes instanceof Blob)) throw new Error("Сохранённое вложение недоступно");
    return new File([bytes], attachment.name, { type: bytes.type });
  }

  // A repeat looks into the queue first. If the entry is there, say with its file already
  // uploaded, sending goes on from the stored step and the draft's file isn't read. If it is
  // missing, for example after a refusal, it is stored again from the draft.
  async function publish(value: ChannelPublicationDraft, isRepeat: boolean): Promise<PublicationReceipt> {
    const { id, body, actions } = value;
    const key = keyOf(group, id);
    const isStored = isRepeat && (await publisher.list(owner)).some((entry) => entry.key === key);
    if (!isStored) {
      try {
        await publisher.enqueue(owner, { group, message: { id, body }, actions, file: await readFile(value) });
      } catch (error) {
        // Nothing has been sent to the server yet, and `NotSentError` says so. Only "taken" passes
        // unchanged.
        throw sendingFailure(error) === "taken" ? error : new NotSentError(messageOf(error));
      }
    }
    if (isCurrent()) tellLine("state", "Публикуем материал и подключаем кнопки…");
    return publisher.send(owner, group, id);
  }

  // a publication stops at its next step when its dialog closes, and its author believes that it is out
  panel.life.own(() => {
    // Asks `isSending` rather than `isBusy`, because preparing or removing a file makes the form
    // busy as well.
    if (isSending) notice("Публикация не завершена: окно закрыто. Продолжить можно в канале.", 15_000);
  });

  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    if (isBusy || isPublished || !isCurrent()) return;
    const next = snapshot();
    // Read before the submission starts, because `onRenewed` may replace `current` on the way.
    const isRepeat = current.pending;
    isBusy = true;
    isSending = true;
    paint();
    tellLine("state", "Сохраняем публикацию и выбранные кнопки…");
    try {
      const receipt = await draft.submit(next, (value) => publish(value, isRepeat));
      sweep();
      // the last step was on its way already
      if (!isCurrent()) return notice(publicationTrouble(receipt) || "Публикация размещена");
      isPublished = true;
      tellLine("state", publicationTrouble(receipt) || "Публикация размещена");
      onPublished?.(receipt, next.id);
    } catch (error) {
      // Takes what the draft holds after the failure, so that its pending state decides whether
      // the button offers to continue.
      current = draft.value ?? next;
      if (isCurrent()) await tellTrouble(error, "Отправка приостановлена. ");
    } finally {
      isBusy = false;
      isSending = false;
      paint();
      // Announced after a failure, too, because a stopped publication may still be waiting in the
      // queue.
      announce(window, "quilba-publication-changed");
    }
  });

  // A pending publication has to go on as it was stored, so no other versions are offered for it.
  if (draft.hasVersions && !current.pending) {
    await showVersions();
    tellLine("state", "Есть сохранённые версии черновика. Перед отправкой проверьте текст.");
  }
  paint();
  return { flush: draft.flush };
}
