import type { App, RouteOptions, State } from "../app/app";
import { fill, html } from "../kit/html";
import { createLifetime, during, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { head, loading } from "../kit/screen-parts";
import type { Ticket } from "../kit/ticket";
import { createNavigationHistory } from "./navigation-history";
import { isPartOpen } from "./open-part";
import { createRouteStack } from "./route-stack";
import { SectionMissing } from "./section";

export interface Screen {
  /**
   * Draws the screen into `main`; if it fails, the message is shown there. `life` ends when the user leaves the screen.
   * `isReturn` is true when he comes back to it and expects the old scroll position.
   */
  draw: (life: Lifetime, isReturn?: boolean) => void | Promise<void>;
  /** The title to show at once while the screen loads. Without it the old content stays for a moment. */
  busyTitle?: string;
  /** The next start of the app doesn't return to this screen. */
  isPassing?: true;
}

export interface RouterOptions {
  state: State;
  main: HTMLElement;
  bar: HTMLElement;
  screens: Record<string, Screen>;
  /** The screen for unknown routes. */
  fallback: string;
  getOwner: () => string | null;
  departures: App["departures"];
  saveScreen: () => void;
  notice: (text: string) => void;
}

interface Way extends Omit<RouteOptions, "chat"> {
  /** The user goes back: the route isn't remembered for the Back button, and the scroll position stays. */
  back?: boolean;
  /** The browser history is already at this entry. */
  followed?: boolean;
  /** The conversation of the history entry, or the forum; undefined keeps the open conversation. */
  chat?: string | null;
}

/** After this time a loading sign replaces the old screen, whose buttons no longer work. */
const patienceMs = 400;

/** Closes the keyboard or the topmost dialog, which the Back button does first. */
const dismissTop = () => Boolean(window.quilbaDismissKeyboard?.() || window.quilbaDismissDialog?.());

export function createRouter({
  state,
  main,
  bar,
  screens,
  fallback,
  getOwner,
  departures,
  saveScreen,
  notice,
}: RouterOptions) {
  const stack = createRouteStack(getOwner);
  const navigation = createNavigationHistory({ state, getOwner, dismissTop, go });
  const { rememberNavigationHistory, forumHere, follow, keepDialog } = navigation;
  let departure = 0;
  /** Whether the open forum was opened from another screen, to which Back returns. */
  let isForumFromElsewhere = false;
  let visit = createLifetime();

  /** The ticket is current until the user leaves the screen or the account changes. */
  function takeTicket(): Ticket {
    const here = visit;
    const owner = getOwner();
    return { isCurrent: () => !here.ended && owner === getOwner() };
  }

  /** Returns "stay" if the user wants to stay, and "late" if he has chosen another screen meanwhile. */
  async function askToLeave(): Promise<"leave" | "stay" | "late"> {
    const ticket = ++departure;
    for (const leave of departures) if (!(await leave())) return "stay";
    return ticket === departure ? "leave" : "late";
  }

  function beginVisit(): Lifetime {
    const left = visit;
    visit = createLifetime();
    try {
      left.end();
    } catch (error) {
      // a failed clean-up must not prevent the navigation
      reportError(error);
    }
    return visit;
  }

  function markBar(name: string): void {
    bar.dataset.screen = name;
    for (const button of bar.querySelectorAll<HTMLElement>("[data-route]")) {
      const selected = button.dataset.route === name;
      button.classList.toggle("selected", selected);
      if (selected) button.setAttribute("aria-current", "page");
      else button.removeAttribute("aria-current");
    }
  }

  function showFailure(name: string, error: unknown): void {
    const needsReload = error instanceof SectionMissing;
    fill(
      main,
      html`${head("Не удалось загрузить")}<p class="form-error error" role="alert">${messageOf(error, "Не удалось загрузить данные")}</p>
        <button id="retry" class="primary" type="button">${needsReload ? "Обновить страницу" : "Попробовать снова"}</button>`,
    );
    const again = () => go(name, { chat: state.group ?? undefined });
    const retry = main.querySelector<HTMLButtonElement>("#retry");
    if (retry) retry.onclick = () => (needsReload ? location.reload() : again());
    visit.listen(window, "quilba-online", again);
  }

  /** Shows a screen. Returns false if the user wants to stay on the old one. */
  async function go(name: string, { openList, back, followed, chat }: Way = {}): Promise<boolean> {
    const answer = await askToLeave();
    if (answer !== "leave") return answer === "late";
    if (name !== "chats" || openList) state.chat = null;
    else if (chat !== undefined) state.chat = chat;
    state.group = name === "groups" ? (chat ?? null) : null;
    const previous = state.route;
    const changed = previous !== name;
    isForumFromElsewhere = state.group !== null && (changed || isForumFromElsewhere);
    const toTop = changed && name !== "chats" && !back && !followed;
    const life = beginVisit();
    const ticket = takeTicket();
    // opening another conversation isn't a change of the screen
    if (changed && followed) stack.moveTo(name, previous);
    else if (changed && !back) stack.push(previous, name);
    state.route = name;
    if (toTop) main.scrollTop = 0;
    saveScreen();
    rememberNavigationHistory();
    markBar(name);
    const screen = screens[name] ?? screens[fallback];
    if (changed && screen?.busyTitle)
      fill(main, loading("Загружаем сохранённые данные и проверяем связь…", screen.busyTitle));
    const old = main.firstChild;
    const late = setTimeout(() => {
      if (!changed || !ticket.isCurrent() || main.firstChild !== old) return;
      // the words of the button that leads there
      const button = `[data-route="${CSS.escape(name)}"]`;
      const words = document.querySelector(`${button} :is(b, small), .header-menu ${button}`);
      fill(main, loading(undefined, words?.textContent));
    }, patienceMs);
    try {
      await during(life, () => screen?.draw(life, changed && !toTop));
      if (toTop && ticket.isCurrent()) main.scrollTop = 0;
    } catch (error) {
      if (ticket.isCurrent()) showFailure(name, error);
    } finally {
      clearTimeout(late);
    }
    return true;
  }

  async function quilbaBack(): Promise<void> {
    try {
      if (dismissTop()) return;
      const chatBack = document.querySelector<HTMLElement>(".messenger.open #chatBack");
      if (chatBack?.onclick) await chatBack.onclick(new PointerEvent("click"));
      // returns from a forum to the list of communities
      else if (state.group && !isForumFromElsewhere) await go(state.route, { back: true });
      else {
        const target = stack.pop();
        if (!(await go(target, { back: true }))) stack.push(target, state.route);
      }
    } catch (error) {
      notice(messageOf(error, "Не удалось вернуться. Повторите действие."));
    }
  }

  return {
    async route(name: string, options?: RouteOptions): Promise<void> {
      await go(name, { openList: options?.openList === true, chat: options?.chat });
    },
    hasScreen: (name: string) => name in screens,
    takeTicket,
    /** Asks before a conversation opens or closes. Returns true only for the newest of overlapping calls. */
    depart: async (): Promise<boolean> => (await askToLeave()) === "leave",
    rememberNavigationHistory,
    forumHere,
    quilbaBack,
    /** Makes the screens follow the browser's Back and Forward, and changes of the address. */
    bindHistory(events: EventTarget = window): void {
      const listener = () => {
        follow().catch((error) => notice(messageOf(error, "Не удалось вернуться")));
      };
      events.addEventListener("popstate", listener);
      events.addEventListener("hashchange", listener);
      // Each dialog takes the focus when it opens, and the menu is toggled. Browsers pass over entries that a page adds
      // before the first press.
      const keepOpen = ({ target }: Event) => {
        const isOver = (target instanceof Element && target.closest("dialog[open]") !== null) || isPartOpen();
        if (isOver && navigator.userActivation?.hasBeenActive !== false) keepDialog();
      };
      for (const event of ["focusin", "toggle"]) document.addEventListener(event, keepOpen, { capture: true });
    },
  };
}
