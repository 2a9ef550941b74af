import type { App } from "../app/app";
import { decimal } from "../kit/formats";
import { elementOf, html } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { isStoryVideo } from "./demo-story-drafts";
import type { StoryClip } from "./story-records";

/**
 * The photo or film chosen in the form of a publication. For a status an editor opens right after the choice, for
 * drawing on the photo or taking a part of the film.
 */

export interface MaterialOptions extends Pick<App, "notice"> {
  isCurrent: () => boolean;
  /** Called when the file or its chosen part changes, or is removed. */
  onChange?: () => void;
}

export interface Material {
  /** The photo as it was edited, or the file as it was chosen. */
  file: File | null;
  /** The chosen part of the film, for a status. */
  clip: StoryClip | null;
}

const seconds = (value: number) => decimal(value);

export function bindPublicationMaterial(
  form: HTMLFormElement,
  { notice, isCurrent, onChange = () => undefined }: MaterialOptions,
) {
  const kind = form.elements.namedItem("kind") as HTMLSelectElement;
  const chooser = form.querySelector("[type=file]") as HTMLInputElement;
  const line = form.querySelector(".fragment") as HTMLElement;
  const remove = form.querySelector("[data-remove-file]") as HTMLElement;
  /** Counts the choices: what an editor returns is dropped when another file was chosen meanwhile. */
  let revision = 0;
  let photo: File | null = null;
  let clip: StoryClip | null = null;
  let nextStart = 0;

  const isStory = () => kind.value === "story";
  const chosen = () => chooser.files?.[0] ?? null;
  const film = () => {
    const file = chosen();
    return isStory() && file && isStoryVideo(file) ? file : null;
  };
  const tellFailure = (error: unknown) => {
    if (isCurrent()) notice(messageOf(error));
  };

  function showLine(text: string, label: string, press: () => Promise<unknown>): void {
    const button = elementOf(html`<button class="secondary" type="button">${label}</button>`);
    button.onclick = () => press().catch(tellFailure);
    line.replaceChildren(text, button);
  }

  function drawClip(): void {
    onChange();
    remove.hidden = !chosen();
    if (!film()) line.replaceChildren();
    else
      showLine(
        clip
          ? `Фрагмент ${seconds(clip.start)} — ${seconds(clip.end)} с · ${seconds(clip.end - clip.start)} с`
          : `Следующая часть с ${seconds(nextStart)} с. `,
        "Изменить фрагмент",
        () => chooseClip(clip?.start ?? nextStart),
      );
  }

  async function openClipEditor(start: number): Promise<boolean> {
    const asked = revision;
    const file = film();
    const isWanted = () => asked === revision && isCurrent();
    const { editStoryVideo } = await onDemand(import("./story-editor"));
    const part = file && isWanted() ? await editStoryVideo(file, start) : null;
    if (!part || !isWanted()) return false;
    clip = part;
    drawClip();
    return true;
  }

  let choosing: { revision: number; done: Promise<boolean> } | undefined;
  /** True when the user has chosen a part of the film. A second call joins the editor that is already opening. */
  function chooseClip(start = nextStart): Promise<boolean> {
    if (choosing?.revision === revision) return choosing.done;
    const own = { revision, done: openClipEditor(start) };
    choosing = own;
    const end = () => {
      if (choosing === own) choosing = undefined;
    };
    own.done.then(end, end);
    return own.done;
  }

  async function editPhoto(): Promise<void> {
    const asked = revision;
    const source = photo ?? chosen();
    const isWanted = () => asked === revision && isCurrent();
    const { editDemoStoryImage } = await onDemand(import("./demo-story-image-editor"));
    const edited = source && isWanted() ? await editDemoStoryImage(source, { isCurrent: isWanted }) : null;
    if (!isWanted()) return;
    photo = edited ?? photo;
    onChange();
    showLine("", photo ? "Редактировать фотографию ещё" : "Редактировать фотографию", editPhoto);
  }

  async function changed(): Promise<void> {
    const own = ++revision;
    photo = null;
    clip = null;
    nextStart = 0;
    drawClip();
    if (isStory() && chosen()?.type.startsWith("image/")) return editPhoto().catch(tellFailure);
    if (!film()) return;
    const isChosen = await chooseClip().catch((error: unknown) => {
      tellFailure(error);
      return false;
    });
    if (isChosen || own !== revision) return;
    chooser.value = "";
    drawClip();
  }
  remove.onclick = () => {
    chooser.value = "";
    void changed();
    chooser.focus();
  };
  for (const field of [chooser, kind]) field.addEventListener("change", () => void changed());

  return {
    get: (): Material => ({ file: (isStory() && photo) || chosen(), clip }),

    /** Opens the editor when no part of the film is chosen yet, and fails when the user chooses none. */
    async needClip(): Promise<void> {
      if (film() && !clip && !(await chooseClip())) throw new Error("Выберите фрагмент видео");
    },

    /** The part before `start` is published: asks for the next one. */
    async goOn(start: number): Promise<void> {
      nextStart = start;
      clip = null;
      drawClip();
      await chooseClip();
    },
  };
}

export type PublicationMaterial = ReturnType<typeof bindPublicationMaterial>;
