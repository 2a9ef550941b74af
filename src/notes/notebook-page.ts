import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { elementOf } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { bindFileDownloads } from "../media/file-download";
import type { NoteState } from "../model/note-states";
import { mountNoteList } from "./note-list";
import type { NoteOperation } from "./note-operation";
import { queuedNotes } from "./note-queue-controller";
import { isImportant, type Notebook } from "./note-records";
import type { NotebookLists } from "./notebook-lists";
import { notebookFrame, topicTab } from "./notebook-markup";

/** The choices of the user. They hold as long as the app is open. */
export interface NotebookChoice {
  view: NoteState;
  onlyFavorites: boolean;
}

export interface NotebookPageOptions {
  owner: string;
  /** The lists outlive the screen, and call its `draw`. */
  lists: NotebookLists;
  choice: NotebookChoice;
  /** The topic to begin with. */
  topic: string | null;
  /** Begin with "Важное" instead, which may not exist yet. */
  isImportantMeant?: boolean;
  /** How far the user had scrolled, if he comes back. */
  place: number;
}

const isWaiting = ({ status }: NoteOperation) => status === "pending";

/** The screen of the notebook. Brought up to date it keeps its place, the search and the focus. */
export function openNotebookPage(app: App, options: NotebookPageOptions) {
  const { owner, lists, choice } = options;
  /** The topic to show as soon as the list has it. */
  let wanted = options.topic;
  let { place, isImportantMeant = false } = options;
  const { main, notice } = app;
  const life = createLifetime();
  const root = elementOf(notebookFrame(choice.view, app.hasScreen("calendar")));
  const part = partsOf(root);
  const [heading, tabs, viewField] = [part("h1"), part(".chat-filters"), part<HTMLSelectElement>("select")];
  const search = part<HTMLInputElement>("[type=search]");
  const isCurrent = () => !life.ended && root.isConnected && app.getOwner() === owner;
  let operations: readonly NoteOperation[] = [];
  let drawnTopic = topic();
  /** The topic whose tab was brought into sight. */
  let topicInSight: string | null = null;
  let turning: Promise<void> | undefined;

  bindFileDownloads(life, notice);
  main.replaceChildren(root);
  const list = mountNoteList({ root, scroller: main, life });
  draw();

  /** The topic that is shown: another one than the wanted, while the list is too old to have that. */
  function topic(): string | null {
    const notebooks = lists.notebooks();
    if (!notebooks || notebooks.some(({ id }) => id === wanted)) return wanted;
    return notebooks.find((notebook) => !isImportantMeant || isImportant(notebook))?.id ?? null;
  }

  function drawTopics(notebooks: readonly Notebook[], shown: string | null): void {
    const title = shown && isImportant({ id: shown }) ? "Важное" : "Блокнот";
    if (heading.textContent !== title) heading.textContent = title;
    const tab = (notebook: Notebook) => topicTab(notebook, notebook.id === shown);
    patchList(tabs, notebooks, "data-topic", ({ id }) => id, tab);
    for (const tool of root.querySelectorAll<HTMLElement>(".of-topic")) tool.hidden = shown === null;
    if (shown === topicInSight) return;
    topicInSight = shown;
    tabs.querySelector(".active")?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  function draw(): void {
    const notebooks = lists.notebooks();
    const shown = topic();
    if (notebooks) drawTopics(notebooks, shown);
    const { view, onlyFavorites } = choice;
    part("[data-note-action=favorites]").ariaPressed = String(onlyFavorites);
    const isUnderWay = !notebooks || isImportantMeant;
    const notes = shown ? lists.notesOf(shown, view).notes : isUnderWay ? null : [];
    list.show({ topic: shown ?? (notebooks ? "" : null), view, notes, operations, onlyFavorites });
    if (shown !== drawnTopic) {
      drawnTopic = shown;
      turning = refresh(readNotes);
      turning.catch(unheard);
    }
    if (!notes || !place) return;
    main.scrollTop = place;
    place = 0;
  }

  /** A delivered change stays on the screen until the list has it: an edit of the older row would be a conflict. */
  async function readOperations(): Promise<void> {
    const next = await queuedNotes.queue.read(owner);
    const stillWaits = ({ operation }: NoteOperation) =>
      next.some((one) => one.operation === operation && isWaiting(one));
    const arrived = operations.filter((one) => isWaiting(one) && !stillWaits(one));
    operations = [...arrived, ...next.filter(({ operation }) => !arrived.some((one) => one.operation === operation))];
    if (isCurrent()) draw();
    if (arrived.length === 0) return;
    await readNotes().catch(unheard);
    // the queue may have changed while the notes were read
    operations = await queuedNotes.queue.read(owner);
    if (isCurrent()) draw();
  }

  async function readNotes(): Promise<void> {
    const shown = topic();
    if (shown) await lists.notesOf(shown, choice.view).server.refresh();
  }

  async function readAll(): Promise<void> {
    await Promise.all([lists.topics.refresh(), readOperations(), readNotes()]);
    // the first list of topics has chosen one, whose notes are being read
    await turning;
  }

  /** Reads the newest from the service. A failure is shown in the place of the notes, as long as there are none. */
  async function refresh(read = readAll): Promise<void> {
    try {
      await read();
    } catch (error) {
      const shown = topic();
      const hasNotes = shown !== null && lists.notesOf(shown, choice.view).notes !== null;
      if (hasNotes || !isCurrent()) throw error;
      list.showFailure(error, refresh);
    }
  }

  /** Turns to another topic or view, and shows at once the notes that are known of it. */
  async function turn(next: { topic?: string; view?: NoteState }): Promise<void> {
    const shown = topic();
    isImportantMeant = false;
    wanted = next.topic ?? shown;
    if (wanted !== shown || (next.view ?? choice.view) !== choice.view) {
      search.value = "";
      main.scrollTop = 0;
    }
    choice.view = next.view ?? choice.view;
    viewField.value = choice.view;
    drawnTopic = wanted;
    draw();
    await refresh(readNotes);
  }

  life.listen(viewField, "change", () =>
    turn({ view: viewField.value as NoteState }).catch((error: unknown) => notice(messageOf(error))),
  );
  // the queue changes through other windows, too, and when a note is delivered
  life.listen(window, "quilba-notes-changed", readOperations);
  // notes of another device are read when the user comes back; if that fails, the older list stays
  life.listen(document, "visibilitychange", () => void (document.hidden || refresh().catch(unheard)));

  return {
    owner,
    life,
    isCurrent,
    root,
    lists,
    list,
    choice,
    turn,
    draw,
    topic,
    operations: () => operations,
    readOperations,
    refresh: () => refresh(),
  };
}

export type NotebookPage = ReturnType<typeof openNotebookPage>;
