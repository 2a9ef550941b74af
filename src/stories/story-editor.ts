/*
 * Lets the user cut a part of limited length from a film, and checks such parts. `editStoryVideo`
 * opens the dialog, waits for the film's duration and hands over to `bindControls`. There each
 * control computes a start and an end and passes them to `select`, which has `storyClip` check
 * them and then updates the fields and the player together. Opening and choosing both race against
 * the closing of the dialog and an error of the player. One lifetime holds the listeners and the
 * picture's address until the editor ends.
 */
import { openDialog } from "../kit/dialogs";
import { decimal } from "../kit/formats";
import { html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { showVideo } from "../media/open-video";
import { STORY_SECONDS, type StoryClip } from "./story-records";

const mostBytes = 500 * 1024 * 1024;
/**
 * In seconds, equal to the step of the sliders. The handles have to stay this far apart, because
 * `storyClip` refuses an end that equals its start.
 */
const shortest = 0.1;

/** Checks a part of a film of `duration` seconds. */
export function storyClip({
  duration,
  start = 0,
  end = Math.min(duration, start + STORY_SECONDS),
}: Pick<StoryClip, "duration"> & Partial<StoryClip>): StoryClip {
  // The margin of 0.01 forgives rounding: an end of 50.005 in a film of 50 passes and is cut to 50
  // in the result. A duration of NaN or Infinity is refused.
  const isInside = Number.isFinite(duration) && start >= 0 && end > start && end <= duration + 0.01;
  if (!isInside || end - start > STORY_SECONDS + 0.01)
    throw new Error("Выберите фрагмент длительностью до 1 минуты 30 секунд");
  return { start, end: Math.min(end, duration), duration };
}

/**
 * Both parts are rounded down, so 59.9 gives 0:59 and not 0:60, and 310 gives 5:10.
 */
const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;

/**
 * The controls for choosing start disabled, the sliders with a maximum of 0, until the duration is
 * known. The order of the sliders matters: the first is the start, and the end is found as the
 * range field right after it.
 */
const editor = html`<dialog class="stage clip-editor" data-theme="night" aria-label="Фрагмент статуса">
  <header class="editor-head"><button class="icon-only" type="button" data-icon="close" data-close aria-label="Закрыть редактор">×</button><h2>Фрагмент статуса</h2><button class="icon-only" type="button" data-icon="sound" aria-label="Звук предпросмотра" aria-pressed="false">♪</button></header>
  <div class="timeline"><div class="strip"></div><div class="selection"></div><input type="range" min="0" max="0" step="0.1" aria-label="Начало фрагмента" disabled><input type="range" min="0" max="0" step="0.1" aria-label="Конец фрагмента" disabled></div>
  <p role="status">Открываем видео…</p>
  <video controls playsinline preload="metadata"></video>
  <footer><label>Длительность, секунд<input type="number" min="1" max="${STORY_SECONDS}" step="0.1" autocomplete="off" disabled></label><button class="secondary" type="button" disabled>Следующий фрагмент</button><button class="primary" type="button" disabled>Готово</button></footer>
</dialog>`;

/** Shows one frame of the film. A second player, for more of them, could take all memory of a phone. */
async function showStrip(video: HTMLVideoElement, strip: HTMLElement, life: Lifetime): Promise<void> {
  // The seek comes from `select`, which sets the player's position. This function must therefore
  // be called before `bindControls`, or the event could pass before anyone listens.
  await new Promise((resolve) => life.listen(video, "seeked", resolve, { once: true }));
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [80, 56];
  canvas.getContext("2d")?.drawImage(video, 0, 0, canvas.width, canvas.height);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", 0.55));
  // `toBlob` gives null when it can't make a picture, and the editor may have closed during the
  // wait. The strip stays empty then.
  if (!picture || life.ended) return;
  const address = URL.createObjectURL(picture);
  life.own(() => URL.revokeObjectURL(address));
  const image = new Image();
  image.src = address;
  image.alt = "";
  strip.replaceChildren(image);
}

/** Binds the controls once the film is open. The result returns the selected part. */
function bindControls(dialog: HTMLDialogElement, duration: number, first: number, life: Lifetime): () => StoryClip {
  const find = partsOf(dialog);
  const video = find<HTMLVideoElement>("video");
  const from = find<HTMLInputElement>("[type=range]");
  const to = find<HTMLInputElement>("[type=range] + [type=range]");
  const length = find<HTMLInputElement>("[type=number]");
  const next = find<HTMLButtonElement>(".secondary");
  const done = find<HTMLButtonElement>(".primary");
  const box = find(".selection");
  let clip: StoryClip = { start: 0, end: 0, duration };

  function select(start: number, end: number): void {
    // The check comes first and may throw, so a refused part leaves `clip` as it was.
    clip = storyClip({ duration, start, end });
    const seconds = clip.end - clip.start;
    // Both sliders are written, because moving one can push the other.
    from.value = String(clip.start);
    to.value = String(clip.end);
    // a field for numbers takes no comma
    length.value = seconds.toFixed(1);
    find("[role=status]").textContent =
      `${clock(clip.start)} — ${clock(clip.end)} · ${decimal(seconds)} с из ${clock(duration)}`;
    box.style.left = `${(clip.start / duration) * 100}%`;
    box.style.width = `${((clip.end - clip.start) / duration) * 100}%`;
    // A remainder of less than 0.05 second counts as the end, since it is too short for another
    // part.
    next.disabled = clip.end >= duration - 0.05;
    video.currentTime = clip.start;
  }

  from.oninput = () => {
    // The end stays where it is if the part keeps between 0.1 second and the longest length.
    // Otherwise it is pulled along: with a part of 10–60, a start of 70 gives 70–70.1.
    const start = Math.min(Number(from.value), duration - shortest);
    select(start, Math.min(duration, Math.max(start + shortest, Math.min(clip.end, start + STORY_SECONDS))));
  };
  to.oninput = () => {
    // The same from the other side: with a part of 0–90, an end of 100 moves the start to 10.
    const end = Math.max(shortest, Number(to.value));
    const start = Math.max(0, Math.min(clip.start, end - shortest));
    select(Math.max(start, end - STORY_SECONDS), end);
  };
  length.onchange = () => {
    // An emptied field reads as 0 and becomes 1 second. The start stays, so near the film's end
    // the part can be shorter than asked.
    const seconds = Math.min(STORY_SECONDS, Math.max(1, Number(length.value)));
    select(clip.start, Math.min(duration, clip.start + seconds));
  };
  next.onclick = () => select(clip.end, Math.min(duration, clip.end + STORY_SECONDS));

  /** Stops playing at the end of the selected part. */
  function watch(): void {
    // Looks once per frame, because `timeupdate` comes less often and would let the film run
    // further past the end. A pause ends the loop, and the next `play` starts it again.
    if (video.paused || life.ended) return;
    if (video.currentTime >= clip.end) video.pause();
    else requestAnimationFrame(watch);
  }
  life.listen(video, "play", () => {
    // Without going back, `watch` would pause the film at once.
    if (video.currentTime >= clip.end) video.currentTime = clip.start;
    watch();
  });

  // Must come before `select`: a slider cuts its value to the maximum, and with the 0 from the
  // markup both would stay at 0.
  for (const field of [from, to]) field.max = String(duration);
  for (const control of [from, to, length, done]) control.disabled = false;
  // `first` may lie behind the film's end and is then moved to 0.1 second before it.
  const start = Math.max(0, Math.min(first, duration - shortest));
  select(start, Math.min(duration, start + STORY_SECONDS));
  return () => ({ ...clip });
}

/** Lets the user choose a part of the film, beginning at `start`. Null when the editor is closed. */
export async function editStoryVideo(file: Blob, start = 0): Promise<StoryClip | null> {
  // Refused before the dialog opens, so there is nothing to clean up.
  if (file.size > mostBytes) throw new Error("Выберите видео до 500 МиБ");
  const dialog = openDialog(editor);
  const life = createLifetime();
  const video = dialog.querySelector("video") as HTMLVideoElement;
  const sound = dialog.querySelector("[data-icon=sound]") as HTMLButtonElement;
  sound.onclick = () => {
    video.muted = !video.muted;
    sound.textContent = video.muted ? "♫×" : "♪";
    sound.ariaPressed = String(video.muted);
  };
  const unplayable = "Видео не открывается. Выберите MP4 или WebM.";
  const broken = new Promise<never>((_, reject) => {
    life.listen(video, "error", () => reject(new Error(unplayable)));
  });
  const closed = new Promise<null>((resolve) => {
    life.listen(dialog, "close", () => resolve(null));
  });
  try {
    const measured = showVideo(video, file, life, {
      late: "Не удалось прочитать видео",
      unmeasured: "Не удалось определить длительность видео",
      unplayable,
    });
    const duration = await Promise.race([measured, closed, broken]);
    // Null comes from `closed` alone: the user has left before the film was open.
    if (duration === null) return null;
    void showStrip(video, dialog.querySelector(".strip") as HTMLElement, life);
    const chosen = bindControls(dialog, duration, start, life);
    const done = new Promise<StoryClip>((resolve) => {
      (dialog.querySelector(".primary") as HTMLButtonElement).onclick = () => resolve(chosen());
    });
    return await Promise.race([done, closed, broken]);
  } finally {
    // Runs after a choice, a closing and a failure alike. Closing a dialog that is already closed
    // does nothing.
    life.end();
    dialog.close();
  }
}
