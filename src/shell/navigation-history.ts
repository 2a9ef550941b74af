import type { State } from "../app/app";

/** A history entry of the app page. The fragment names the route; the conversation stands only here. */
export interface NavigationRecord {
  quilbaNavigation: 1;
  owner: string;
  route: string;
  /** The conversation, or the forum among the communities. */
  chat: string | null;
  /** Its place among the entries of the app: tells Back from Forward, and how far. */
  step: number;
}

export interface NavigationHistoryOptions {
  state: Pick<State, "route" | "chat" | "group">;
  getOwner: () => string | null;
  /** Closes what lies over the screen; false when nothing does. */
  dismissTop: () => boolean;
  /** Shows the screen of an entry that the browser has gone to; false when somebody wanted to stay. */
  go: (route: string, way: { followed: true; openList?: boolean; chat?: string | null }) => Promise<boolean>;
  history?: History;
  location?: Location;
}

/** The browser's own Back and Forward: they follow the screens, and the screens follow them. */
export function createNavigationHistory({
  state,
  getOwner,
  dismissTop,
  go,
  history = window.history,
  location = window.location,
}: NavigationHistoryOptions) {
  /** The entry of what is on the screen. */
  let shownStep = -1;
  /** Another one that the browser has gone to by itself, until it is shown or left again. */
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
    // an entry without a record was made by a new fragment: it follows the one that was shown
    shownStep = (here?.step ?? shownStep + 1) + (isNew ? 1 : 0);
    landing = null;
    if (here?.owner === owner && isSame) return;
    const next: NavigationRecord = { quilbaNavigation: 1, owner, route, chat, step: shownStep };
    const address = `${location.pathname}${location.search}#${route}`;
    if (isNew) history.pushState(next, "", address);
    else history.replaceState(next, "", address);
  }

  /** Whoever stays gets his own entry back. */
  const putBack = (record: NavigationRecord | null) => history.go(record ? shownStep - record.step : -1);

  /** The address got another fragment. */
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

    /** The forum that the page was just loaded anew in. */
    forumHere(): string | undefined {
      const record = readRecord();
      return record?.owner === getOwner() && record.route === "groups" ? (record.chat ?? undefined) : undefined;
    },

    /** The browser went to another entry. */
    async follow(): Promise<void> {
      const record = readRecord();
      const before = landing;
      landing = record?.step === shownStep ? null : `${record?.step}${location.hash}`;
      // one step fires two events
      if (landing === null || landing === before) return;
      if (record && dismissTop()) return putBack(record);
      const isOwn = record !== null && record.owner === getOwner();
      // a conversation that was closed has left an entry like the one before it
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
