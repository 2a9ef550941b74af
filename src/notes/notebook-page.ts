import { showListFailure } from "../forms/list-failure";
import { elementOf } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { mountNoteList } from "./note-list";
import type { NoteOperation } from "./note-operation";
import { notesChanged, queuedNotes } from "./note-queue-controller";
import { isImportant, type Notebook } from "./note-records";
import type { NotebookLists } from "./notebook-lists";
import { type NoteView, notebookFrame, topicTab } from "./notebook-markup";

/** What somebody has chosen stays chosen as long as the app is open. */
export interface NotebookChoice {
  view: NoteView;
  onlyFavorites: boolean;
}

export interface NotebookPageOptions {
  owner: string;
  /** They outlive the screen, and call its `draw`. */
  lists: NotebookLists;
  choice: NotebookChoice;
  /** Where to begin. */
  topic: string | null;
  /** Otherwise "Важное" is meant, or else the first one. */
  isImportantMeant?: boolean;
  /** How far somebody had scrolled who comes back. */
  place: number;
}

const isWaiting = ({ status }: NoteOperation) => status === "pending";

/** The screen of the notebook. Brought up to date it keeps its place, the search and the focus. */
export function openNotebookPage(app: App, options: NotebookPageOptions) {
  const { owner, lists, choice, isImportantMeant } = options;
  let { topic, place } = options;
  const { main, notice } = app;
  const life = createLifetime();
  const root = elementOf(notebookFrame(choice.view, choice.onlyFavorites, app.hasScreen("calendar")));
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const [heading, tabs, viewField] = [part("h1"), part(".chat-filters"), part<HTMLSelectElement>("select")];
  const search = part<HTMLInputElement>("[type=search]");
  const isCurrent = () => !life.ended && root.isConnected && app.getOwner() === owner;
  let operations: readonly NoteOperation[] = [];

  main.replaceChildren(root);
  const list = mountNoteList({ root, scroller: main, life });
  draw();

  function drawTopics(notebooks: readonly Notebook[]): void {
    if (!notebooks.some(({ id }) => id === topic))
      topic = ((isImportantMeant && notebooks.find(isImportant)) || notebooks[0])?.id ?? null;
    const title = topic && isImportant({ id: topic }) ? "Важное" : "Блокнот";
    if (heading.textContent !== title) heading.textContent = title;
    patchList(
      tabs,
      notebooks,
      "data-topic",
      ({ id }) => id,
      (notebook) => topicTab(notebook, notebook.id === topic),
    );
    for (const tool of root.querySelectorAll<HTMLElement>(".of-topic")) tool.hidden = topic === null;
  }

  function draw(): void {
    const notebooks = lists.notebooks();
    if (notebooks) drawTopics(notebooks);
    const { view, onlyFavorites } = choice;
    const notes = topic ? lists.notesOf(topic, view).notes : notebooks && [];
    list.show({ topic: topic ?? "", view, notes, operations, onlyFavorites });
    if (!notes || !place) return;
    main.scrollTop = place;
    place = 0;
  }

  async function readOperations(): Promise<void> {
    operations = await queuedNotes.queue.read(owner);
    if (isCurrent()) draw();
  }

  async function readNotes(): Promise<void> {
    if (topic) await lists.notesOf(topic, choice.view).server.refresh();
  }

  async function readAll(): Promise<void> {
    const asked = topic;
    await Promise.all([lists.topics.refresh(), readOperations(), readNotes()]);
    // only now one knows where to begin
    if (topic !== asked) await readNotes();
  }

  /** The newest that the service has. Its failure is told in the place of the notes, as long as there are none. */
  async function refresh(read = readAll): Promise<void> {
    try {
      await read();
    } catch (error) {
      const hasNotes = topic !== null && lists.notesOf(topic, choice.view).notes !== null;
      if (hasNotes || !isCurrent()) throw error;
      showListFailure(list.giveWay(), error, () => {
        draw();
        void refresh();
      });
    }
  }

  /** Another topic, another view: seen at once as far as it is known. */
  async function turn(next: { topic?: string; view?: NoteView }): Promise<void> {
    const isOther = (next.topic ?? topic) !== topic || (next.view ?? choice.view) !== choice.view;
    if (isOther) {
      topic = next.topic ?? topic;
      choice.view = next.view ?? choice.view;
      viewField.value = choice.view;
      search.value = "";
      main.scrollTop = 0;
    }
    draw();
    await refresh(readNotes);
  }

  life.listen(viewField, "change", () =>
    turn({ view: viewField.value as NoteView }).catch((error: unknown) => notice(messageOf(error))),
  );
  // also what another window has done, and what has arrived by itself
  life.listen(window, notesChanged, async () => {
    const before = operations;
    await readOperations();
    const isStill = ({ operation }: NoteOperation) =>
      operations.some((one) => one.operation === operation && isWaiting(one));
    if (isCurrent() && before.some((one) => isWaiting(one) && !isStill(one))) await readNotes().catch(() => undefined);
  });

  return {
    ...{ owner, life, isCurrent, root, lists, list, choice, turn, draw },
    topic: () => topic,
    operations: () => operations,
    readOperations,
    refresh: () => refresh(),
  };
}

export type NotebookPage = ReturnType<typeof openNotebookPage>;
