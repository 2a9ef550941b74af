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
import { createNotebookLists } from "./notebook-lists";
import { type NoteView, notebookFrame, topicTab } from "./notebook-markup";

/** What somebody has chosen stays chosen as long as the app is open. */
export interface NotebookChoice {
  view: NoteView;
  onlyFavorites: boolean;
}

export interface NotebookPageOptions {
  owner: string;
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
export function openNotebookPage(app: App, { owner, choice, topic, isImportantMeant, place }: NotebookPageOptions) {
  const { api, main, notice } = app;
  const life = createLifetime();
  const root = elementOf(notebookFrame(choice.view, choice.onlyFavorites, app.hasScreen("calendar")));
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const [heading, tabs, viewField] = [part("h1"), part(".chat-filters"), part<HTMLSelectElement>("select")];
  const isCurrent = () => !life.ended && root.isConnected && app.getOwner() === owner;
  const lists = createNotebookLists({ api, owner, isCurrent, onChange: draw });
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

  /** The notes of the topic; those of another one when it turns out that there is no such topic. */
  async function readNotes(): Promise<void> {
    const asked = topic;
    if (asked) await lists.notesOf(asked, choice.view).server.refresh();
  }

  async function read(): Promise<void> {
    const asked = topic;
    await Promise.all([lists.topics.refresh(), readOperations(), readNotes()]);
    if (topic !== asked) await readNotes();
  }

  /** The newest that the service has. Its failure is told in the place of the notes, as long as there are none. */
  async function refresh(): Promise<void> {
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
  async function turn(next: { topic?: string | null; view?: NoteView }): Promise<void> {
    if (next.topic) topic = next.topic;
    if (next.view) choice.view = next.view;
    viewField.value = choice.view;
    draw();
    await refresh();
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
    if (isCurrent() && before.some((one) => isWaiting(one) && !isStill(one))) await refresh().catch(() => undefined);
  });

  return {
    ...{ owner, life, isCurrent, root, lists, list, choice, refresh, turn, draw },
    topic: () => topic,
    operations: () => operations,
    readOperations,
  };
}

export type NotebookPage = ReturnType<typeof openNotebookPage>;
