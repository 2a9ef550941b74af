import type { State } from "../app/app";

/** The state of a browser history entry. The address contains only the route, not the conversation. */
export interface NavigationRecord {
  quilbaNavigation: 1;
  owner: string;
  route: string;
  /** The id of the open conversation, or of the open forum. */
  chat: string | null;
  /** The number of the entry. A comparison shows whether the user went back or forward, and how far. */
  step: number;
}

export interface NavigationHistoryOptions {
  state: Pick<State, "route" | "chat" | "group">;
  getOwner: () => string | null;
  /** Closes the topmost dialog or keyboard. Returns false when there is none. */
  dismissTop: () => boolean;
  /** Shows the screen of the current history entry. Returns false if the user wants to stay. */
  go: (route: string, way: { followed: true; openList?: boolean; chat?: string | null }) => Promise<boolean>;
  history?: History;
  location?: Location;
}

/** Keeps the browser history and the screens in step, so that the browser's Back and Forward work. */
export function createNavigationHistory({
  state,
  getOwner,
  dismissTop,
  go,
  history = window.history,
  location = window.location,
}: NavigationHistoryOptions) {
  /** The number of the history entry that is on the screen. */
  let shownStep = -1;
  /** The entry that the browser has moved to, until its screen is shown or the user stays. */
  let landing: string | null = null;

  function readRecord(): NavigationRecord | null {
    const record = history.state as Partial<NavigationRecord> | null;
    return record?.quilbaNavigation === 1 && typeof record.step === "number" ? (record as NavigationRecord) : null;
  }

  const shownChat = () => (state.route === "chats" ? state.chat : state.group);
  const isShown = (record: NavigationRecord | null) => record?.route === state.route && record.chat === shownChat();

  function rememberNavigationHistory(): void {
    const owner = getOwner();
    if (!owner) return;
    const { route } = state;
    const chat = shownChat();
    const here = readRecord();
    const isSame = isShown(here);
    const closesChat = here?.route === route && here.chat !== null && chat === null;
    const isNew = here?.owner === owner && !isSame && !closesChat;
    // an entry without a record comes from a link or a typed address, and follows the shown one
    shownStep = (here?.step ?? shownStep + 1) + (isNew ? 1 : 0);
    landing = null;
    if (here?.owner === owner && isSame) return;
    const next: NavigationRecord = { quilbaNavigation: 1, owner, route, chat, step: shownStep };
    const address = `${location.pathname}${location.search}#${route}`;
    if (isNew) history.pushState(next, "", address);
    else history.replaceState(next, "", address);
  }

  /** Returns to the entry of the shown screen, when the user stays there. */
  const putBack = (record: NavigationRecord | null) => history.go(record ? shownStep - record.step : -1);

  /** Shows the screen that the address names, for entries without a record. */
  async function reconcile(): Promise<boolean> {
    if (!getOwner()) return true;
    const fragment = location.hash.slice(1);
    const target = /^[a-z-]{1,40}$/.test(fragment) ? fragment : "chats";
    if (target !== state.route) return go(target, { followed: true });
    rememberNavigationHistory();
    return true;
  }

  return {
    rememberNavigationHistory,

    /**
     * To be called when a dialog is open. Back from the first entry would leave the page, and the dialog with it: an
     * equal entry on top of it lets `follow` close the dialog instead.
     */
    keepDialog(): void {
      const here = readRecord();
      // on the way back to the shown entry, a question may open over the first one
      if (shownStep !== 0 || here?.step !== 0 || here.owner !== getOwner() || !isShown(here)) return;
      shownStep = 1;
      history.pushState({ ...here, step: shownStep } satisfies NavigationRecord, "");
    },

    /** The id of the forum that was open before the page was reloaded. */
    forumHere(): string | undefined {
      const record = readRecord();
      return record?.owner === getOwner() && record.route === "groups" ? (record.chat ?? undefined) : undefined;
    },

    /** Shows the entry that the browser has moved to. */
    async follow(): Promise<void> {
      const record = readRecord();
      const before = landing;
      landing = record?.step === shownStep ? null : `${record?.step}${location.hash}`;
      // one step fires both `popstate` and `hashchange`
      if (landing === null || landing === before) return;
      if (record && dismissTop()) return putBack(record);
      const isOwn = record !== null && record.owner === getOwner();
      // closing a conversation leaves two equal entries: skips the second one
      if (isOwn && isShown(record)) {
        const way = record.step - shownStep;
        shownStep = record.step;
        return history.go(Math.sign(way));
      }
      const hasLeft = isOwn
        ? await go(record.route, { followed: true, openList: record.chat === null, chat: record.chat })
        : await reconcile();
      if (!hasLeft) putBack(record);
    },
  };
}
