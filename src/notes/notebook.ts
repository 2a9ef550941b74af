import { needOwner } from "../account/need-owner";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { createNotebookActions } from "./notebook-actions";
import { createNotebookLists, type NotebookLists } from "./notebook-lists";
import { type NotebookChoice, type NotebookPage, type NotebookPageOptions, openNotebookPage } from "./notebook-page";

type Beginning = Pick<NotebookPageOptions, "topic" | "isImportantMeant" | "place">;

/** The screen of the notebook, and the ways into it from other screens. */
export function openSection(app: App) {
  const { state, api, main, notice, route } = app;
  const { act, edit, makeImportant } = createNotebookActions(app);
  const choice: NotebookChoice = { view: "active", onlyFavorites: false };
  let page: NotebookPage | null = null;
  /** What was seen of whose notebook: whoever comes back needn't wait. */
  let seen: { owner: string; lists: NotebookLists } | null = null;
  /** Where it was left. */
  let left: Beginning | null = null;
  /** Where the next screen begins. */
  let wanted: Beginning | null = null;

  function listsOf(owner: string): NotebookLists {
    if (seen?.owner !== owner) {
      const isCurrent = () => page?.isCurrent() === true;
      seen = { owner, lists: createNotebookLists({ api, owner, isCurrent, onChange: () => page?.draw() }) };
    }
    return seen.lists;
  }

  function leave(): void {
    const standing = page;
    if (!standing?.isCurrent()) return;
    left = { topic: standing.topic(), place: main.scrollTop };
    // the router names the next screen right after it has ended this one
    queueMicrotask(() => state.route !== "notebook" && standing.life.end());
  }

  /** Opens the active notes, whatever was looked at last; null when somebody has gone on meanwhile. */
  async function openActive(beginning: Omit<Beginning, "place">): Promise<NotebookPage | null> {
    Object.assign(choice, { view: "active", onlyFavorites: false });
    page?.life.end();
    wanted = { ...beginning, place: 0 };
    await route("notebook");
    return page?.isCurrent() ? page : null;
  }

  return {
    screens: {
      async notebook(life: Lifetime, isReturn = false): Promise<void> {
        const owner = needOwner(app);
        life.own(leave);
        const stays = page?.isCurrent() && page.owner === owner;
        if (!stays) {
          page?.life.end();
          const beginning = wanted || (isReturn && left) || { topic: null, place: 0 };
          page = openNotebookPage(app, { owner, lists: listsOf(owner), choice, ...beginning });
        }
        wanted = null;
        // what stands there can still be read
        await page?.refresh().catch((error: unknown) => notice(messageOf(error)));
      },
    },
    actions: {
      async noteAction(action: string, button: HTMLButtonElement): Promise<void> {
        if (page?.isCurrent()) await act(page, action, button);
      },

      async important(): Promise<void> {
        const opened = await openActive({ topic: null, isImportantMeant: true });
        if (opened) await makeImportant(opened);
      },

      /** With `data-notebook`, the topic that it stands in. Without an id that topic alone. */
      async openNote(id: string, { dataset }: HTMLButtonElement): Promise<void> {
        const notebook = dataset.notebook ?? "";
        const opened = await openActive({ topic: notebook });
        if (!id) return;
        const note = opened?.list.find(id) ?? (await opened?.lists.findNew(notebook, id).catch(() => undefined));
        if (opened?.isCurrent() && note) edit(opened, note);
      },
    },
  };
}
