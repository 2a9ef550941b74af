import { unheard } from "../kit/faults";
import { isId } from "../kit/ids";
import { isRecord, messageOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { sameData } from "../kit/same-data";
import { serverNow } from "../kit/server-time";
import { bytesDigest } from "../kit/text-digest";
import { type StatusDays, statusDays } from "../model/status-life";
import { sendWithFile } from "../outbox/lost-file";
import { changeEach, type DeviceStore } from "../outbox/stored-list";
import { type HeldIdentity, holdIdentity } from "../store/device-record";
import { dropFile, SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import type { StoryDrafts } from "./demo-story-drafts";
import type { PostCreateRequest } from "./feed-post";
import { preparedFilePath, storyFiles } from "./story-files";
import { openStoryQueue } from "./story-queue-entries";
import type { StoryDraft, StoryQueueEntry } from "./story-records";

/**
 * The queue of statuses to publish. The device keeps each one with the steps that it has passed: made small, uploaded,
 * published. Every step is repeated under the same id until the server has confirmed it.
 */

export interface StoryPublicationOptions {
  store?: DeviceStore;
  drafts: Pick<StoryDrafts, "list" | "file" | "remove">;
  getOwner: () => string | null;
  /** Fails unless the server itself says now that this account is signed in. */
  verify: (owner: string) => Promise<unknown>;
  /** Makes the file of a draft small enough to upload. For a film the user may have to help. */
  prepare: (file: File, draft: StoryDraft) => Promise<Blob>;
  /** Returns the server's id of the file. */
  upload: (file: Blob, more: { owner: string; uploadId: string; name: string; purpose: "story" }) => Promise<string>;
  publish: (request: PostCreateRequest, owner: string) => Promise<unknown>;
  /** Deletes the status on the server, which then refuses it even when it arrives later. */
  withdraw: (id: string, owner: string) => Promise<unknown>;
  /** Called when an entry changes, and when sending one starts or ends. */
  onChange?: () => void;
}

const extensions: Record<string, string> = {
  "video/webm": "webm",
  "video/mp4": "mp4",
  "image/jpeg": "jpg",
  "image/png": "png",
  "image/webp": "webp",
};

/** The name of a file, with the ending of the type that it was turned into. */
export function storyUploadName(name: string, type: string): string {
  const extension = extensions[type.split(";")[0]?.trim().toLowerCase() ?? ""];
  const safe = (name || "Stories").replace(/[\\/\u0000-\u001f\u007f]/g, "_").slice(0, 180);
  return extension ? `${safe.replace(/\.[a-z0-9]{1,10}$/i, "") || "Stories"}.${extension}` : safe;
}

const accountChanged = () => new Error("Аккаунт изменился. Stories сохранена для исходного аккаунта.");
const unsaved = () => new Error("Не удалось сохранить состояние отправки");

export interface StorySending {
  /** The app tries by itself. A film that must still be made small then waits, since that takes over the screen. */
  isByItself?: boolean;
}

export function createStoryPublication(options: StoryPublicationOptions) {
  const { store = offlineStore, drafts, getOwner, verify, prepare, upload, publish, withdraw } = options;
  const { onChange = () => undefined } = options;
  const list = openStoryQueue(store);
  const runs = new Map<string, Promise<StoryQueueEntry | null>>();
  const keyOf = (epoch: number, id: string) => `${epoch} ${id}`;

  const hold = (owner: string) =>
    holdIdentity(store, owner, { isHere: () => getOwner() === owner, changed: accountChanged });

  async function enqueue(
    owner: string,
    draft: StoryDraft,
    duration: StatusDays = statusDays[0],
  ): Promise<StoryQueueEntry> {
    const { epoch } = await hold(owner);
    if (!statusDays.includes(duration) || !(draft.body.trim() || draft.blobPath))
      throw new Error("Проверьте материал, аудиторию и срок Stories");
    const saved = (await drafts.list(owner)).find(({ id }) => id === draft.id);
    if (!saved || !sameData(saved, draft)) throw new Error("Сначала сохраните текущий материал в черновик");
    const entry: StoryQueueEntry = {
      id: draft.id,
      draft,
      duration,
      status: "queued",
      preparedPath: null,
      media: null,
      error: null,
      expires: null,
    };
    const entries = await list.update(owner, epoch, (all) =>
      all.some(({ id }) => id === draft.id) ? undefined : [...all, entry],
    );
    const stored = entries?.find(({ id }) => id === draft.id);
    if (!stored) throw new Error("Не удалось сохранить очередь");
    // the status is out already, and this copy of its draft was saved after that
    if (stored.status === "published") await drafts.remove(owner, draft.id);
    // the same draft saved again differs only in its time
    if (stored.duration !== duration || !sameData({ ...stored.draft, created: 0 }, { ...draft, created: 0 }))
      throw new ApiError("Этот материал уже стоит в очереди с другими параметрами", 409, "request-taken");
    return stored;
  }

  async function run(held: HeldIdentity, id: string, isByItself: boolean): Promise<StoryQueueEntry | null> {
    const { owner, epoch, guard } = held;
    async function note(change: Partial<StoryQueueEntry>): Promise<StoryQueueEntry> {
      await guard();
      const isMeant = (one: StoryQueueEntry) => one.id === id && one.status !== "cancelled";
      const noteIt = changeEach(isMeant, (one) => ({ ...one, ...change }));
      const entries = await list.update(owner, epoch, noteIt);
      const entry = entries?.find((one) => one.id === id);
      if (!entry) throw entries ? new Error("Stories не найдена в очереди") : unsaved();
      return entry;
    }

    async function forget({ draft, preparedPath }: StoryQueueEntry): Promise<void> {
      await guard();
      await list.update(owner, epoch, (all) => all.filter((one) => one.id !== id));
      await dropFile(store, owner, preparedPath);
      await drafts.remove(owner, draft.id);
    }

    async function makeSmall(entry: StoryQueueEntry): Promise<StoryQueueEntry> {
      const file = await drafts.file(owner, entry.draft);
      if (!file) throw new Error("Файл черновика недоступен");
      const small = await prepare(file, entry.draft);
      if (small.size === 0 || small.size > SMALL_ATTACHMENT_BYTES)
        throw new Error("Подготовленный файл должен быть не больше 15 МиБ");
      const preparedPath = preparedFilePath(id, await bytesDigest(await small.arrayBuffer()));
      await guard();
      return storyFiles.whileNaming(owner, async () => {
        if (!(await store.saveBlobSnapshot(owner, preparedPath, small, epoch, "strict")))
          throw new Error("Не удалось сохранить подготовленное вложение");
        return note({ preparedPath, error: null });
      });
    }

    async function uploadFile(entry: StoryQueueEntry, path: string): Promise<StoryQueueEntry> {
      const file = (await store.loadSnapshot(owner, path))?.value;
      if (!(file instanceof Blob)) throw new Error("Подготовленный файл недоступен");
      const name = storyUploadName(entry.draft.name, file.type);
      const media = await upload(file, { owner, uploadId: id, name, purpose: "story" });
      if (!isId(media)) throw new Error("Сервер не подтвердил загрузку");
      return note({ media, error: null });
    }

    async function publishStatus(entry: StoryQueueEntry): Promise<StoryQueueEntry> {
      const { draft, duration, media, status } = entry;
      // it may have been cancelled while its file was uploaded
      if (status !== "queued") return entry;
      await guard();
      const { body, audience, allowComments, territory } = draft;
      const request = { body, audience, duration, allow_comments: allowComments, media, ...territory };
      const reply = await publish({ kind: "story", client_id: id, ...request }, owner);
      if (!isRecord(reply) || reply.ok !== true || reply.id !== id) throw new Error("Сервер не подтвердил публикацию");
      // cancelled in another window before this request arrived
      if (reply.cancelled === true) return note({ status: "cancelled" });
      const expires = Number.isFinite(reply.expires) ? Number(reply.expires) : null;
      return note({ status: "published", expires, error: null });
    }

    let entry = (await list.read(owner)).find((one) => one.id === id) ?? null;
    if (!entry) throw new Error("Stories не найдена в очереди");
    if (entry.status === "published") return entry;
    try {
      if (entry.status === "queued" && entry.draft.blobPath && !entry.preparedPath) {
        if (isByItself && entry.draft.mime.startsWith("video/")) return entry;
        entry = await makeSmall(entry);
      }
      await verify(owner);
      await guard();
      const path = entry.preparedPath;
      const uploadIt = path === null ? null : (one: StoryQueueEntry) => uploadFile(one, path);
      if (entry.status === "queued" && uploadIt && !entry.media) entry = await uploadIt(entry);
      entry = await sendWithFile(entry, publishStatus, uploadIt);
      // cancelled meanwhile, though the server may have the status already
      if (entry.status === "cancelled") {
        await withdraw(id, owner);
        await forget(entry);
        return null;
      }
      // the status is published; what can't be deleted now goes at the next visit
      await dropFile(store, owner, entry.preparedPath);
      await drafts.remove(owner, id).catch(unheard);
      return entry;
    } catch (error) {
      await note({ error: messageOf(error).slice(0, 500) }).catch(unheard);
      throw error;
    }
  }

  /** Returns the published status, or null when it was cancelled. A second call joins the first one. */
  async function send(
    owner: string,
    id: string,
    { isByItself = false }: StorySending = {},
  ): Promise<StoryQueueEntry | null> {
    const held = await hold(owner);
    const key = keyOf(held.epoch, id);
    const running = runs.get(key);
    if (running) return running;
    // without the lock two windows would upload the same film at once
    const sending = navigator.locks.request(`quilba-story-${owner}-${id}`, () => run(held, id, isByItself));
    const ending = (sending as Promise<StoryQueueEntry | null>).finally(() => {
      runs.delete(key);
      onChange();
    });
    runs.set(key, ending);
    onChange();
    return ending;
  }

  return {
    list: (owner: string): Promise<StoryQueueEntry[]> => list.read(owner),
    enqueue,
    send,
    isSending: (id: string): boolean => [...runs.keys()].some((key) => key.endsWith(` ${id}`)),

    /** Makes sure that the status appears nowhere, even when it was already being sent. */
    async cancel(owner: string, id: string): Promise<void> {
      const { epoch } = await hold(owner);
      const isMeant = (one: StoryQueueEntry) => one.id === id && one.status === "queued";
      const cancel = changeEach(isMeant, (one) => ({ ...one, status: "cancelled" as const, error: null }));
      if (!(await list.update(owner, epoch, cancel))) throw unsaved();
      onChange();
      // a running attempt notices the cancellation; without one a new attempt tells the server, now or later
      const running = runs.get(keyOf(epoch, id));
      await running?.catch(unheard);
      if ((await list.read(owner)).some((one) => one.id === id)) await send(owner, id).catch(unheard);
    },

    /** Removes expired statuses, and the drafts and files that a page has left which was closed too early. */
    async cleanupExpired(owner: string, now = serverNow()): Promise<number> {
      const { epoch } = await hold(owner);
      const entries = await list.read(owner);
      const published = new Set(entries.filter(({ status }) => status === "published").map(({ id }) => id));
      for (const { id } of await drafts.list(owner)) if (published.has(id)) await drafts.remove(owner, id);
      const isOver = ({ status, expires }: StoryQueueEntry) => status === "published" && !!expires && expires <= now;
      let ended = 0;
      await list.update(owner, epoch, (all) => {
        ended = all.filter(isOver).length;
        return ended > 0 ? all.filter((one) => !isOver(one)) : undefined;
      });
      await storyFiles.removeLost(store, owner);
      return ended;
    },
  };
}

export type StoryPublication = ReturnType<typeof createStoryPublication>;
