import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createStandingScreens } from "../forms/standing-screens";
import { unheard } from "../kit/faults";
import { createNotebookActions } from "./notebook-actions";
import { createNotebookLists, type NotebookLists } from "./notebook-lists";
import { type NotebookChoice, type NotebookPage, type NotebookPageOptions, openNotebookPage } from "./notebook-page";

type Beginning = Pick<NotebookPageOptions, "topic" | "isImportantMeant" | "place">;

/** The screen of the notebook, and the ways into it from other screens. */
export function openSection(app: App) {
  const { act, edit, makeImportant } = createNotebookActions(app);
  const choice: NotebookChoice = { view: "active", onlyFavorites: false };
  /** The lists of the last account: a user who comes back needn't wait. */
  let seen: { owner: string; lists: NotebookLists } | null = null;
  /** The beginning of the next screen, if an action has chosen it. */
  let wanted: Beginning | null = null;

  const pages = createStandingScreens(app, {
    open(left?: Beginning) {
      const owner = needOwner(app);
      const beginning = wanted ?? left ?? { topic: null, place: 0 };
      wanted = null;
      return openNotebookPage(app, { owner, lists: listsOf(owner), choice, ...beginning });
    },
    placeOf: (page): Beginning => ({ topic: page.topic(), place: app.main.scrollTop }),
  });

  function listsOf(owner: string): NotebookLists {
    if (seen?.owner !== owner) {
      const isCurrent = () => pages.current() !== null;
      const onChange = () => pages.current()?.draw();
      seen = { owner, lists: createNotebookLists({ api: app.api, owner, isCurrent, onChange }) };
    }
    return seen.lists;
  }

  /** Opens the active notes, whatever was looked at last; null when somebody has gone on meanwhile. */
  async function openActive(beginning: Omit<Beginning, "place">): Promise<NotebookPage | null> {
    Object.assign(choice, { view: "active", onlyFavorites: false });
    pages.current()?.life.end();
    wanted = { ...beginning, place: 0 };
    await app.route("notebook");
    return pages.current();
  }

  return {
    screens: { notebook: pages.screen("notebook") },
    actions: {
      async noteAction(action: string, button: HTMLButtonElement): Promise<void> {
        const page = pages.current();
        if (page) await act(page, action, button);
      },

      async important(): Promise<void> {
        const opened = await openActive({ topic: null, isImportantMeant: true });
        if (opened) await makeImportant(opened);
      },

      /** Opens a note in its topic, which `data-notebook` names. Without an id it opens the topic. */
      async openNote(id: string, { dataset }: HTMLButtonElement): Promise<void> {
        const notebook = dataset.notebook ?? "";
        const opened = await openActive({ topic: notebook });
        if (!id) return;
        const note = opened?.list.find(id) ?? (await opened?.lists.findNew(notebook, id).catch(unheard));
        if (opened?.isCurrent() && note) edit(opened, note);
      },
    },
  };
}
