/*
 * Adds two sections to the top of the status screen, one for the queue and one for unqueued
 * drafts, and lets the user send, cancel, view or delete what is in them. The rows aren't kept in
 * memory: a redraw reads both lists from the device again, and a button leads to its action by the
 * id in its data attribute. Sending and cancelling redraw through the "change" event of the
 * publisher, whereas deleting a draft asks for the redraw itself. Reads and questions take time,
 * so `isCurrent` is asked again before their results are used.
 */
import type { App } from "../app/app";
import { ask, closeWhenGone, openDialog, wordsOf } from "../kit/dialogs";
import { decimal } from "../kit/formats";
import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { releaseMedia } from "../kit/release-media";
import { demoStoryDrafts } from "./demo-story-drafts";
import { storyChanges, storyPublisher } from "./story-publisher";
import { unsentDrafts } from "./story-queue-entries";
import type { StoryDraft, StoryQueueEntry } from "./story-records";

/** The sections for what waits on this device: statuses to be sent, and drafts that were never queued. */

export interface WaitingOptions {
  app: Pick<App, "api" | "getOwner" | "notice">;
  owner: string;
  /** The screen of statuses. */
  root: HTMLElement;
  life: Lifetime;
  isCurrent: () => boolean;
  /** Called when a status was published, so that the list can show it. */
  onPublished: () => void;
}

/** A file is called by what it is: its name is that of a camera or an editor. */
const titleOf = ({ body, mime }: StoryDraft): string =>
  body || (mime ? `${mime.startsWith("video/") ? "Видео" : "Фото"} без подписи` : "Stories без подписи");

function queuedRow({ id, draft, error }: StoryQueueEntry, isSending: boolean): Markup {
  // A running attempt goes before the error, because the error of the last attempt stays stored
  // until a later step succeeds.
  const state = isSending
    ? html`<p role="status">Подготавливаем и отправляем…</p>`
    : html`<p role="status"${error && html` class="error"`}>${error ? `Отправка приостановлена: ${error}` : "Ожидает отправки"}</p>`;
  return html`<div data-story="${id}" aria-busy="${String(isSending)}"><p id="story-${id}">${titleOf(draft)}</p>${state}
    <div class="text-actions"><button class="secondary" type="button" data-story-send="${id}" aria-describedby="story-${id}"${isSending && html` disabled`}>Продолжить отправку</button><button class="text-button" type="button" data-story-cancel="${id}" aria-describedby="story-${id}">Отменить отправку</button></div></div>`;
}

function draftRow(draft: StoryDraft): Markup {
  const { id, clip, blobPath } = draft;
  const part = clip && ` · фрагмент ${decimal(clip.start)}–${decimal(clip.end)} с`;
  return html`<div data-story="${id}"><p id="story-${id}">${titleOf(draft)}</p><p>Сохранено на устройстве · не опубликовано${part}</p>
    <div class="text-actions">${blobPath && html`<button class="secondary" type="button" data-story-file="${id}" aria-describedby="story-${id}">Посмотреть файл</button>`}<button class="text-button" type="button" data-story-delete="${id}" aria-describedby="story-${id}">Удалить</button></div></div>`;
}

function addSection(root: HTMLElement, name: string, title: string): HTMLElement {
  const section = elementOf(html`<section class="card on-device" hidden><h2>${title}</h2><div></div></section>`);
  section.setAttribute(name, "");
  root.prepend(section);
  return section;
}

/** Patches the rows by their ids: a button must stay where somebody is about to press it. */
function showRows<Row extends { id: string }>(section: HTMLElement, rows: readonly Row[], draw: (row: Row) => Markup) {
  section.hidden = rows.length === 0;
  patchList(section.querySelector("div") as HTMLElement, rows, "data-story", ({ id }) => id, draw);
}

/** Shows the file of a draft: a photo, or the chosen part of a film. Closes with the screen and with the page. */
export function showStoryFile(file: Blob, { mime, clip }: StoryDraft, isCurrent: () => boolean): void {
  // The dialog has a lifetime of its own, ended by its "close" event. However it was closed, the
  // object URL is then revoked and the video released; without that the browser would keep the
  // file's URL alive until the page goes.
  const life = createLifetime();
  const address = URL.createObjectURL(file);
  life.own(() => URL.revokeObjectURL(address));
  const dialog = openDialog(html`<dialog class="sheet" data-demo-story-preview aria-label="Файл Stories">
    ${
      mime.startsWith("video/")
        ? html`<video src="${address}" controls playsinline></video>`
        : html`<img src="${address}" alt="Фото Stories">`
    }
    <button class="secondary" type="button" data-close>Закрыть</button></dialog>`);
  life.listen(dialog, "close", life.end);
  life.listen(document, "visibilitychange", () => document.hidden && dialog.close());
  closeWhenGone(dialog, isCurrent);

  const video = dialog.querySelector("video");
  if (!video) return;
  life.own(() => releaseMedia(video));
  if (!clip) return;
  const begin = () => {
    video.currentTime = clip.start;
  };
  // The seek waits for the metadata, since the browser doesn't know the film's timeline before
  // that.
  life.listen(video, "loadedmetadata", begin);
  // With a part from 10 to 25 s, pressing play at 3 or at 25 jumps to 10, while play at 18 goes on
  // from there.
  life.listen(video, "play", () => {
    if (video.currentTime < clip.start || video.currentTime >= clip.end) begin();
  });
  // Browsers fire "timeupdate" only a few times a second, so the film may run slightly past
  // `clip.end` before it is paused and set back to the start.
  life.listen(video, "timeupdate", () => {
    if (video.currentTime < clip.end) return;
    video.pause();
    begin();
  });
}

export function mountWaitingStories({ app, owner, root, life, isCurrent, onPublished }: WaitingOptions): void {
  const publisher = storyPublisher(app);
  // `addSection` prepends, so the queue, added second, stands above the drafts.
  const drafts = addSection(root, "data-demo-story-drafts", "Черновики Stories");
  const queue = addSection(root, "data-story-publication-queue", "Отправка Stories");

  async function drawSections(): Promise<void> {
    const [entries, saved] = await Promise.all([publisher.list(owner), demoStoryDrafts.list(owner)]);
    if (!isCurrent()) return;
    // A cancelled entry gets no row, even while the server still has to be told. It stays in
    // `entries` for `unsentDrafts`, so its draft doesn't show up as unsent either.
    const waiting = entries.filter(({ status }) => status === "queued");
    showRows(queue, waiting, (entry) => queuedRow(entry, publisher.isSending(entry.id)));
    showRows(drafts, unsentDrafts(entries, saved), draftRow);
  }
  const redraw = () => void drawSections().catch((error: unknown) => isCurrent() && app.notice(messageOf(error)));

  const actions: Record<string, (id: string, button: HTMLButtonElement) => Promise<void>> = {
    async storySend(id) {
      // The result is null when the status was cancelled during the sending; the list then has
      // nothing new to show.
      if ((await publisher.send(owner, id))?.status === "published" && isCurrent()) onPublished();
    },
    async storyCancel(id, button) {
      const isSure = await ask({
        title: "Отменить отправку?",
        about: wordsOf(button),
        text: "Stories не появится ни у кого, её текст и файл удалятся с этого устройства.",
        yes: "Отменить отправку",
        no: "Оставить",
        isHarmful: true,
      });
      // The status may have been published while the question was open. `cancel` changes only
      // entries that are still queued.
      if (isSure && isCurrent()) await publisher.cancel(owner, id);
    },
    async storyFile(id) {
      // The button knows just the id, so the draft is read again. If it has been removed since the
      // row was drawn, nothing opens.
      const draft = (await demoStoryDrafts.list(owner)).find((one) => one.id === id);
      const file = draft && (await demoStoryDrafts.file(owner, draft));
      if (draft && file && isCurrent()) showStoryFile(file, draft, isCurrent);
    },
    async storyDelete(id, button) {
      const isSure = await ask({
        title: "Удалить черновик?",
        about: wordsOf(button),
        text: "Текст и файл удалятся с этого устройства.",
        yes: "Удалить",
        isHarmful: true,
      });
      if (!isSure || !isCurrent()) return;
      await demoStoryDrafts.remove(owner, id);
      redraw();
    },
  };

  for (const section of [queue, drafts])
    life.listen(section, "click", ({ target }) => {
      const button = target instanceof Element ? target.closest("button") : null;
      // The browser exposes `data-story-send` as `storySend`, the key of its action. A click
      // outside a button, or on one without such an attribute, leaves both values undefined and
      // does nothing.
      const [name, id] = Object.entries(button?.dataset ?? {}).find(([key]) => key in actions) ?? [];
      // the row of the status shows a failed sending itself
      if (button && name && id)
        actions[name]?.(id, button).catch(
          (error: unknown) => name !== "storySend" && isCurrent() && app.notice(messageOf(error)),
        );
    });
  // The publisher is shared by the whole page, so this also redraws for sendings that began
  // elsewhere, such as those resumed at the start of the app.
  life.listen(storyChanges, "change", redraw);
  // The first drawing waits for the clean-up, so that leftover drafts of published statuses are
  // gone by then. It follows a failed clean-up as well, or the sections would stay hidden.
  void publisher.cleanupExpired(owner).then(redraw, redraw);
}
