import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { createThreadDialog } from "../chats/thread-dialog";
import { ask, wordsOf } from "../kit/dialogs";
import { reportFault } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import type { AttachmentArchiveItem } from "../store/archive-records";
import type { AttachmentArchive } from "../store/attachment-archive";
import { fileIcon, megabytes } from "./attachment-preview";
import type { AttachmentSelection } from "./attachment-selection";
import type { GetLargeFiles } from "./composer-files";
import { mountLargeAttachmentArchive } from "./large-attachment-archive";

export interface AttachmentDraftsOptions {
  app: App;
  selection: AttachmentSelection;
  archive: AttachmentArchive;
  getLargeFiles: GetLargeFiles;
}

const row = ({ id, name, type, size }: AttachmentArchiveItem): Markup =>
  html`<div class="file-row" data-icon="${fileIcon(type)}"><span id="file-${id}" dir="auto">${name} · ${megabytes(size)}</span><button type="button" data-choose="${id}" aria-describedby="file-${id}">Выбрать</button><button class="icon-only" type="button" data-discard="${id}" aria-describedby="file-${id}" data-icon="trash">Удалить</button></div>`;

/** Shows the earlier attachments of a conversation. The user can put one back into the composer or delete it. */
export const createAttachmentDrafts =
  ({ app, selection, archive, getLargeFiles }: AttachmentDraftsOptions) =>
  async (thread: OpenThread): Promise<void> => {
    const { owner, address } = thread;
    const place = [owner, address.scope, address.target] as const;
    const { show, bind } = createThreadDialog(app, thread.isOpen);
    const isCurrent = show("Черновики вложений", html`<div id="attachmentArchiveList">Открываем…</div>`);
    const list = document.querySelector<HTMLElement>("#attachmentArchiveList");
    const close = () => list?.closest("dialog")?.close();
    const focusTitle = () => list?.closest("dialog")?.querySelector("h2")?.focus({ preventScroll: true });

    async function drawList(): Promise<void> {
      const items = await archive.list(...place);
      if (!list || !isCurrent()) return;
      // keeps the height meanwhile, so that the user stays at the same place of a long list
      list.style.minHeight = `${list.clientHeight}px`;
      fill(list, items.length > 0 ? html`${items.map(row)}` : html`Малых черновиков вложений нет`);
      bind("[data-choose]", isCurrent, ({ dataset: { choose = "" } }) => use(choose));
      bind("[data-discard]", isCurrent, remove);
      // Small files are shown without waiting for the large ones. If the list is drawn again meanwhile, `large` is
      // detached.
      const large = list.appendChild(document.createElement("div"));
      await drawLarge(large).catch((error: unknown) => isCurrent() && app.notice(messageOf(error)));
      list.style.minHeight = "";
    }

    async function drawLarge(root: Element): Promise<void> {
      await mountLargeAttachmentArchive({
        root,
        service: await getLargeFiles(owner),
        ...address,
        isCurrent,
        beforeSelect: () => selection.makeRoom(thread),
        async onSelect() {
          await selection.takeKept(thread);
          close();
        },
        onRemoved: (revision) => selection.removed(thread, revision),
        async refresh() {
          await drawList();
          focusTitle();
        },
        notice: app.notice,
      });
    }

    async function use(id: string): Promise<void> {
      const item = await archive.read(...place, id);
      if (!item) return;
      if (!(item.file instanceof File))
        throw new Error("Это вложение доступно только после восстановления исходного файла");
      if (await selection.select(thread, { file: item.file, archiveId: id }, isCurrent)) close();
    }

    async function remove(button: HTMLElement): Promise<void> {
      const isMeant = await ask({
        title: "Удалить вложение",
        about: wordsOf(button),
        text: "Удалить это сохранённое вложение с устройства?",
        yes: "Удалить",
        isHarmful: true,
      });
      if (!isMeant || !isCurrent()) return;
      await archive.remove(...place, button.dataset.discard ?? "");
      await drawList();
      focusTitle();
    }

    try {
      await drawList();
    } catch (error) {
      reportFault(error);
      if (!isCurrent()) return;
      close();
      app.notice("Не удалось открыть сохранённые вложения");
    }
  };
