import { type Chain, createChain } from "../kit/chain";
import { orElse, unheard } from "../kit/faults";
import { isId, uuid } from "../kit/ids";
import type { ChatScope } from "../model/chat-address";
import { clearedRevision, joinRevisions, newWriter } from "../model/draft-revision";
import { longestMessage } from "../model/longest-texts";
import {
  type DraftPair,
  discardStep,
  isSameText,
  type LeavingTexts,
  lateStep,
  readPair,
  readTyped,
  restoreStep,
  type Step,
  saveStep,
  sentStep,
  type TextDraftView,
  viewOf,
  writePair,
} from "./draft-versions";
import * as offlineStore from "./offline-store";

export type { DraftCopy, TextDraft, TextDraftView } from "./draft-versions";

/**
 * Keeps one unsent text for each conversation. Several windows may write it at once. A text that was based on an
 * outdated one never replaces the newer text: it is kept as a copy beside it, and the window that wrote it is told so.
 */

/** Says that the text was saved as a copy beside a newer one. `copySaved` tells this error from every other failure. */
export class DraftConflictError extends Error {
  override readonly name = "DraftConflictError";
  readonly copySaved = true;
  constructor() {
    super("В другом окне есть более новый черновик. Ваша версия сохранена отдельно.");
  }
}

export type DraftDevice = Pick<
  offlineStore.OfflineStore,
  "loadSnapshotPair" | "updateSnapshotPair" | "noteTyped" | "readTyped"
>;

const mostCharacters = 16_000;
/** A busy device may be many letters behind. */
const mostNoted = 500;

function confirmed(draft: DraftPair | null): TextDraftView {
  const view = draft && viewOf(draft);
  if (!view) throw new Error("Аккаунт или хранилище изменились");
  return view;
}

/** A text that waits for its turn to be written, and the one that was typed after it. */
interface WaitingText {
  key: string;
  next?: { saved: Promise<TextDraftView>; leaving?: LeavingTexts };
}

const isShortText = (value: unknown): value is string =>
  typeof value === "string" && value !== "" && value.length <= 200;

function pairOf(scope: ChatScope, target: string): [string, string] {
  if ((scope !== "chat" && scope !== "group") || !isShortText(target)) throw new Error("Неверная переписка");
  return [`draft/${scope}/${target}`, `draft/versions-v1/${scope}/${encodeURIComponent(target)}`];
}

export function createTextDraftStore(store: DraftDevice = offlineStore, { maxLength = longestMessage } = {}) {
  if (!Number.isSafeInteger(maxLength) || maxLength < 1 || maxLength > mostCharacters)
    throw new Error("Неверный размер черновика");
  const inTurn = createChain();
  /** The last one that waits, as long as nothing else is to be done after it. */
  let last: WaitingText | null = null;
  const queue: Chain = (work) => {
    last = null;
    return inTurn(work);
  };
  const writer = uuid();
  /** The revision that this writer's texts are based on. */
  const seen = new Map<string, string | null>();
  /** The revisions that the draft may have on the device, the newest last. */
  const lately = new Map<string, string[]>();
  const seenKey = (owner: string, pair: [string, string]) => JSON.stringify([owner, pair[0]]);

  /** The next save of this window counts as based on this revision. */
  function goOnFrom(key: string, revision: string | null): void {
    seen.set(key, revision);
    const noted = lately.get(key) ?? [];
    if (revision !== null) lately.set(key, [revision, ...noted.slice(noted.indexOf(revision) + 1)]);
  }

  async function load(owner: string, pair: [string, string]): Promise<TextDraftView | null> {
    const values = await store.loadSnapshotPair(owner, pair);
    return values && viewOf(readPair(values));
  }

  /** The draft, and in it what a killed page had noted last. */
  async function loadWithTyped(owner: string, pair: [string, string]): Promise<TextDraftView | null> {
    const values = await store.loadSnapshotPair(owner, pair);
    const draft = values && readPair(values);
    const text = draft && readTyped(await store.readTyped(owner, pair[0]).catch(orElse(null)));
    const next = draft && text && lateStep(text)(draft);
    return next ? confirmed(await change(owner, pair, undefined, lateStep(text))) : draft && viewOf(draft);
  }

  /** Answers null when the device has refused the write. */
  async function change(
    owner: string,
    pair: [string, string],
    epoch: number | undefined,
    step: Step,
  ): Promise<DraftPair | null> {
    const values = await store.updateSnapshotPair(
      owner,
      pair,
      (stored) => {
        const next = step(readPair(stored));
        return next && writePair(next);
      },
      epoch,
    );
    return values && readPair(values);
  }

  return {
    async inspect(owner: string, scope: ChatScope, target: string): Promise<TextDraftView | null> {
      const pair = pairOf(scope, target);
      return queue(() => loadWithTyped(owner, pair));
    },

    /** Like `inspect`, but the next save of this window counts as based on what this gives. */
    async read(owner: string, scope: ChatScope, target: string): Promise<TextDraftView | null> {
      const pair = pairOf(scope, target);
      return queue(async () => {
        const view = await loadWithTyped(owner, pair);
        goOnFrom(seenKey(owner, pair), view?.revision ?? null);
        return view;
      });
    },

    /**
     * The text if another window has changed it since this one last read or wrote it; else null, and also when the
     * caller no longer wants it. The next save of this window counts as based on it.
     */
    async readNewer(
      owner: string,
      scope: ChatScope,
      target: string,
      isWanted: () => boolean,
    ): Promise<TextDraftView | null> {
      const pair = pairOf(scope, target);
      return queue(async () => {
        const view = await load(owner, pair);
        const key = seenKey(owner, pair);
        if (!view || view.revision === (seen.get(key) ?? null) || !isWanted()) return null;
        goOnFrom(key, view.revision);
        return view;
      });
    },

    /**
     * Fails with `DraftConflictError` when the text became a copy beside a newer one. `leaving` are revisions that the
     * queue hasn't stored yet, `id` is that of the message which the text may become.
     */
    async save(
      owner: string,
      scope: ChatScope,
      target: string,
      body: string,
      revision: string,
      expectedEpoch?: number,
      replyTo: string | null = null,
      leaving?: LeavingTexts,
      id?: string,
    ): Promise<TextDraftView> {
      const pair = pairOf(scope, target);
      if (typeof body !== "string" || body.length > maxLength) throw new Error("Черновик слишком длинный");
      if (!isShortText(revision)) throw new Error("Некорректная версия черновика");
      if (replyTo !== null && !isId(replyTo)) throw new Error("Некорректное исходное сообщение ответа");
      const next = { body, revision, replyTo, updated: Date.now(), ...(id && { id }) };
      const key = seenKey(owner, pair);
      const earlier = lately.get(key) ?? [];
      store.noteTyped(owner, pair[0], { ...next, earlier, leaving: [...(leaving ?? [])] }).catch(unheard);
      lately.set(key, [...earlier, revision].slice(-mostNoted));
      const waiting: WaitingText = { key };
      const written = inTurn(async () => {
        // letters that come faster than the device writes are written together, or it would fall behind
        if (waiting.next && !waiting.next.leaving?.has(revision)) return waiting.next;
        const draft = await change(owner, pair, expectedEpoch, saveStep(next, seen.get(key) ?? null, writer, leaving));
        if (!draft) throw new Error("Черновик не сохранён: аккаунт или хранилище изменились");
        const view = viewOf(draft);
        if (!view || !isSameText(view, next)) throw new DraftConflictError();
        goOnFrom(key, revision);
        return { saved: view };
      });
      const saved = written.then((text) => text.saved);
      if (last?.key === key) last.next = { saved, leaving };
      last = waiting;
      return saved;
    },

    /** Makes another version the current text, under a new revision; the displaced text becomes a copy. */
    async restore(
      owner: string,
      scope: ChatScope,
      target: string,
      revision: string,
      expectedMainRevision: string,
      expectedEpoch?: number,
    ): Promise<TextDraftView> {
      const pair = pairOf(scope, target);
      return queue(async () => {
        const newest = joinRevisions(newWriter(), expectedMainRevision, revision);
        const version = { revision: newest, writer: uuid(), now: Date.now() };
        const draft = await change(owner, pair, expectedEpoch, restoreStep(revision, expectedMainRevision, version));
        const view = confirmed(draft);
        goOnFrom(seenKey(owner, pair), view.revision);
        return view;
      });
    },

    async discard(
      owner: string,
      scope: ChatScope,
      target: string,
      revision: string,
      expectedMainRevision: string,
      expectedEpoch?: number,
    ): Promise<TextDraftView> {
      const pair = pairOf(scope, target);
      return queue(async () =>
        confirmed(await change(owner, pair, expectedEpoch, discardStep(revision, expectedMainRevision))),
      );
    },

    /** Removes a revision that was queued or delivered from the draft. Text that was typed since stays. */
    async sent(
      owner: string,
      scope: ChatScope,
      target: string,
      revision: string,
      expectedEpoch?: number,
    ): Promise<TextDraftView | null> {
      const pair = pairOf(scope, target);
      return queue(async () => {
        const cleared = clearedRevision(revision);
        const draft = await change(
          owner,
          pair,
          expectedEpoch,
          sentStep(revision, { revision: cleared, now: Date.now() }),
        );
        if (draft?.current?.revision === cleared) goOnFrom(seenKey(owner, pair), cleared);
        return draft && viewOf(draft);
      });
    },
  };
}

export type TextDraftStore = ReturnType<typeof createTextDraftStore>;

/** The drafts of the conversations: one instance for the page or the worker. */
export const {
  inspect: inspectDraftVersions,
  read: readDraft,
  readNewer: readNewerDraft,
  save: saveDraft,
  restore: restoreDraftVersion,
  discard: discardDraftVersion,
  sent: sentDraft,
} = createTextDraftStore();
