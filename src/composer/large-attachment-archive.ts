/*
 * Draws a section with the large files of a conversation and its unfinished removals, then handles
 * the clicks in it. One handler on the section takes the revision from the pressed button and
 * passes it to selecting or removing, and removing first asks in a panel below the row. Storage
 * calls take time, so the dialog may show something else by the time they end; that is checked
 * again before results are reported.
 */
import { mebibytes } from "../kit/formats";
import { elementOf, html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import type { DraftRemoval, LargeAttachment, LargeAttachmentService } from "../large-files/large-files";
import type { ChatAddress } from "../model/chat-address";
import { fileIcon } from "./attachment-preview";

export interface LargeAttachmentArchiveOptions extends ChatAddress {
  root: Element;
  service: { draft: Pick<LargeAttachmentService["draft"], "list" | "pendingRemovals" | "select" | "remove"> };
  /** The dialog still shows this conversation of this account. */
  isCurrent: () => boolean;
  beforeSelect: () => Promise<void>;
  onSelect: () => Promise<void>;
  /** Called after a removal, also if it has to be finished later. */
  onRemoved: (revision: string) => void;
  refresh: () => Promise<void>;
  notice: (text: string) => void;
}

const row = ({ revision, file, selected }: LargeAttachment & { selected: boolean }): Markup =>
  html`<div class="file-row${selected && html` selected`}" data-icon="${fileIcon(file.type)}"><span dir="auto">${file.name} · ${mebibytes(file.size)}${selected && " · выбрано"}</span><button type="button" data-select="${revision}">Выбрать большой файл</button><button class="icon-only" type="button" data-remove="${revision}" data-icon="trash">Удалить большой черновик</button></div>`;

/**
 * Carries the same data-remove as a normal row, so a retry takes the same path, including the
 * question.
 */
const unfinished = (revision: string): Markup =>
  html`<div class="file-row" data-icon="trash"><span>Удаление вложения ожидает завершения</span><button type="button" data-remove="${revision}">Повторить удаление вложения</button></div>`;

/**
 * Cancelling must stay the last button, because ask() finds it by that position, and only the
 * value "yes" counts as consent.
 */
const question = html`<div role="alertdialog" aria-label="Удаление черновика" aria-describedby="removal"><p id="removal">Удалить этот черновик вложения? Если файл нужен сообщению или избранному, его копия сохранится.</p><button class="danger" type="button" value="yes">Удалить черновик навсегда</button><button type="button">Отмена удаления</button></div>`;

/**
 * A deleted local file decides first; retainedForReferences matters only while the file is still
 * there.
 */
function outcome({ cacheRemoved, retainedForReferences }: DraftRemoval): string {
  if (cacheRemoved) return "Черновик и его локальный файл удалены";
  return retainedForReferences
    ? "Черновик удалён. Файл ещё нужен сообщению или избранному"
    : "Черновик убран. Опубликованный файл ожидает штатной очистки";
}

/** Lists the large files that the device has saved for a conversation. The user can attach one or delete it. */
export async function mountLargeAttachmentArchive(options: LargeAttachmentArchiveOptions): Promise<void> {
  const { root, scope, target, isCurrent, beforeSelect, onSelect, onRemoved, refresh, notice } = options;
  const { draft } = options.service;
  const [items, removals] = await Promise.all([draft.list(scope, target), draft.pendingRemovals(scope, target)]);
  // Without files and removals no section is added, not even its heading.
  if (!isCurrent() || items.length + removals.length === 0) return;
  const section = elementOf(
    html`<section><h3>Большие вложения</h3>${items.map(row)}${removals.map(unfinished)}</section>`,
  );

  /** Asks for confirmation, below the row of the file. A new question closes the one before. */
  async function ask(button: Element): Promise<boolean> {
    // Pressing the cancel button of an open question settles its promise with false, so the
    // removal that waits for it ends instead of hanging.
    section.querySelector<HTMLElement>("[role=alertdialog] button:last-child")?.click();
    const panel = elementOf(question);
    button.closest(".file-row")?.after(panel);
    panel.querySelector<HTMLElement>("button:last-child")?.focus();
    panel.scrollIntoView({ block: "nearest" });
    return new Promise((resolve) => {
      for (const button of panel.querySelectorAll("button"))
        button.onclick = () => {
          panel.remove();
          resolve(button.value === "yes");
        };
    });
  }

  async function select(revision: string): Promise<void> {
    await beforeSelect();
    // The preparation may outlast the dialog's view, and then the stored selection must stay as it
    // was.
    if (!isCurrent()) return;
    await draft.select(scope, target, revision);
    if (isCurrent()) await onSelect();
  }

  async function remove(revision: string, button: Element): Promise<void> {
    if (!(await ask(button)) || !isCurrent()) return;
    try {
      const result = await draft.remove(scope, target, revision, { confirm: true });
      if (!isCurrent()) return;
      onRemoved(revision);
      notice(outcome(result));
    } catch (error) {
      if (!isCurrent()) return;
      notice(messageOf(error));
      // A removal that failed halfway is listed as pending. It counts as removed for the caller,
      // while one that isn't listed leaves the draft in place. If the list can't be read, it is
      // taken as empty.
      const pending = await draft.pendingRemovals(scope, target).catch((): string[] => []);
      if (pending.includes(revision)) onRemoved(revision);
    }
    // Runs after a failure too, so that a removal left pending can appear with its retry button.
    await refresh();
  }

  section.onclick = async ({ target: pressed }) => {
    const button =
      pressed instanceof Element ? pressed.closest<HTMLButtonElement>("[data-select], [data-remove]") : null;
    // The buttons of the question carry neither attribute, so their clicks end here and are
    // handled by ask() alone.
    if (!button || !isCurrent()) return;
    const { select: chosen, remove: unwanted } = button.dataset;
    // Stays disabled while the question is open and the storage works, so a second press can't
    // start the same action twice.
    button.disabled = true;
    try {
      if (chosen) await select(chosen);
      else if (unwanted) await remove(unwanted, button);
    } catch (error) {
      if (isCurrent()) notice(messageOf(error));
    } finally {
      button.disabled = false;
    }
  };
  root.append(section);
}
