import type { App, State } from "./app";

/** The state of a signed-in user who looks at the chat list. */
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

/** An `App` for the test of one screen. Services that the test doesn't pass do nothing. */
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
