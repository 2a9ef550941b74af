import type { App } from "../app/app";
import { elementOf, html } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { isStoryVideo } from "./demo-story-drafts";
import type { StoryClip } from "./story-records";

/**
 * The photo or film of a publication, as its form has it. For a status an editor opens with the choice: the photo is drawn
 * on, of a film a part is taken.
 */

export interface MaterialOptions extends Pick<App, "notice"> {
  isCurrent: () => boolean;
  /** Another file, another part of it, or nothing any more. */
  onChange?: () => void;
}

export interface Material {
  /** The photo as it was edited, or the file as it was chosen. */
  file: File | null;
  /** Of a status: the part of the film. */
  clip: StoryClip | null;
}

const seconds = (value: number) => value.toFixed(1);

export function bindPublicationMaterial(
  form: HTMLFormElement,
  { notice, isCurrent, onChange = () => undefined }: MaterialOptions,
) {
  const kind = form.elements.namedItem("kind") as HTMLSelectElement;
  const chooser = form.querySelector("[type=file]") as HTMLInputElement;
  const line = form.querySelector(".fragment") as HTMLElement;
  /** Counts the choices: what an editor brings belongs to one of them. */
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
  const tell = (error: unknown) => {
    if (isCurrent()) notice(messageOf(error));
  };

  function showLine(text: string, label: string, press: () => Promise<unknown>): void {
    const button = elementOf(html`<button class="secondary" type="button">${label}</button>`);
    button.onclick = () => press().catch(tell);
    line.replaceChildren(text, button);
  }

  function draw(): void {
    onChange();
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
    draw();
    return true;
  }

  let choosing: { revision: number; done: Promise<boolean> } | undefined;
  /** Answers whether a part of the film has been chosen. One editor at a time, however late its code comes. */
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
    draw();
    if (isStory() && chosen()?.type.startsWith("image/")) return editPhoto().catch(tell);
    if (!film()) return;
    const isChosen = await chooseClip().catch((error: unknown) => {
      tell(error);
      return false;
    });
    if (isChosen || own !== revision) return;
    chooser.value = "";
    draw();
  }
  for (const field of [chooser, kind]) field.addEventListener("change", () => void changed());

  return {
    get: (): Material => ({ file: (isStory() && photo) || chosen(), clip }),

    /** A film without its part: the editor asks for it. */
    async needClip(): Promise<void> {
      if (film() && !clip && !(await chooseClip())) throw new Error("Выберите фрагмент видео");
    },

    /** The part before `start` has gone out. */
    async goOn(start: number): Promise<void> {
      nextStart = start;
      clip = null;
      draw();
      await chooseClip();
    },
  };
}

export type PublicationMaterial = ReturnType<typeof bindPublicationMaterial>;
