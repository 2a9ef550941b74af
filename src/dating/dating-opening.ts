import { createFormRun, type FormRun } from "../forms/form-run";
import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import { createTickets, type Ticket } from "../kit/ticket";
import type { App } from "../shell/app";
import type { DatingDraftRead, DatingDraftStore, DatingFields, RetainedEntry } from "./dating-draft-records";

/**
 * One opening of the dating section, from the check of the access until it is left, opened anew or belongs to another
 * account. All its screens share this record; nothing of it outlives the opening.
 */
export interface DatingOpening {
  readonly app: App;
  readonly owner: string;
  readonly life: Lifetime;
  readonly drafts: DatingDraftStore;

  /** The PIN that opened the section; empty while it is locked, and when there is none. */
  pin: string;
  /** The section is closed by a PIN, as far as is known. */
  protectedMode: boolean;
  /** The server can't be reached: the draft of the device is all there is, and nothing is sent. */
  offlineMode: boolean;
  /** The screens for a forgotten PIN stand there: a lock empties their fields and leaves them. */
  recoveryActive: boolean;
  /** What was typed last: it comes back after a lock. */
  draft: DatingFields | null;
  /** The form was edited since the server has confirmed its text. */
  localChanged: boolean;
  /** The draft of the device as it was last read or saved. */
  localRecord: DatingDraftRead | null;
  /** Why the draft of the device can't be used now. */
  localError: string;
  retainedEntries: readonly RetainedEntry[];

  /** False: whatever was waited for has come too late. */
  isCurrent(): boolean;
  /** Take it before a wait that ends on the screen: it is void as soon as something else is shown, as by a lock. */
  takeView(): Ticket;
  /** Shows a screen of the section. Its buttons act by their ids; a failure of theirs is told in a toast. */
  show(content: Markup, actions?: Record<string, () => unknown>): Ticket;
  /** Binds a form of the screen: a failure stands in its error line. */
  formRun: FormRun;
  /** Both fail with the sentence of the server, or with that of the line. */
  request(body: DatingRequest): Promise<unknown>;
  resetRequest(body?: Record<string, string>): Promise<unknown>;

  /** Asks for the PIN. */
  showUnlock(): void;
  /** Shows the draft behind the PIN; an empty one where there is none. */
  enter(pin: string): Promise<void>;
}

export type DatingRequest =
  | { action: "status" }
  | { action: "open" | "disable-pin" | "delete"; pin: string }
  | ({ action: "save"; pin: string } & DatingFields)
  | { action: "enable"; consent: true }
  | { action: "setup"; pin: string; adult: true }
  | { action: "without-pin"; adult: true };

const shell = html`<div class="dating">
  ${head("♡ Знакомства · 18+")}
  <p class="lead">Отдельная закрытая анкета. Основной профиль и контакты сюда не переносятся.</p>
  <div class="private"></div></div>`;

export type DatingScreens = Pick<DatingOpening, "showUnlock" | "enter">;

/** `screens` draws what every other screen leads back to. */
export function createDatingOpening(
  { app, owner, drafts }: Pick<DatingOpening, "app" | "owner" | "drafts">,
  screens: (opening: DatingOpening) => DatingScreens,
): DatingOpening {
  const life = createLifetime();
  const views = createTickets();
  const isCurrent = () => !life.ended && app.getOwner() === owner;

  function check(): void {
    if (!isCurrent()) throw new Error("Аккаунт изменился. Откройте знакомства заново");
  }

  function bind(place: Element, actions: Record<string, () => unknown>): void {
    for (const [id, act] of Object.entries(actions)) {
      const button = place.querySelector<HTMLButtonElement>(`#${id}`);
      if (!button) continue;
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
  }

  const opening: DatingOpening = {
    ...{ app, owner, drafts, life, isCurrent },
    ...{ pin: "", protectedMode: true, offlineMode: false, recoveryActive: false },
    ...{ draft: null, localChanged: false, localRecord: null, localError: "", retainedEntries: [] },

    takeView() {
      const view = views.take();
      return { isCurrent: () => isCurrent() && view.isCurrent() };
    },

    show(content, actions = {}) {
      const view = opening.takeView();
      if (!view.isCurrent()) return view;
      if (!app.main.querySelector(".dating")) fill(app.main, shell);
      const place = app.main.querySelector(".private") as HTMLElement;
      fill(place, content);
      bind(place, actions);
      return view;
    },

    formRun: createFormRun(app.notice),

    async request(body) {
      check();
      if (!navigator.onLine) throw new Error("Нет сети");
      return app.api("dating", body, owner);
    },

    async resetRequest(body) {
      check();
      return app.api("dating-pin-reset", body, owner);
    },

    showUnlock: () => screen.showUnlock(),
    enter: (pin) => screen.enter(pin),
  };
  const screen = screens(opening);
  return opening;
}
