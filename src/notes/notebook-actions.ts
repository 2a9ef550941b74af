import type { App } from "../app/app";
import { ask, wordsOf } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { isRecord, messageOf, statusOf, textOf } from "../kit/records";
import { failPlainly } from "../kit/request-json";
import type { NoteState } from "../model/note-states";
import { openNoteEditor } from "./note-editor";
import { queuedNotes } from "./note-queue-controller";
import { isImportant, type Note, type Notebook } from "./note-records";
import type { NotebookPage } from "./notebook-page";
import { openChangeOf } from "./shown-notes";
import { createTopic, renameTopic } from "./topic-form";

/** The actions behind the buttons of the notebook. */

const withTopic = (all: readonly Notebook[], topic: Notebook): readonly Notebook[] =>
  all.some(({ id }) => id === topic.id) ? all.map((one) => (one.id === topic.id ? topic : one)) : [...all, topic];

export function createNotebookActions(app: App) {
  const { api, notice } = app;

  /**
   * Gives a note once none of its changes waits any more: the next change would be a conflict with that. Null: the note
   * isn't there any more.
   */
  async function findSettled(page: NotebookPage, id: string): Promise<Note | null> {
    if (openChangeOf(id, page.operations())?.status === "pending") {
      await queuedNotes.sync(page.owner).catch(unheard);
      await page.readOperations();
    }
    if (openChangeOf(id, page.operations()))
      throw new Error("Сначала завершите или проверьте прежнее изменение этой заметки.");
    return (page.isCurrent() && page.list.find(id)) || null;
  }

  /** Shows a change at once, and takes it back when it is refused. `apply` gives null for a note that leaves the list. */
  async function changeNote(
    page: NotebookPage,
    note: Note,
    apply: (next: Note) => Note | null,
    body: Record<string, unknown>,
  ): Promise<void> {
    const next = { ...note, revision: note.revision + 1 };
    const { server } = page.lists.notesOf(note.notebook, page.choice.view);
    const refresh = () => void server.refresh().catch(unheard);
    try {
      await server.change(
        (notes) =>
          notes.flatMap((one) => (one.id === note.id && one.revision < next.revision ? (apply(next) ?? []) : one)),
        () => api("notes", { id: note.id, revision: note.revision, ...body }, page.owner),
      );
    } catch (error) {
      // another device has changed the note: the next press is based on that
      if (statusOf(error) === 409) refresh();
      throw error;
    }
    refresh();
  }

  async function toggleFavorite(page: NotebookPage, id: string): Promise<void> {
    const note = await findSettled(page, id);
    if (!note) return;
    const { notebook, body, due_at, pinned } = note;
    const fields = { notebook, body, due_at, pinned: !pinned };
    await changeNote(page, note, (next) => ({ ...next, pinned: !pinned }), fields);
  }

  async function moveNote(page: NotebookPage, button: HTMLElement, state: NoteState): Promise<void> {
    const id = noteOf(button);
    const question = {
      title: "Переместить запись в корзину?",
      about: wordsOf(button),
      text: "Её можно будет восстановить.",
      yes: "В корзину",
    };
    if (state === "trash" && !(await ask(question))) return;
    const note = await findSettled(page, id);
    if (note) await changeNote(page, note, () => null, { action: "state", state });
  }

  function edit(page: NotebookPage, note: Note | null): void {
    const topic = page.topic();
    if (!topic) return;
    openNoteEditor({
      app,
      note,
      topic,
      owner: page.owner,
      notebooks: page.lists.notebooks() ?? [],
      queue: queuedNotes,
      onQueued(chosen) {
        // the screen draws a delivered note when the queue reports it
        queuedNotes.sync(page.owner).catch(unheard);
        if (!page.isCurrent()) return;
        // a new note stands in no archive, and is nobody's favourite yet
        if (!note) page.choice.onlyFavorites = false;
        const view = note ? page.choice.view : "active";
        // the note is safe, and the user was told so: a failure to read the list would only confuse him
        page.turn({ topic: chosen, view }).catch(unheard);
      },
    });
  }

  /** Saves a topic. A new one gets its id from the service. */
  async function writeTopic(
    page: NotebookPage,
    { id, title }: Notebook,
    request: Record<string, unknown>,
  ): Promise<Notebook> {
    const reply = await api("notebooks", request, page.owner);
    const saved = { id: (isRecord(reply) && textOf(reply.id)) || id, title };
    // a list that was asked for before the save is without this topic
    await page.lists.topics.change(
      (all) => withTopic(all, saved),
      async () => undefined,
    );
    // renews the device's copy of the list, which is all that there is without a network
    page.lists.topics.refresh().catch(unheard);
    return saved;
  }

  async function saveTopic(page: NotebookPage, topic: Notebook, request: Record<string, unknown>): Promise<void> {
    const saved = await writeTopic(page, topic, request);
    if (page.isCurrent()) page.turn({ topic: saved.id }).catch((error: unknown) => notice(messageOf(error)));
  }

  const noteOf = (button: HTMLElement) => button.closest<HTMLElement>("[data-note]")?.dataset.note ?? "";
  const operationOf = (button: HTMLElement) => button.closest<HTMLElement>("[data-operation]")?.dataset.operation ?? "";

  const actions: Record<string, (page: NotebookPage, button: HTMLButtonElement) => void | Promise<void>> = {
    topic: (page, { dataset }) => page.turn({ topic: dataset.topic }),
    "new-topic": (page) =>
      createTopic({
        app,
        owner: page.owner,
        save: ({ title, requestId }) => saveTopic(page, { id: "", title }, { title, requestId }),
      }),
    "rename-topic"(page) {
      const topic = page.lists.notebooks()?.find(({ id }) => id === page.topic());
      if (topic)
        renameTopic({
          app,
          owner: page.owner,
          topic,
          save: (renamed) => saveTopic(page, renamed, { ...renamed }).catch(failPlainly),
        });
    },
    favorites(page) {
      page.choice.onlyFavorites = !page.choice.onlyFavorites;
      page.draw();
    },
    search: (page) => page.root.querySelector<HTMLElement>("[type=search]")?.focus(),
    "new-note": (page) => edit(page, null),
    async edit(page, button) {
      const note = await findSettled(page, noteOf(button));
      if (note) edit(page, note);
    },
    favorite: (page, button) => toggleFavorite(page, noteOf(button)),
    active: (page, button) => moveNote(page, button, "active"),
    archive: (page, button) => moveNote(page, button, "archive"),
    trash: (page, button) => moveNote(page, button, "trash"),
    async send(page) {
      await queuedNotes.sync(page.owner);
    },
    async copy(page, button) {
      await queuedNotes.queue.copyConflict(page.owner, operationOf(button));
      await page.readOperations();
      if (page.isCurrent()) notice("Отдельная копия сохранена в очереди. Серверная версия не изменена.");
      queuedNotes.sync(page.owner).catch(unheard);
    },
    async dismiss(page, button) {
      const isMeant = await ask({
        title: "Убрать изменение?",
        about: wordsOf(button),
        text: "Его текст удалится с этого устройства.",
        yes: "Убрать",
        isHarmful: true,
      });
      if (!isMeant) return;
      await queuedNotes.queue.dismiss(page.owner, operationOf(button));
      await page.readOperations();
    },
  };

  return {
    async act(page: NotebookPage, action: string, button: HTMLButtonElement): Promise<void> {
      try {
        await actions[action]?.(page, button);
      } catch (error) {
        failPlainly(error);
      }
    },
    edit,

    /** Makes the topic "Важное" at its first use. The page shows it, unless another topic was chosen meanwhile. */
    async makeImportant(page: NotebookPage): Promise<void> {
      if (page.lists.notebooks()?.some(isImportant)) return;
      try {
        await writeTopic(page, { id: "", title: "Важное" }, { system: "important" });
      } catch (error) {
        // the other topics can be shown all the same
        if (page.lists.notebooks()) await page.turn({}).catch(unheard);
        failPlainly(error);
      }
    },
  };
}
