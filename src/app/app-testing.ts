import type { App, State } from "./app";

/** Somebody looks at his chats. */
export const testState = (account: string, more: Partial<State> = {}): State => ({
  me: { id: account, profile: null },
  route: "chats",
  chat: null,
  group: null,
  chats: [],
  messages: [],
  busy: false,
  ...more,
});

/** The app as a single screen sees it in a test: what the test doesn't give answers nothing. */
export function testApp({ state = {} as State, ...given }: Partial<App>): App {
  return {
    state,
    api: async () => undefined,
    route: async () => undefined,
    notice: () => undefined,
    modal: () => document.createElement("dialog"),
    getOwner: () => state.me?.id ?? null,
    takeTicket: () => ({ isCurrent: () => true }),
    departures: [],
    main: document.createElement("main"),
    hasScreen: () => true,
    queue: { enqueue: () => Promise.reject(new Error("no queue")), sendNow: () => undefined },
    press: async () => undefined,
    ...given,
  };
}
