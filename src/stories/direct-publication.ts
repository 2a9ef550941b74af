import { uploadAccountFile } from "../account/account-upload";
import type { App } from "../app/app";
import { uuid } from "../kit/ids";
import { onDemand } from "../kit/on-demand";
import { pause } from "../kit/pause";
import { messageOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { resize } from "../media/resize";
import type { PreparedFile } from "../media/video";
import { isStoryVideo } from "./demo-story-drafts";
import type { PostCreateRequest } from "./feed-post";
import type { Material, PublicationMaterial } from "./publication-material";
import { storyUploadName } from "./story-publication";
import { STORY_SECONDS } from "./story-records";
import { createUploadProgress } from "./upload-progress";

/** Publishes straight from an open form. An attempt after a failure reuses the id, the prepared file and the upload. */

export interface DirectPublicationOptions extends Pick<App, "api" | "notice"> {
  owner: string;
  form: HTMLFormElement;
  material: Pick<PublicationMaterial, "get" | "needClip" | "goOn">;
  isCurrent: () => boolean;
}

const longestReel = 300;
/** The encoder may end a moment before the film does. */
const tailSeconds = 0.1;

type PostFields = Omit<PostCreateRequest, "client_id" | "media">;

/** The publication as its form holds it at one moment. */
interface Wanted extends Material {
  fields: PostFields;
}

interface Pending {
  wanted: Wanted;
  id: string;
  prepared: PreparedFile | null;
  media: string | null;
}

const numberOf = (value: unknown): number | null => (value ? Number(value) : null);

function fieldsOf(form: HTMLFormElement): PostFields {
  const { lat, lng, allow_comments, ...texts } = Object.fromEntries(new FormData(form));
  return {
    ...(texts as unknown as PostFields),
    lat: numberOf(lat),
    lng: numberOf(lng),
    allow_comments: allow_comments !== undefined,
  };
}

async function prepare(file: File, { fields: { kind }, clip }: Wanted): Promise<PreparedFile> {
  if (kind === "reel" || (kind === "story" && isStoryVideo(file))) {
    const { prepareAttachment } = await onDemand(import("../media/video"));
    const film = await prepareAttachment(file, kind === "reel" ? longestReel : STORY_SECONDS, clip);
    if (!film.type.startsWith("video/")) throw new Error("Выберите видео");
    return film;
  }
  const photo = await resize(file);
  return new File([photo], storyUploadName(file.name, photo.type), { type: photo.type });
}

const cancelled = "Публикация отменена или изменена.";

/**
 * Closing the form stops its publication until this moment. Whoever is just being asked about that hasn't decided yet, so it
 * waits for him. After that closing stops nothing.
 */
export async function awaitLastWord(form: HTMLFormElement, isWanted: () => boolean): Promise<void> {
  while (document.querySelector(".question")) await pause(50);
  if (!isWanted()) throw new Error(cancelled);
  form.dataset.sending = "";
}

/** Each call publishes the form's content. False: the film has more parts, and the user is choosing the next one. */
export function createDirectPublication({
  api,
  notice,
  owner,
  form,
  material,
  isCurrent,
}: DirectPublicationOptions): () => Promise<boolean> {
  let pending: Pending | null = null;
  const readForm = (): Wanted => ({ ...material.get(), fields: fieldsOf(form) });
  // the same file chosen again is a new `File`, and counts as another one
  const isSame = (one: Wanted, other: Wanted) =>
    one.file === other.file && sameData([one.clip, one.fields], [other.clip, other.fields]);

  async function uploadFile(publication: Pending, file: File, check: () => void): Promise<void> {
    const { wanted } = publication;
    publication.prepared ??= await prepare(file, wanted);
    check();
    const progress = createUploadProgress(form, { isCurrent: () => isCurrent() && isSame(readForm(), wanted) });
    try {
      const purpose = wanted.fields.kind;
      publication.media = await uploadAccountFile(publication.prepared, owner, { purpose });
      progress.done();
    } catch (error) {
      progress.fail();
      throw isCurrent() ? error : new Error(cancelled);
    }
  }

  return async () => {
    await material.needClip();
    const wanted = readForm();
    if (!pending || !isSame(pending.wanted, wanted)) pending = { wanted, id: uuid(), prepared: null, media: null };
    const publication = pending;
    const isWanted = () => isCurrent() && isSame(readForm(), wanted);
    const check = () => {
      if (!isWanted()) throw new Error(isCurrent() ? "Выбор изменился. Проверьте публикацию и повторите." : cancelled);
    };
    const { file, clip, fields } = wanted;
    if (file && !publication.media) await uploadFile(publication, file, check);
    await awaitLastWord(form, isWanted);
    form.inert = true;
    try {
      await api("posts", { ...fields, media: publication.media, client_id: publication.id }, owner);
    } finally {
      form.inert = false;
    }
    pending = null;
    form.querySelector("[data-publication-upload]")?.remove();

    const end = publication.prepared?.quilbaClipEnd ?? clip?.end ?? 0;
    if (!clip || !isCurrent() || end >= clip.duration - tailSeconds) return true;
    delete form.dataset.sending;
    notice("Фрагмент опубликован. Выберите следующую часть.");
    await material.goOn(end).catch((error: unknown) => {
      notice(`Часть уже опубликована. Следующий фрагмент пока не выбран: ${messageOf(error)}`);
    });
    return false;
  };
}
