import { createOwnChanges, createServerList, type ServerList } from "../forms/server-list";
import { keepSame } from "../kit/same-data";
import type { Api } from "../shell/app";
import { type Note, type Notebook, readNotebooks, readNotes } from "./note-records";
import type { NoteView } from "./notebook-markup";

/** The topics of an account and the notes in them, as they were last seen: whoever comes back to a topic needn't wait. */

export interface NotebookListsOptions {
  api: Api;
  owner: string;
  /** The screen is still there, for the same account. */
  isCurrent: () => boolean;
  /** Something has come. */
  onChange: () => void;
}

interface SeenNotes {
  /** Null: nothing has come yet. */
  notes: readonly Note[] | null;
  server: ServerList<readonly Note[]>;
}

export function createNotebookLists({ api, owner, isCurrent, onChange }: NotebookListsOptions) {
  const own = createOwnChanges<readonly Note[]>();
  const seen = new Map<string, SeenNotes>();
  let notebooks: readonly Notebook[] | null = null;

  const topics = createServerList<readonly Notebook[]>({
    ...{ api, owner, isCurrent, path: () => "notebooks" },
    read: (reply) => keepSame(notebooks ?? [], readNotebooks(reply)),
    show(all) {
      notebooks = all;
      onChange();
    },
  });

  function open(path: string): SeenNotes {
    const list: SeenNotes = {
      notes: null,
      server: createServerList<readonly Note[]>({
        ...{ api, owner, isCurrent, own, path: () => path },
        read: (reply) => keepSame(list.notes ?? [], readNotes(reply)),
        show(notes) {
          list.notes = notes;
          onChange();
        },
      }),
    };
    seen.set(path, list);
    return list;
  }

  return {
    topics,
    /** Null: they are on their way. */
    notebooks: () => notebooks,
    notesOf(notebook: string, state: NoteView): SeenNotes {
      const path = `notes?${new URLSearchParams({ notebook, state })}`;
      return seen.get(path) ?? open(path);
    },
  };
}

export type NotebookLists = ReturnType<typeof createNotebookLists>;
