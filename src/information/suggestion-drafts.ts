import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore, PairValues, SnapshotPair } from "../store/offline-store";

/**
 * The letter to the support that is being written: one text, and the versions of it that other windows have left. A write
 * that does not rest on the newest text never replaces it.
 */

export const suggestionKinds = ["Предложение", "Ошибка", "Другое"] as const;
export type SuggestionKind = (typeof suggestionKinds)[number];

interface Suggestion {
  kind: SuggestionKind;
  text: string;
}

interface SuggestionDraft extends Suggestion {
  /** New at each write; null in what older releases saved. */
  revision: string | null;
  /** ms */
  updated: number;
}

export interface SuggestionVersion extends SuggestionDraft {
  id: string;
  /** The window that has left this version. */
  writer: string;
}

export interface SuggestionView extends SuggestionDraft {
  copies: SuggestionVersion[];
}

/** The content of the two stored records. */
interface Stored {
  current: SuggestionDraft | null;
  backup: SuggestionDraft | null;
  /** The versions. The backup is among them while it differs from the current text. */
  copies: SuggestionVersion[];
}

const pair: SnapshotPair = ["draft/suggestion", "draft/suggestion-versions-v1"];
const mostCopies = 20;
export const longestSuggestion = 4000;

const fullText = "Сохранено 20 отдельных версий. Скопируйте текущий текст перед выходом.";

function readDraft(value: unknown, failure: string): SuggestionDraft {
  const { kind: name, text, revision, updated }: Record<string, unknown> = isRecord(value) ? value : {};
  const kind = suggestionKinds.find((one) => one === name);
  if (!kind || typeof text !== "string" || text.length > longestSuggestion) throw new Error(failure);
  return {
    kind,
    text,
    revision: typeof revision === "string" ? revision : null,
    updated: typeof updated === "number" ? updated : 0,
  };
}

const damagedCopies = "Список версий повреждён. Не заменяем его автоматически.";

function readCopies(value: unknown): SuggestionVersion[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value) || value.length > mostCopies + 1) throw new Error(damagedCopies);
  return value.map((copy: unknown) => {
    if (!isRecord(copy) || typeof copy.id !== "string") throw new Error(damagedCopies);
    const writer = typeof copy.writer === "string" ? copy.writer : "";
    return { ...readDraft(copy, damagedCopies), id: copy.id, writer };
  });
}

const identityOf = (draft: SuggestionDraft | null): string | null =>
  draft && JSON.stringify([draft.revision, draft.kind, draft.text]);

function readStored([main, versions]: PairValues): Stored {
  const current =
    main === null ? null : readDraft(main, "Сохранённый черновик повреждён. Не заменяем его автоматически.");
  const kept = isRecord(versions) ? versions : {};
  const backup = kept.backup ? readDraft(kept.backup, "Резерв черновика повреждён") : null;
  // the first releases kept the versions inside of the text
  const all = [...readCopies(kept.copies), ...readCopies(isRecord(main) ? main.copies : undefined)];
  if (backup && identityOf(backup) !== identityOf(current))
    all.push({ ...backup, id: `backup:${backup.revision}`, writer: "backup" });
  const copies = [...new Map(all.map((copy) => [copy.id, copy])).values()];
  if (copies.length > mostCopies + 1) throw new Error(damagedCopies);
  return { current, backup, copies };
}

function viewOf(values: PairValues): SuggestionView | null {
  const { current, copies } = readStored(values);
  return current && { ...current, copies };
}

export type SuggestionDevice = Pick<OfflineStore, "loadSnapshotPair" | "updateSnapshotPair">;

export interface SuggestionStoreOptions {
  store: SuggestionDevice;
  owner: string;
  /** All writes are made under this epoch. */
  epoch: Promise<number>;
  token?: () => string;
}

export function createSuggestionDraftStore({ store, owner, epoch, token = uuid }: SuggestionStoreOptions) {
  const writer = token();
  /** The identity of the text that this window has last read or written; undefined before the first read. */
  let expected: string | null | undefined;

  async function inspect(): Promise<SuggestionView | null> {
    const values = await store.loadSnapshotPair(owner, pair);
    return values && viewOf(values);
  }

  async function update(change: (stored: Stored, old: PairValues) => PairValues, refusal: string) {
    const values = await store.updateSnapshotPair(owner, pair, (old) => change(readStored(old), old), await epoch);
    if (!values) throw new Error(refusal);
    return viewOf(values);
  }

  return {
    inspect,

    async read(): Promise<SuggestionView | null> {
      const view = await inspect();
      expected = identityOf(view);
      return view;
    },

    /**
     * `conflict`: another window has a newer text, and this one lies among the versions. With `keepsCurrent` the text that
     * is replaced goes there: whoever wrote the new one has not seen it.
     */
    async save(
      value: Suggestion,
      { keepsCurrent = false } = {},
    ): Promise<{ row: SuggestionView | null; conflict: boolean }> {
      const isValid = suggestionKinds.includes(value.kind) && value.text.length <= longestSuggestion;
      if (expected === undefined || !isValid) throw new Error("Черновик ещё не прочитан или введён неверно");
      const [revision, displaced] = [token(), token()];
      let conflict = false;
      const row = await update(({ current, backup, copies }, [main]) => {
        conflict = identityOf(current) !== expected;
        const next: SuggestionDraft = { kind: value.kind, text: value.text, revision, updated: Date.now() };
        if (conflict) {
          const others = copies.filter((copy) => copy.writer !== writer);
          if (others.length >= mostCopies) throw new Error(fullText);
          return [main, { backup: backup ?? current, copies: [...others, { ...next, id: revision, writer }] }];
        }
        if (copies.length > mostCopies)
          throw new Error(
            "Сохранено 20 отдельных версий и резерв старого приложения. Скопируйте текущий текст перед выходом.",
          );
        const isUnseen = keepsCurrent && current !== null && current.text.trim() !== "" && current.text !== value.text;
        if (isUnseen && copies.length >= mostCopies) throw new Error(fullText);
        const kept = isUnseen ? [...copies, { ...current, id: displaced, writer: "displaced" }] : copies;
        return [next, { backup: next, copies: kept }];
      }, "Черновик не сохранён: аккаунт или хранилище изменились");
      if (!conflict) expected = identityOf(row);
      return { row, conflict };
    },

    /** Makes a version the current text. `expectedMain` is what the user saw when he chose. */
    async restore(id: string, expectedMain: SuggestionView | null): Promise<SuggestionView | null> {
      if (expected === undefined) throw new Error("Черновик ещё не прочитан");
      const [revision, displaced] = [token(), token()];
      const view = await update(({ current, copies }) => {
        if (identityOf(current) !== identityOf(expectedMain))
          throw new Error("Черновик изменился в другом окне. Откройте версии заново.");
        const chosen = copies.find((copy) => copy.id === id);
        if (!chosen) throw new Error("Версия уже изменена. Откройте список заново.");
        const next: SuggestionDraft = { kind: chosen.kind, text: chosen.text, revision, updated: Date.now() };
        const others = copies.filter((copy) => copy !== chosen);
        const before = current ? [{ ...current, id: displaced, writer: "restored-backup" }] : [];
        return [next, { backup: next, copies: [...others, ...before] }];
      }, "Черновик не восстановлен: аккаунт или хранилище изменились");
      expected = identityOf(view);
      return view;
    },

    /** Throws away a version that stands beside the current text. */
    remove: (id: string): Promise<SuggestionView | null> =>
      update(
        ({ current, backup, copies }) => [
          current,
          {
            backup: id === `backup:${backup?.revision}` ? current : backup,
            copies: copies.filter((copy) => copy.id !== id),
          },
        ],
        "Черновик не удалён: аккаунт или хранилище изменились",
      ),
  };
}
