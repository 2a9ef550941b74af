import { fill, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import type { Ticket } from "../kit/ticket";
import type { RouteOptions, State } from "./app";
import { createRouteStack } from "./route-stack";

/** A history entry of the app page. The fragment names the route; the conversation stands only here. */
export interface NavigationRecord {
  quilbaNavigation: 1;
  owner: string;
  route: string;
  chat: string | null;
}

export interface Screen {
  /** Draws into the screen area; a failure's message is shown there. */
  draw: () => void | Promise<void>;
  /** The head of the page that stands there while the screen loads. Others keep the old content meanwhile. */
  busyTitle?: string;
}

export interface RouterOptions {
  state: State;
  main: HTMLElement;
  bar: HTMLElement;
  screens: Record<string, Screen>;
  /** Draws every name that no screen has. */
  fallback: Screen;
  getOwner: () => string | null;
  /** Each may keep the user where he is by answering false. */
  departures: (() => Promise<boolean>)[];
  saveScreen: () => void;
  notice: (text: string) => void;
  history?: History;
  location?: Location;
}

interface Way extends RouteOptions {
  /** A step back neither adds to the way back nor moves the screen's scrolling place. */
  back?: boolean;
  /** The browser has already gone there by itself. */
  followed?: boolean;
  /** The conversation that a history entry names; absent leaves the selected one. */
  chat?: string | null;
}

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
  history = window.history,
  location = window.location,
}: RouterOptions) {
  const stack = createRouteStack(getOwner);
  let departure = 0;
  let routeGeneration = 0;

  /** Holds while this screen stays: same navigation, same account. */
  function takeTicket(): Ticket {
    const generation = routeGeneration;
    const owner = getOwner();
    return { isCurrent: () => generation === routeGeneration && owner === getOwner() };
  }

  /** True when nobody wants to stay and no later departure has begun. */
  async function depart(): Promise<boolean> {
    const ticket = ++departure;
    for (const leave of departures) if (!(await leave())) return false;
    return ticket === departure;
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
    fill(
      main,
      html`${head("Не удалось загрузить")}<p class="form-error error" role="alert">${messageOf(error, "Не удалось загрузить данные")}</p>
        <button id="retry" class="primary" type="button">Попробовать снова</button>`,
    );
    const retry = main.querySelector<HTMLButtonElement>("#retry");
    if (retry) retry.onclick = () => go(name);
  }

  async function go(name: string, { openList, back, followed, chat }: Way = {}): Promise<void> {
    if (!(await depart())) return;
    if (name !== "chats" || openList) state.chat = null;
    else if (chat !== undefined) state.chat = chat;
    state.group = null;
    const previous = state.route;
    const changed = previous !== name;
    const toTop = changed && name !== "chats" && !back && !followed;
    routeGeneration += 1;
    const ticket = takeTicket();
    if (followed) stack.moveTo(name, previous);
    else if (!back) stack.push(previous, name);
    state.route = name;
    if (toTop) main.scrollTop = 0;
    saveScreen();
    rememberNavigationHistory();
    markBar(name);
    const screen = screens[name] ?? fallback;
    if (changed && screen.busyTitle) {
      fill(
        main,
        html`<div aria-busy="true">${head(screen.busyTitle)}<p role="status">Загружаем сохранённые данные и проверяем связь…</p></div>`,
      );
    }
    try {
      await screen.draw();
      if (toTop && ticket.isCurrent()) main.scrollTop = 0;
    } catch (error) {
      if (ticket.isCurrent()) showFailure(name, error);
    }
  }

  function readRecord(): NavigationRecord | null {
    const record = history.state as Partial<NavigationRecord> | null;
    return record?.quilbaNavigation === 1 ? (record as NavigationRecord) : null;
  }

  function rememberNavigationHistory(): void {
    const owner = getOwner();
    if (!owner) return;
    const next: NavigationRecord = {
      quilbaNavigation: 1,
      owner,
      route: state.route,
      chat: state.route === "chats" ? state.chat : null,
    };
    const address = `${location.pathname}${location.search}#${next.route}`;
    const old = readRecord();
    const closesChat = old?.route === "chats" && next.route === "chats" && old.chat !== null && next.chat === null;
    if (old?.owner !== owner || closesChat) history.replaceState(next, "", address);
    else if (old.route !== next.route || old.chat !== next.chat) history.pushState(next, "", address);
  }

  /** The browser went to another entry: show it, and let the way back follow. */
  async function restore(): Promise<void> {
    const record = readRecord();
    if (!record || record.owner !== getOwner()) return reconcile();
    await go(record.route, { followed: true, openList: record.chat === null, chat: record.chat });
  }

  /** The address got another fragment. */
  async function reconcile(): Promise<void> {
    if (!getOwner()) return;
    const fragment = location.hash.slice(1);
    const target = /^[a-z-]{1,40}$/.test(fragment) ? fragment : "chats";
    if (target === state.route) return;
    await go(target, { followed: true });
  }

  async function quilbaBack(): Promise<void> {
    try {
      if (window.quilbaDismissKeyboard?.() || window.quilbaDismissDialog?.()) return;
      const chatBack = document.querySelector<HTMLElement>(".messenger.open #chatBack");
      if (chatBack?.onclick) await chatBack.onclick(new PointerEvent("click"));
      else await go(stack.pop(), { back: true });
    } catch (error) {
      notice(messageOf(error, "Не удалось вернуться. Повторите действие."));
    }
  }

  return {
    route: (name: string, options?: RouteOptions) => go(name, { openList: options?.openList === true }),
    hasScreen: (name: string) => name in screens,
    takeTicket,
    /** A conversation opens or closes: of overlapping departures only the newest acts. */
    depart,
    rememberNavigationHistory,
    quilbaBack,
    /** Follows the browser's own history and changes of the fragment. */
    bindHistory(events: EventTarget = window): void {
      let queued = false;
      const follow = () => {
        if (queued) return;
        queued = true;
        // one step fires both events
        queueMicrotask(() => {
          queued = false;
          restore().catch((error) => notice(messageOf(error, "Не удалось вернуться")));
        });
      };
      events.addEventListener("popstate", follow);
      events.addEventListener("hashchange", follow);
    },
  };
}
