import { NotSentError, sendingFailure } from "../forms/form-draft";
import { orElse, unheard } from "../kit/faults";
import { isId } from "../kit/ids";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { bytesDigest, textDigest } from "../kit/text-digest";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChannelPostActions } from "../model/chat-records";
import { longestMessage } from "../model/longest-texts";
import { isFileLost } from "../outbox/lost-file";
import { changeEach, type DeviceStore } from "../outbox/stored-list";
import { type HeldIdentity, holdIdentity } from "../store/device-record";
import { dropFile, fileRecord, SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import {
  type ChannelPublicationEntry,
  isUnfinished,
  keyOf,
  normalizePublicationActions,
  openPublications,
  type PublicationMessage,
  type PublicationReceipt,
  stages,
  switches,
  type UnfinishedPublication,
} from "./publication-entries";
import { publicationFolder, whileNaming } from "./publication-files";

/**
 * The queue of publications for channels. The device keeps each one with the step that it has reached: the file, the
 * post, the buttons below it. Every step is repeated under the same id until the server has confirmed it.
 */

export interface PublicationRequest {
  group: string;
  message: Omit<PublicationMessage, "media"> & { media?: string | null };
  actions: unknown;
  file?: Blob | null;
}

/** `isGone`: the post was published, but is deleted or expired by now. */
export interface PostReply {
  ok: true;
  id: string;
  isGone?: boolean;
}

export interface ChannelPublicationOptions {
  store?: DeviceStore;
  getOwner: () => string | null;
  /** Fails when the account may not publish there any more. */
  verify: (owner: string, group: string) => Promise<unknown>;
  post: (owner: string, group: string, message: PublicationMessage) => Promise<PostReply>;
  configure: (owner: string, group: string, messageId: string, actions: ChannelPostActions) => Promise<unknown>;
  /** Returns the server's id of the file. */
  upload?: (file: Blob, more: { owner: string; uploadId: string; name: string }) => Promise<string>;
}

const mostUnfinished = 100;
const mostReceipts = 199;

const hasConfirmed = (reply: unknown, { group, message, actions }: UnfinishedPublication): boolean => {
  if (!isRecord(reply) || reply.group !== group || reply.post !== message.id || !isRecord(reply.actions)) return false;
  const stored = reply.actions;
  return (
    (stored.pollId || null) === actions.pollId && switches.every((name) => (stored[name] === true) === actions[name])
  );
};

/** Shared by the whole page, so that a reopened publisher finds the run of the closed one. */
const runs = new Map<string, { by: object; outcome: Promise<PublicationReceipt> }>();

export function createChannelPublication(options: ChannelPublicationOptions) {
  const { store = offlineStore, getOwner, verify, post, configure, upload } = options;
  const list = openPublications(store);

  const hold = (owner: string) => holdIdentity(store, owner, { isHere: () => getOwner() === owner });

  /** Returns the stored publication. Storing the same one again returns the first entry. */
  async function enqueue(owner: string, request: PublicationRequest): Promise<ChannelPublicationEntry> {
    const { epoch, guard } = await hold(owner);
    const { group, file = null } = request;
    const { id, body, media = null } = request.message;
    const isText = typeof body === "string" && body.length <= longestMessage;
    if (!isId(group) || !isId(id) || (media !== null && !isId(media)) || !isText || !(body.trim() || media || file))
      throw new Error("Проверьте публикацию");
    if (file && (file.size === 0 || file.size > SMALL_ATTACHMENT_BYTES))
      throw new Error("Подготовленное вложение должно быть до 15 МиБ");

    const message = { id, body, media };
    const actions = normalizePublicationActions(request.actions);
    const fileHash = file && (await bytesDigest(await file.arrayBuffer()));
    const key = keyOf(group, id);
    const entry: UnfinishedPublication = {
      key,
      group,
      message,
      actions,
      fileHash,
      filePath: fileHash && `${publicationFolder}media/${id}/${fileHash}`,
      fileName: file ? fileRecord(file).name : unnamedAttachment,
      stage: file && !media ? "upload" : "post",
      fingerprint: await textDigest(JSON.stringify([group, message, actions, fileHash])),
    };
    function findStored(entries: readonly ChannelPublicationEntry[]): ChannelPublicationEntry | undefined {
      const stored = entries.find((one) => one.key === key);
      if (stored && stored.fingerprint !== entry.fingerprint)
        throw new ApiError("Публикация уже сохранена с другими параметрами", 409, "request-taken");
      return stored;
    }
    const stored = findStored(await list.read(owner));
    if (stored) return stored;

    return whileNaming(owner, async () => {
      if (file && entry.filePath && !(await store.saveBlobSnapshot(owner, entry.filePath, file, epoch, "strict")))
        throw new Error("Не удалось сохранить вложение");
      await guard();
      const entries = await list.update(owner, epoch, (all) => {
        if (findStored(all)) return undefined;
        const unfinished = all.filter(isUnfinished);
        if (unfinished.length >= mostUnfinished) throw new Error("В очереди слишком много публикаций");
        return [...unfinished, ...all.filter((one) => !isUnfinished(one)).slice(-mostReceipts), entry];
      });
      const added = entries && findStored(entries);
      if (!added) throw new Error("Не удалось сохранить публикацию");
      return added;
    });
  }

  async function run({ owner, epoch, guard }: HeldIdentity, key: string): Promise<PublicationReceipt> {
    const find = (entries: readonly ChannelPublicationEntry[]): ChannelPublicationEntry => {
      const found = entries.find((one) => one.key === key);
      if (!found) throw new Error("Публикация не найдена");
      return found;
    };

    /**
     * Stores the next step, or the file that was uploaded again for this one. An entry that another window has brought
     * further stays as it is.
     */
    async function advance(next: ChannelPublicationEntry): Promise<ChannelPublicationEntry> {
      await guard();
      const hasNewFile = ({ stage }: ChannelPublicationEntry) => stage === "post" && next.stage === "post";
      const isBehind = (one: ChannelPublicationEntry) =>
        one.key === key && (stages.indexOf(one.stage) < stages.indexOf(next.stage) || hasNewFile(one));
      const moveOn = changeEach(isBehind, () => next);
      const entries = await list.update(owner, epoch, moveOn);
      if (!entries) throw new Error("Не удалось сохранить отправку");
      return find(entries);
    }

    async function finish(entry: UnfinishedPublication, outcome: { isGone?: boolean; refusal?: string } = {}) {
      const { group, fingerprint, filePath } = entry;
      const receipt = await advance({ key, group, fingerprint, stage: "done", isGone: false, refusal: "", ...outcome });
      await dropFile(store, owner, filePath);
      return receipt;
    }

    let isFileRenewed = false;
    const steps = {
      async upload(entry: UnfinishedPublication) {
        if (!upload) throw new Error("Загрузка вложения пока недоступна");
        const file = entry.filePath && (await store.loadSnapshot(owner, entry.filePath))?.value;
        await guard();
        if (!(file instanceof Blob)) throw new NotSentError("Сохранённое вложение недоступно");
        // not the id of the post: after a refusal another file may be sent under that one
        const media = await upload(file, { owner, uploadId: entry.fingerprint, name: entry.fileName });
        if (!isId(media)) throw new Error("Сервер не подтвердил вложение");
        return advance({ ...entry, message: { ...entry.message, media }, stage: "post" });
      },
      async post(entry: UnfinishedPublication) {
        const reply = await post(owner, entry.group, entry.message).catch((error: unknown) => {
          if (isFileRenewed || !entry.filePath || !isFileLost(error)) throw error;
          return null;
        });
        if (!reply) {
          isFileRenewed = true;
          return steps.upload(entry);
        }
        if (reply.ok !== true || reply.id !== entry.message.id) throw new Error("Сервер не подтвердил публикацию");
        if (reply.isGone) return finish(entry, { isGone: true });
        return advance({ ...entry, stage: "options" });
      },
      async options(entry: UnfinishedPublication) {
        const reply = await configure(owner, entry.group, entry.message.id, entry.actions);
        if (!hasConfirmed(reply, entry)) throw new Error("Сервер не подтвердил кнопки публикации");
        return finish(entry);
      },
    };

    let entry = find(await list.read(owner));
    try {
      if (entry.stage !== "done") await verify(owner, entry.group);
      while (entry.stage !== "done") entry = await steps[entry.stage](entry);
      return entry;
    } catch (error) {
      if (entry.stage === "done" || sendingFailure(error) === "unknown") throw error;
      if (entry.stage === "options") {
        const reply = await post(owner, entry.group, entry.message).catch(orElse(null));
        return (await finish(entry, {
          isGone: reply?.isGone === true,
          refusal: messageOf(error),
        })) as PublicationReceipt;
      }
      // the server has refused the publication; its text and file are still in the form
      await guard();
      await list.update(owner, epoch, (all) => all.filter((one) => one.key !== key));
      await dropFile(store, owner, entry.filePath);
      throw error;
    }
  }

  /** Continues a publication from its current step to the end. It never runs by itself. */
  async function send(owner: string, group: string, messageId: string): Promise<PublicationReceipt> {
    const held = await hold(owner);
    const key = keyOf(group, messageId);
    const name = JSON.stringify([owner, held.epoch, key]);
    for (let other = runs.get(name); other; other = runs.get(name)) {
      if (other.by === options) return other.outcome;
      // that run belongs to a closed publisher, and may stop halfway
      await other.outcome.catch(unheard);
    }
    const outcome = run(held, key).finally(() => runs.delete(name));
    runs.set(name, { by: options, outcome });
    return outcome;
  }

  return { list: list.read, enqueue, send };
}

export type ChannelPublicationQueue = ReturnType<typeof createChannelPublication>;

/** Takes a path that begins with /api/. Without a body it reads, and never from a copy; with one it posts. */
export type PublicationApi = (path: string, body?: unknown) => Promise<unknown>;

/** Writes the post and reads it back as proof, because the server's acknowledgement names no message. */
export async function postChannelPublication(
  request: PublicationApi,
  owner: string,
  group: string,
  message: PublicationMessage,
): Promise<PostReply> {
  const { id, body, media } = message;
  const reply = await request("/api/thread", { scope: "group", target: group, id, body, media });
  if (!isRecord(reply) || reply.ok !== true) throw new Error("Публикация не подтверждена");
  // cancelled before it arrived: the server will never accept anything under this id
  if (reply.cancelled) throw new ApiError("Публикация не подтверждена", 409, "request-taken");

  const unproven = () => new Error("Не удалось проверить опубликованный материал");
  const query = `/api/thread?scope=group&target=${encodeURIComponent(group)}`;
  async function find(path: string): Promise<Record<string, unknown> | undefined> {
    const page = await request(path).catch((error: unknown) => {
      // the post is already written: a refused read must not count as a refused post
      throw statusOf(error) ? unproven() : error;
    });
    const rows: unknown[] = isRecord(page) && Array.isArray(page.messages) ? page.messages : [];
    return rows.filter(isRecord).find((row) => row.id === id);
  }
  // newer posts may have pushed it off the newest page; if its own place lacks it, too, it was deleted or has expired
  const row = (await find(query)) ?? (await find(`${query}&window=1&around=${id}`));
  if (!row || row.deleted) return { ok: true, id, isGone: true };
  if (row.sender !== owner || row.body !== body.trim() || (row.media ?? null) !== media) throw unproven();
  return { ok: true, id };
}
