import { ask } from "../kit/dialogs";
import { elementOf, fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { demoStoryDrafts } from "./demo-story-drafts";
import { showStoryFile } from "./story-preview";
import { storyChanges, storyPublisher } from "./story-publisher";
import type { StoryDraft, StoryQueueEntry } from "./story-records";

/** What waits on this device: statuses on their way, and drafts that no form has sent. */

export interface WaitingOptions {
  app: Pick<App, "api" | "getOwner" | "notice">;
  owner: string;
  /** The screen of statuses. */
  root: HTMLElement;
  life: Lifetime;
  isCurrent: () => boolean;
  /** A status has gone out: the list has something new. */
  onPublished: () => void;
}

function queuedRow({ id, draft, error }: StoryQueueEntry, isSending: boolean): Markup {
  const state = isSending
    ? html`<p role="status">Подготавливаем и отправляем…</p>`
    : html`<p role="status"${error && html` class="error"`}>${error ? `Отправка приостановлена: ${error}` : "Ожидает отправки"}</p>`;
  return html`<div aria-busy="${String(isSending)}"><p>${draft.body || draft.name || "Stories"}</p>${state}
    <div class="text-actions"><button class="secondary" type="button" data-story-send="${id}"${isSending && html` disabled`}>Продолжить отправку</button><button class="text-button" type="button" data-story-cancel="${id}">Отменить отправку</button></div></div>`;
}

function draftRow({ id, body, name, clip, blobPath }: StoryDraft): Markup {
  const part = clip && ` · фрагмент ${clip.start.toFixed(1)}–${clip.end.toFixed(1)} с`;
  return html`<div><p>${body || name || "Stories без подписи"}</p><p>Сохранено на устройстве · не опубликовано${part}</p>
    <div class="text-actions">${blobPath && html`<button class="secondary" type="button" data-story-file="${id}">Посмотреть файл</button>`}<button class="text-button" type="button" data-story-delete="${id}">Удалить</button></div></div>`;
}

function findSection(root: HTMLElement, name: string): HTMLElement {
  const found = root.querySelector<HTMLElement>(`[${name}]`);
  if (found) return found;
  const section = elementOf(html`<section class="card on-device" hidden></section>`);
  section.setAttribute(name, "");
  root.prepend(section);
  return section;
}

function showRows(section: HTMLElement, title: string, rows: readonly Markup[]): void {
  const next = html`<h2>${title}</h2>${rows}`;
  section.hidden = rows.length === 0;
  // whoever is about to press a button finds it where it was
  if (section.dataset.shown === next.text) return;
  section.dataset.shown = next.text;
  const pressed = section.contains(document.activeElement) ? document.activeElement : null;
  const { storySend, storyCancel } = pressed instanceof HTMLElement ? pressed.dataset : {};
  fill(section, next);
  const again = storySend ? `[data-story-send="${storySend}"]` : storyCancel && `[data-story-cancel="${storyCancel}"]`;
  if (again) section.querySelector<HTMLElement>(again)?.focus();
}

export function mountWaitingStories({ app, owner, root, life, isCurrent, onPublished }: WaitingOptions): void {
  const publisher = storyPublisher(app);
  const drafts = findSection(root, "data-demo-story-drafts");
  const queue = findSection(root, "data-story-publication-queue");

  async function draw(): Promise<void> {
    const [entries, saved] = await Promise.all([publisher.list(owner), demoStoryDrafts.list(owner)]);
    if (!isCurrent()) return;
    const waiting = entries.filter(({ status }) => status === "queued");
    const unsent = saved.filter(({ id }) => !entries.some((entry) => entry.id === id));
    showRows(
      queue,
      "Отправка Stories",
      waiting.map((entry) => queuedRow(entry, publisher.isSending(entry.id))),
    );
    showRows(drafts, "Черновики Stories", unsent.map(draftRow));
  }
  const redraw = () => void draw().catch((error: unknown) => isCurrent() && app.notice(messageOf(error)));

  const actions: Record<string, (id: string) => Promise<void>> = {
    async storySend(id) {
      if ((await publisher.send(owner, id))?.status === "published" && isCurrent()) onPublished();
    },
    async storyCancel(id) {
      const isSure = await ask({
        title: "Отменить отправку?",
        text: "Stories не появится ни у кого, её текст и файл удалятся с этого устройства.",
        yes: "Отменить отправку",
        no: "Оставить",
        isHarmful: true,
      });
      if (isSure && isCurrent()) await publisher.cancel(owner, id);
    },
    async storyFile(id) {
      const draft = (await demoStoryDrafts.list(owner)).find((one) => one.id === id);
      const file = draft && (await demoStoryDrafts.file(owner, draft));
      if (draft && file && isCurrent()) showStoryFile(file, draft, isCurrent);
    },
    async storyDelete(id) {
      const isSure = await ask({
        title: "Удалить черновик?",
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
    life.listen(section, "click", ({ target }: MouseEvent) => {
      const button = target instanceof Element ? target.closest("button") : null;
      const [name, id] = Object.entries(button?.dataset ?? {}).find(([key]) => key in actions) ?? [];
      // a failed sending is told in its row
      if (name && id)
        actions[name]?.(id).catch(
          (error: unknown) => name !== "storySend" && isCurrent() && app.notice(messageOf(error)),
        );
    });
  life.listen(storyChanges, "change", redraw);
  void publisher.cleanupExpired(owner).then(redraw, redraw);
}
