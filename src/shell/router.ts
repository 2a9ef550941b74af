import type { App, RouteOptions, State } from "../app/app";
import { fill, html } from "../kit/html";
import { createLifetime, during, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { head, loading } from "../kit/screen-parts";
import type { Ticket } from "../kit/ticket";
import { createNavigationHistory } from "./navigation-history";
import { createRouteStack } from "./route-stack";
import { SectionMissing } from "./section";

export interface Screen {
  /**
   * Draws into the screen area; a failure's message is shown there. What it opens ends with `life`: the user goes on.
   * `isReturn`: he has gone back to it, and looks for his place.
   */
  draw: (life: Lifetime, isReturn?: boolean) => void | Promise<void>;
  /** The head of the page that stands there while the screen loads. Others keep the old content for a moment. */
  busyTitle?: string;
  /** The app doesn't open with it by itself. */
  isPassing?: true;
}

export interface RouterOptions {
  state: State;
  main: HTMLElement;
  bar: HTMLElement;
  screens: Record<string, Screen>;
  /** The route whose screen draws every name that no screen has. */
  fallback: string;
  getOwner: () => string | null;
  departures: App["departures"];
  saveScreen: () => void;
  notice: (text: string) => void;
}

interface Way extends Omit<RouteOptions, "chat"> {
  /** A step back neither adds to the way back nor moves the screen's scrolling place. */
  back?: boolean;
  /** The browser has already gone there by itself. */
  followed?: boolean;
  /** The conversation that a history entry names; absent leaves the selected one. */
  chat?: string | null;
}

/** So long the content of the screen before may stay: nothing on it works any more. */
const patienceMs = 400;

/** Back closes first what lies over the screen. */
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
  const { rememberNavigationHistory, forumHere, follow } = createNavigationHistory({ state, getOwner, dismissTop, go });
  let departure = 0;
  let visit = createLifetime();

  /** Holds while this screen stays: same navigation, same account. */
  function takeTicket(): Ticket {
    const here = visit;
    const owner = getOwner();
    return { isCurrent: () => !here.ended && owner === getOwner() };
  }

  /** "stay" when somebody wants to, "late" when another departure has begun meanwhile. */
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
      // what failed to close must not keep the user where he is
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
    const retry = main.querySelector<HTMLButtonElement>("#retry");
    if (retry) retry.onclick = () => (needsReload ? location.reload() : go(name));
  }

  /** Answers false when somebody wanted to stay. */
  async function go(name: string, { openList, back, followed, chat }: Way = {}): Promise<boolean> {
    const answer = await askToLeave();
    if (answer !== "leave") return answer === "late";
    if (name !== "chats" || openList) state.chat = null;
    else if (chat !== undefined) state.chat = chat;
    state.group = name === "groups" ? (chat ?? null) : null;
    const previous = state.route;
    const changed = previous !== name;
    const toTop = changed && name !== "chats" && !back && !followed;
    const life = beginVisit();
    const ticket = takeTicket();
    // a step from one conversation to another stays on its screen
    if (changed && followed) stack.moveTo(name, previous);
    else if (changed && !back) stack.push(previous, name);
    state.route = name;
    if (toTop) main.scrollTop = 0;
    saveScreen();
    rememberNavigationHistory();
    markBar(name);
    const screen = screens[name] ?? screens[fallback];
    if (changed && screen?.busyTitle) {
      fill(
        main,
        html`<div aria-busy="true">${head(screen.busyTitle)}<p role="status">Загружаем сохранённые данные и проверяем связь…</p></div>`,
      );
    }
    const old = main.firstChild;
    const late = setTimeout(() => {
      if (changed && ticket.isCurrent() && main.firstChild === old) fill(main, loading());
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
      // from a forum to all communities
      else if (state.group) await go(state.route, { back: true });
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
    /** A conversation opens or closes: of overlapping departures only the newest acts. */
    depart: async (): Promise<boolean> => (await askToLeave()) === "leave",
    rememberNavigationHistory,
    forumHere,
    quilbaBack,
    /** Follows the browser's own history and changes of the fragment. */
    bindHistory(events: EventTarget = window): void {
      const listener = () => {
        follow().catch((error) => notice(messageOf(error, "Не удалось вернуться")));
      };
      events.addEventListener("popstate", listener);
      events.addEventListener("hashchange", listener);
    },
  };
}
