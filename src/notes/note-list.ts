import { showListFailure } from "../forms/list-failure";
import { mountNearCards } from "../forms/near-cards";
import { fill, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { createTextSearch, foldText } from "../kit/search-text";
import { serverNow } from "../kit/server-time";
import { offerUnseenPhoto } from "../media/message-media";
import type { NoteState } from "../model/note-states";
import type { NoteOperation } from "./note-operation";
import type { Note } from "./note-records";
import { loadingNotes, noNotes, noTopics, noteCard, unsentCard, unsentHead } from "./notebook-markup";
import { unsentIn, withDelivered } from "./shown-notes";

/** The lower part of the notebook: the unsent changes, and the notes of a topic that the search finds. */

export interface NoteListOptions {
  /** The whole screen. */
  root: HTMLElement;
  scroller: HTMLElement;
  life: Lifetime;
}

export interface ShownTopic {
  /** Empty when there is none; null while the topics are loading. */
  topic: string | null;
  view: NoteState;
  /** The notes of the server; null while they are loading. */
  notes: readonly Note[] | null;
  /** The unsent changes of all topics. */
  operations: readonly NoteOperation[];
  onlyFavorites: boolean;
}

/** Stands for a failure, which stays in the place of the cards until there are some. */
const failure = html``;

export function mountNoteList({ root, scroller, life }: NoteListOptions) {
  const part = partsOf(root);
  const [unsent, rest] = [part(".unsent"), part(".no-notes")];
  const search = part<HTMLInputElement>("[type=search]");
  /** The texts as they are searched, folded once for each note: a search goes through thousands of them at every key. */
  const foldedTexts = new WeakMap<Note, string>();
  let shown: ShownTopic | undefined;
  /** The notes of the server, with the changes that this device has delivered since. */
  let notes: readonly Note[] = [];
  let told: Markup | undefined;
  let timer = 0;

  const cards = mountNearCards<Note>({
    root: part(".notes"),
    scroller,
    life,
    attribute: "data-note",
    blockName: "note-block",
    key: ({ id }) => id,
    card: (note) => noteCard(note, shown?.view ?? "active", serverNow()),
  });
  life.listen(root, "error", offerUnseenPhoto, { capture: true });
  life.listen(search, "input", () => drawNotes({ isOther: true }));
  // so that the first key needn't wait for it
  life.listen(search, "focus", () => void notes.map(foldedTextOf));
  life.own(() => clearTimeout(timer));

  function foldedTextOf(note: Note): string {
    const text = foldedTexts.get(note) ?? foldText(note.body);
    foldedTexts.set(note, text);
    return text;
  }

  function drawUnsent({ topic, operations }: ShownTopic, isFound: (text: string) => boolean): void {
    const waiting = unsentIn(topic, operations, notes).filter(({ body: { body } }) => isFound(foldText(body)));
    if (waiting.length === 0) return void unsent.replaceChildren();
    if (!unsent.firstChild) fill(unsent, unsentHead);
    patchList(unsent.lastElementChild as Element, waiting, "data-operation", ({ operation }) => operation, unsentCard);
  }

  /** Shows a text in the place of the cards. */
  function showInstead(markup: Markup | undefined): void {
    if (markup === told) return;
    told = markup;
    if (markup) fill(rest, markup);
    else rest.replaceChildren();
  }

  /** Draws the notes again when the next date is reached: its mark changes. */
  function waitForDates(): void {
    clearTimeout(timer);
    const now = serverNow();
    const next = Math.min(
      ...notes.map(({ due_at: due }) => (due !== null && due > now ? due : Number.POSITIVE_INFINITY)),
    );
    // a timer can't wait longer than 24 days
    if (next - now < 86_400_000) timer = window.setTimeout(drawNotes, next - now);
  }

  function drawNotes(change?: { isOther: boolean }): void {
    if (!shown || life.ended) return;
    const isFound = createTextSearch(search.value);
    const { onlyFavorites } = shown;
    drawUnsent(shown, isFound);
    const found = notes.filter((note) => (!onlyFavorites || note.pinned) && isFound(foldedTextOf(note)));
    cards.set(found, change);
    if (!shown.notes && told === failure) return;
    if (!shown.notes) showInstead(loadingNotes);
    else if (found.length > 0) showInstead(undefined);
    else showInstead(shown.topic ? noNotes : noTopics);
  }

  return {
    show(next: ShownTopic): void {
      // the failure was that of the topic before
      if (next.topic !== shown?.topic || next.view !== shown.view) showInstead(loadingNotes);
      shown = next;
      notes = withDelivered(next.notes ?? [], next.operations);
      drawNotes();
      waitForDates();
    },

    /** The note as it is shown, with the changes that this device has delivered. */
    find: (id: string): Note | undefined => notes.find((note) => note.id === id),

    /** Says in the place of the cards why there are none. */
    showFailure(error: unknown, again: () => void): void {
      told = failure;
      showListFailure(rest, error, () => {
        showInstead(loadingNotes);
        again();
      });
    },
  };
}
