/*
 * Keeps statuses that were saved from their form on the device, as one list of records for an
 * account, with the file of a draft stored apart under a path that the record names. Saving checks
 * the input, looks for a draft with the same id, writes the file and then the list; removing goes
 * the other way round, list first and file second. Both take the account's identity at the start
 * and hand its epoch to their writes. Records read back from the list pass through the same
 * territory check as new ones.
 */
import { reportFault } from "../kit/faults";
import { isId } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { sameData } from "../kit/same-data";
import { bytesDigest } from "../kit/text-digest";
import { longestPost } from "../model/longest-texts";
import { publicationAudiences } from "../model/publication";
import { createStoredList, type DeviceStore } from "../outbox/stored-list";
import { holdIdentity } from "../store/device-record";
import { dropFile, openFile } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import { draftFilePath, storyDraftsPath, storyFiles } from "./story-files";
import type { StoryClip, StoryDraft, StoryTerritory } from "./story-records";

const mostDrafts = 50;
const mostBytes = 100 * 1024 * 1024;
/**
 * Compared with `end - start`: a clip from 10 to 100 is 90 long and passes, one from 10 to 101 is
 * 91 and fails.
 */
const longestClip = 90.1;

/** Also judged by the name: phones give some videos no type. */
export const isStoryVideo = (file: Blob): boolean =>
  file.type.startsWith("video/") || (file instanceof File && /\.(mp4|mov|webm|mkv|avi|m4v)$/i.test(file.name));

/**
 * Both ends are allowed, so a latitude of 90 passes and a radius of 0 doesn't.
 */
const ranges = { lat: [-90, 90], lng: [-180, 180], radius: [1, 40_000] } as const;

/** Reads the place of a status from form values, which may be texts, numbers or missing. */
export function normalizeStoryTerritory(input: Record<string, unknown> = {}): StoryTerritory {
  function nameOf(value: unknown): string {
    // A missing name becomes an empty one, but a number or an object is refused rather than turned
    // into text.
    if (typeof (value ?? "") !== "string") throw new Error("Проверьте территорию");
    return String(value ?? "")
      .trim()
      .slice(0, 100);
  }
  function numberOf(name: keyof typeof ranges): number | null {
    const value = input[name];
    // An empty field means "not given" and must be caught before `Number`, which would turn "" and
    // null into 0, a valid coordinate.
    if (value === undefined || value === null || value === "") return null;
    const [least, most] = ranges[name];
    const number = Number(value);
    // Asked this way round, the test refuses NaN, too: "55,7" becomes NaN, and comparing that with
    // a limit is false.
    if (!(number >= least && number <= most)) throw new Error("Проверьте координаты и радиус");
    return number;
  }
  const territory = {
    country: nameOf(input.country),
    city: nameOf(input.city),
    district: nameOf(input.district),
    lat: numberOf("lat"),
    lng: numberOf("lng"),
    radius: numberOf("radius"),
  };
  // Zero is a real coordinate, so the halves of the pair are compared with null and not by
  // truthiness.
  if ((territory.lat === null) !== (territory.lng === null))
    throw new Error("Укажите обе координаты или оставьте их пустыми");
  return territory;
}

/**
 * Rebuilds a draft field by field from what was stored. Null means that it can't be used: a bad
 * id, an unknown audience, a broken clip or a territory out of range. Lesser fields fall back to
 * empty values instead, and comments are off unless the record says `true`.
 */
export function readStoryDraft(value: unknown): StoryDraft | null {
  if (!isRecord(value) || !isId(value.id)) return null;
  const audience = publicationAudiences.find((one) => one === value.audience);
  const { clip } = value;
  const isClip = isRecord(clip) && [clip.start, clip.end, clip.duration].every(Number.isFinite);
  // A draft without a clip is fine, but a damaged clip rejects the whole draft, which would
  // otherwise come back as the uncut video.
  if (!audience || (clip && !isClip)) return null;
  try {
    return {
      id: value.id,
      body: textOf(value.body),
      audience,
      blobPath: textOf(value.blobPath) || null,
      name: textOf(value.name),
      mime: textOf(value.mime),
      size: Number(value.size) || 0,
      clip: isClip ? ({ start: clip.start, end: clip.end, duration: clip.duration } as StoryClip) : null,
      territory: normalizeStoryTerritory(isRecord(value.territory) ? value.territory : {}),
      allowComments: value.allowComments === true,
      created: Number(value.created) || 0,
      status: "draft",
    };
  } catch (error) {
    reportFault(error);
    return null;
  }
}

/**
 * The caller chooses the id and must keep it when trying again, since a repeated save is
 * recognised by it. Name, type, size and path are derived from the file.
 */
export interface NewStoryDraft extends Partial<Pick<StoryDraft, "body" | "audience" | "clip" | "allowComments">> {
  owner: string;
  id: string;
  file?: Blob | null;
  territory?: Record<string, unknown>;
}

/** Statuses saved from their form. A draft never changes: it is published from here, or deleted. */
export function createDemoStoryDrafts(store: DeviceStore = offlineStore) {
  const list = createStoredList({ store, path: storyDraftsPath, readEntry: readStoryDraft });

  // Start 5, end 95 and duration 120 pass, as 90 is within the limit. The duration is tested for
  // being finite on its own, because `end <= duration` also holds for Infinity.
  function checkClip(file: Blob | null, clip: StoryClip): void {
    const { start, end, duration } = clip;
    const isInside = start >= 0 && end > start && end <= duration && end - start <= longestClip;
    if (!file || !isStoryVideo(file) || !Number.isFinite(duration) || !isInside)
      throw new Error("Некорректный фрагмент видео");
  }

  return {
    /** The newest first. */
    list: (owner: string): Promise<StoryDraft[]> => list.read(owner),

    /** Returns the stored draft. Saving the same content again returns the first one. */
    async save({
      owner,
      id,
      body = "",
      audience = "contacts",
      file = null,
      clip = null,
      territory,
      allowComments = true,
    }: NewStoryDraft): Promise<StoryDraft> {
      // Taken before the file is read and hashed, which can take long, so that the writes below
      // carry the epoch with which the save began.
      const identity = await holdIdentity(store, owner);
      if (!isId(id) || !publicationAudiences.includes(audience) || body.length > longestPost)
        throw new Error("Некорректный черновик");
      if (file && file.size > mostBytes) throw new Error("Для черновика выберите файл до 100 МиБ");
      if (clip) checkClip(file, clip);
      // The path holds a digest of the bytes, so another file under the same id makes a different
      // draft. A video without a type is stored as "video/unknown". A bad territory throws here,
      // before anything is written.
      const draft: StoryDraft = {
        id,
        body,
        audience,
        allowComments,
        created: Date.now(),
        status: "draft",
        blobPath: file && draftFilePath(id, await bytesDigest(await file.arrayBuffer())),
        name: file instanceof File ? file.name : "",
        mime: file ? file.type || (isStoryVideo(file) ? "video/unknown" : "") : "",
        size: file?.size ?? 0,
        clip: clip && { start: clip.start, end: clip.end, duration: clip.duration },
        territory: normalizeStoryTerritory(territory),
      };

      // Answers the draft stored under this id, or undefined if the id is new and there is room.
      // It throws when the id holds other content. `created` is levelled on both sides, as a
      // repeated save has a later time. The limit concerns new ids only: with 50 drafts stored,
      // saving one of them again still succeeds.
      function findStored(drafts: readonly StoryDraft[]): StoryDraft | undefined {
        const stored = drafts.find((one) => one.id === id);
        if (stored && !sameData({ ...stored, created: 0 }, { ...draft, created: 0 }))
          throw new ApiError(
            "Черновик с этим номером уже сохранён с другими данными. Изменённый материал нужно сохранить отдельным черновиком.",
            409,
            "request-taken",
          );
        if (!stored && drafts.length >= mostDrafts) throw new Error("В демо уже 50 черновиков");
        return stored;
      }
      // A repeated save ends here, without writing the file again.
      const earlier = findStored(await list.read(owner));
      if (earlier) return earlier;

      return storyFiles.whileNaming(owner, async () => {
        const { epoch } = identity;
        // The bytes go first: if this fails, no draft is listed that names a file the device
        // doesn't have.
        if (file && draft.blobPath && !(await store.saveBlobSnapshot(owner, draft.blobPath, file, epoch, "strict")))
          throw new Error("Не удалось сохранить файл на устройстве");
        // Looks again in the list that is about to change, since another window may have saved
        // this id, or filled the list, after the first look. A new draft goes to the front, which
        // keeps the newest first.
        const drafts = await list.update(owner, epoch, (all) => (findStored(all) ? undefined : [draft, ...all]));
        // Success is judged by the resulting list, which must contain this draft with this
        // content.
        const stored = drafts && findStored(drafts);
        if (!stored) throw new Error("Черновик не подтверждён локальным хранилищем");
        return stored;
      });
    },

    /** Null when the draft has no file, or the file's bytes are gone. */
    async file(owner: string, { blobPath, name, mime }: StoryDraft): Promise<File | null> {
      // Gives a video that came without a type its empty type back, so the placeholder doesn't
      // leave the store.
      return blobPath ? openFile(store, owner, { blobPath, name, type: mime === "video/unknown" ? "" : mime }) : null;
    },

    async remove(owner: string, id: string): Promise<void> {
      const identity = await holdIdentity(store, owner);
      let blobPath: string | null | undefined;
      const left = await list.update(owner, identity.epoch, (drafts) => {
        // The path comes from the list being changed, as the caller knows just the id. It stays
        // undefined when there is no such draft.
        blobPath = drafts.find((one) => one.id === id)?.blobPath;
        return drafts.some((one) => one.id === id) ? drafts.filter((one) => one.id !== id) : undefined;
      });
      // The file goes after the record that names it. If the list can't be changed, the draft
      // keeps its file.
      if (left) await dropFile(store, owner, blobPath);
    },
  };
}

export type StoryDrafts = ReturnType<typeof createDemoStoryDrafts>;

export const demoStoryDrafts = createDemoStoryDrafts();
