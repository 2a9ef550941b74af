import { reportFault } from "./faults";
import { isRecord } from "./records";

/** The screen that an account had open last on this device, without its content. */
export interface SavedScreen {
  route: string;
  chat: string | null;
}

export interface ScreenResumeOptions {
  storage?: Pick<Storage, "getItem" | "setItem">;
  getOwner: () => string | null;
  getScreen: () => SavedScreen;
  /** The routes that the app may open again at its next start. */
  routes: ReadonlySet<string>;
}

const conversation = (value: unknown): string | null =>
  typeof value === "string" && value.length >= 1 && value.length <= 200 ? value : null;

const keyOf = (owner: string) => `quilba-screen-${owner}`;

export function createScreenResume({ storage, getOwner, getScreen, routes }: ScreenResumeOptions) {
  const place = () => storage ?? localStorage;

  function readSaved(owner: string): SavedScreen | null {
    try {
      const saved: unknown = JSON.parse(place().getItem(keyOf(owner)) ?? "null");
      if (!isRecord(saved) || typeof saved.route !== "string" || !routes.has(saved.route)) return null;
      return { route: saved.route, chat: conversation(saved.chat) };
    } catch (error) {
      reportFault(error);
      return null;
    }
  }

  return {
    save(): boolean {
      const owner = getOwner();
      if (!owner) return false;
      const screen = getScreen();
      const route = routes.has(screen.route) ? screen.route : "chats";
      const chat = screen.route === "chats" ? conversation(screen.chat) : null;
      try {
        place().setItem(keyOf(owner), JSON.stringify({ route, chat }));
        return true;
      } catch (error) {
        reportFault(error);
        return false;
      }
    },

    /** `explicit` replaces the saved route. A saved conversation opens only on the route of the chat list. */
    read(explicit = "", { resumeSameRoute = false } = {}): SavedScreen {
      const owner = getOwner();
      const requested = owner && routes.has(explicit) ? explicit : "";
      const saved = owner ? readSaved(owner) : null;
      const route = requested || saved?.route || "chats";
      const mayResume = !requested || (resumeSameRoute && requested === saved?.route);
      const chat = mayResume && route === "chats" && saved?.route === "chats" ? saved.chat : null;
      return { route, chat };
    },
  };
}

/** Saves the screen whenever the page is hidden, because a phone may end it then. */
export function bindScreenLifecycle({
  document,
  events,
  save,
}: {
  document: Document;
  events: EventTarget;
  save: () => void;
}): () => void {
  const hide = () => {
    if (document.visibilityState === "hidden") save();
  };
  document.addEventListener("visibilitychange", hide);
  events.addEventListener("pagehide", save);
  return () => {
    document.removeEventListener("visibilitychange", hide);
    events.removeEventListener("pagehide", save);
  };
}
