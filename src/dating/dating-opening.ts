import type { App } from "../app/app";
import { createFormRun, type FormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { askBeforeLeaving } from "../kit/ask-before-leaving";
import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { failureText, readFailed } from "../kit/request-json";
import { createTickets, type Ticket } from "../kit/ticket";
import type { DatingFields } from "../model/dating-fields";
import { bindSearch, filterForm } from "../territory/search-form";
import { readFilter } from "../territory/search-preferences";
import { createDraftCopy, type DraftCopy, isRefusal } from "./dating-draft-copy";
import type { DatingDraftRead, DatingDraftStore, RetainedEntry } from "./dating-draft-records";
import { enter } from "./dating-entering";
import { showUnlock } from "./dating-unlock";

/**
 * One opening of the dating section, from the check of the access until it is left, opened anew or belongs to another
 * account. All its screens share this record; nothing of it outlives the opening.
 */
export interface DatingOpening {
  readonly app: App;
  readonly owner: string;
  readonly life: Lifetime;
  readonly drafts: DatingDraftStore;
  /** Reads the form, and keeps its text on the device and on the server. */
  readonly copy: DraftCopy;

  /** The PIN that opened the section; empty while it is locked, and when there is none. */
  pin: string;
  /** The section is closed by a PIN, as far as is known. */
  protectedMode: boolean;
  /** The server can't be reached: the draft of the device is all there is, and nothing is sent. */
  offlineMode: boolean;
  /** The screens for a forgotten PIN stand there: a lock empties their fields and leaves them. */
  recoveryActive: boolean;
  /** The unsaved text of the form when it was locked: it comes back behind the PIN. */
  draft: DatingFields | null;
  /** The form was edited since the server has confirmed its text. */
  localChanged: boolean;
  /** The draft of the device as it was last read or saved. */
  localRecord: DatingDraftRead | null;
  /** Why the draft of the device can't be used now. */
  localError: string;
  retainedEntries: readonly RetainedEntry[];

  /** False when the opening has ended: whatever was waited for then comes too late. */
  isCurrent(): boolean;
  /** Take it before a wait that ends on the screen: it is void as soon as something else is shown, as by a lock. */
  takeView(): Ticket;
  /** Shows a screen of the section. `actions` are its buttons by their ids; a toast tells when one fails. */
  show(content: Markup, actions?: Record<string, () => unknown>): Ticket;
  /** Binds a form of the screen: a failure stands in its error line. */
  formRun: FormRun;
  /** Runs what is sent from here. Whoever has left the section meanwhile learns by `text` that it has failed. */
  tellWhenLeft<Result>(text: string, work: () => Promise<Result>): Promise<Result>;
  /** Both requests fail with the sentence of the server, or with one about the connection. */
  request(body: DatingRequest): Promise<unknown>;
  resetRequest(body?: Record<string, string>): Promise<unknown>;

  /** Begins the offline mode, and shows the button that leads out of it. */
  goOffline(): void;
  /** Asks for the PIN. */
  showUnlock(): void;
  /** Shows the draft behind the PIN; an empty one where there is none. */
  enter(pin: string): Promise<void>;
  /** Opens the section anew, as the server has it now. `text` is unsaved text that comes along. */
  reopen(text?: DatingFields | null): Promise<void>;
}

export type DatingRequest =
  | { action: "status" }
  | { action: "open" | "disable-pin" | "delete"; pin: string }
  | ({ action: "save"; pin: string } & DatingFields)
  | { action: "enable"; consent: true }
  | { action: "setup"; pin: string; adult: true }
  | { action: "without-pin"; adult: true };

const shell = (search: Markup): Markup => html`<div class="dating">
  <div class="page-head"><h1><span class="glyph">♡ </span>Знакомства · 18+</h1></div>
  <p class="lead">Отдельная закрытая анкета. Основной профиль и контакты сюда не переносятся.</p>
  <details class="settings"><summary>Где искать · личные настройки</summary>
    <p class="hint">Поиск анкет ещё не запущен; настройка не публикует ваш черновик.</p>
    ${search}</details>
  <div class="private"></div></div>`;

export interface DatingOpeningOptions extends Pick<DatingOpening, "app" | "owner" | "drafts"> {
  /** Called when the opening has ended. */
  openAnew: (text: DatingFields | null) => Promise<void>;
}

/** Draws the frame of the section; its screens follow. */
export function createDatingOpening({ app, owner, drafts, openAnew }: DatingOpeningOptions): DatingOpening {
  const life = createLifetime();
  const views = createTickets();
  const isCurrent = () => !life.ended && app.getOwner() === owner;

  const profile = app.state.me?.profile ?? null;
  fill(app.main, shell(filterForm({ scope: "dating", filter: readFilter(owner, "dating"), profile })));
  const [place, search] = [".private", "#searchForm"].map((part) => app.main.querySelector(part) as HTMLElement);
  bindSearch(search as HTMLFormElement, {
    app,
    scope: "dating",
    owner,
    life,
    redraw: () => app.route("dating"),
  });

  /** What was begun here goes out after the section was left, too. */
  function needAccount(): void {
    if (app.getOwner() !== owner) throw new Error("Аккаунт изменился. Откройте знакомства заново");
  }

  function bindButton(id: string, act: () => unknown): void {
    const button = place?.querySelector<HTMLButtonElement>(`#${id}`);
    if (!button) return;
    button.onclick = async () => {
      button.disabled = true;
      try {
        await act();
      } catch (error) {
        if (isCurrent()) app.notice(messageOf(error));
      } finally {
        button.disabled = false;
      }
    };
  }

  const opening: DatingOpening = {
    app,
    owner,
    drafts,
    life,
    isCurrent,
    pin: "",
    protectedMode: true,
    offlineMode: false,
    recoveryActive: false,
    draft: null,
    localChanged: false,
    localRecord: null,
    localError: "",
    retainedEntries: [],
    get copy() {
      return copy;
    },

    takeView() {
      const view = views.take();
      return { isCurrent: () => isCurrent() && view.isCurrent() };
    },

    show(content, actions = {}) {
      const view = opening.takeView();
      if (!view.isCurrent() || !place) return view;
      fill(place, content);
      app.main.scrollTop = 0;
      for (const [id, act] of Object.entries(actions)) bindButton(id, act);
      return view;
    },

    formRun: createFormRun(app.notice),
    tellWhenLeft: (text, work) => tellWhenLeft(work, { isCurrent, notice: app.notice, text }),

    async request(body) {
      needAccount();
      if (!navigator.onLine) throw new Error("Нет сети");
      const isRead = body.action === "status" || body.action === "open";
      return app.api("dating", body, owner).catch((error: unknown) => {
        if (isRefusal(error) || body.action === "save") throw error;
        throw new Error(isRead ? readFailed : failureText(error));
      });
    },

    async resetRequest(body) {
      needAccount();
      return app.api("dating-pin-reset", body, owner).catch((error: unknown) => {
        throw isRefusal(error) ? error : new Error(failureText(error));
      });
    },

    goOffline() {
      opening.offlineMode = true;
      place?.querySelector("#datingReconnect")?.removeAttribute("hidden");
    },

    showUnlock: () => showUnlock(opening),
    enter: (pin) => enter(opening, pin),

    async reopen(text = null) {
      if (!isCurrent()) return;
      life.end();
      await openAnew(text);
    },
  };
  const copy = createDraftCopy(opening);
  life.own(() => Object.assign(opening, { pin: "", draft: null }));
  askBeforeLeaving(life, () => copy.isSaving() || (opening.localError !== "" && opening.localChanged));
  return opening;
}
