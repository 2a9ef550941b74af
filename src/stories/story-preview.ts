/*
 * Shows a draft's file in a dialog and keeps the playback of a film within its chosen part, if it
 * has one. The file's address, the player and the listeners belong to one lifetime, which the
 * dialog's `close` event ends, so each way of closing leads to the same cleanup.
 */
import { closeWhenGone, openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { releaseMedia } from "../kit/release-media";
import type { StoryDraft } from "./story-records";

/**
 * Shows the file of a draft: a photo, or the chosen part of a film. Closes when `isCurrent` turns false or the page is
 * hidden.
 */
export function showStoryFile(file: Blob, { mime, clip }: StoryDraft, isCurrent: () => boolean): void {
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
  // A film without a chosen part plays as a whole.
  if (!clip) return;
  const begin = () => {
    video.currentTime = clip.start;
  };
  life.listen(video, "loadedmetadata", begin);
  life.listen(video, "play", () => {
    // The player's own controls can seek outside the part, so playing from there goes back to its
    // start.
    if (video.currentTime < clip.start || video.currentTime >= clip.end) begin();
  });
  life.listen(video, "timeupdate", () => {
    // The event comes a few times a second, so the film can run slightly past the end before it
    // stops.
    if (video.currentTime < clip.end) return;
    video.pause();
    begin();
  });
}
