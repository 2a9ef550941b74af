import type { Api } from "../app/app";
import { createOwnChanges, createServerList, type ServerList } from "../forms/server-list";
import { keepSame } from "../kit/same-data";
import type { NoteState } from "../model/note-states";
import { type Note, type Notebook, readNotebooks, readNotes } from "./note-records";

/** The topics of an account and the notes in them, as they were last seen: whoever comes back to a topic needn't wait. */

export interface NotebookListsOptions {
  api: Api;
  owner: string;
  /** The screen is still there, for the same account. */
  isCurrent: () => boolean;
  /** New data has come. */
  onChange: () => void;
}

interface SeenNotes {
  /** Null while they are loading for the first time. */
  notes: readonly Note[] | null;
  server: ServerList<readonly Note[]>;
}

const pathOf = (notebook: string, state: NoteState) => `notes?${new URLSearchParams({ notebook, state })}`;

export function createNotebookLists({ api, owner, isCurrent, onChange }: NotebookListsOptions) {
  const own = createOwnChanges<readonly Note[]>();
  const seen = new Map<string, SeenNotes>();
  let notebooks: readonly Notebook[] | null = null;

  const topics = createServerList<readonly Notebook[]>({
    api,
    owner,
    isCurrent,
    path: () => "notebooks",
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
        api,
        owner,
        isCurrent,
        own,
        path: () => path,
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
    /** Asks the server for a note that the list may not have: on a slow line that is an older copy. */
    async findNew(notebook: string, id: string): Promise<Note | undefined> {
      const reply = await api(pathOf(notebook, "active"), undefined, owner, { serverFirst: true });
      return readNotes(reply).find((note) => note.id === id);
    },
    /** Null while they are loading. */
    notebooks: () => notebooks,
    notesOf(notebook: string, state: NoteState): SeenNotes {
      const path = pathOf(notebook, state);
      return seen.get(path) ?? open(path);
    },
  };
}

export type NotebookLists = ReturnType<typeof createNotebookLists>;
