import { serveByEar } from "../forms/by-ear";
import { createKeptContent, foldForm, foldFormWithBack, foldOpenForm } from "../forms/kept-content";
import { createOnceForms } from "../forms/once-form";
import { createServerList, type ServerList, type ServerListOptions } from "../forms/server-list";
import { askBeforeLeaving } from "../kit/ask-before-leaving";
import { watchEditedForms } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import type { Markup } from "../kit/html";
import { createLifetime, endWithPage, type Lifetime } from "../kit/lifetime";
import { messageOf, statusOf } from "../kit/records";
import { ApiError, failureText, failureTextIn } from "../kit/request-json";
import { say } from "../kit/say";
import { loadingText } from "../kit/screen-parts";
import { openPageAccount, type PageAccount } from "./page-account";

/**
 * The frame of a page outside the app: a status line, forms and buttons that run once at a time, and a body that can be
 * redrawn without losing typed text. After each write the page loads its data again.
 */

export interface SentForm {
  form: HTMLFormElement;
  /** The values of its text fields, by name. */
  fields: Record<string, string>;
  /** Lets the server recognise a repeated request. Stays the same until the server answers, even after a reload. */
  requestId: string;
}

/**
 * A returned text appears in the status line. Without one, whoever doesn't see that something was written hears «Готово»;
 * an empty text leaves even that to the page that comes next.
 */
export type FormAction = (sent: SentForm) => Promise<unknown>;
export type ButtonAction = (value: string, button: HTMLButtonElement) => Promise<unknown>;

export interface OwnPage extends PageAccount {
  life: Lifetime;
  /** The body of the page. */
  content: HTMLElement;
  status: (text: string, isError?: boolean) => void;
  /** Runs `action` and shows its text or its failure in the status line. Returns whether it succeeded. */
  guarded: (action: () => Promise<unknown>) => Promise<boolean>;
  /** Loads and shows data of the server. An answer that arrives after a newer one is ignored. */
  list: <Data>(
    options: Pick<ServerListOptions<Data>, "path" | "read" | "show"> & Partial<ServerListOptions<Data>>,
  ) => ServerList<Data>;
  /**
   * Draws the body. `place` names the organisation, branch or record that its forms are about. Text typed for one place
   * is kept, and returns when the same place is drawn again.
   */
  draw: (markup: Markup, place?: string) => void;
  /** Returns a function that draws one part of the body and keeps typed text in the same way. */
  drawPart: (element: HTMLElement) => (markup: Markup) => void;
  /**
   * Sets what the forms of the body do, by their `id`, their `data-kind` or a data attribute: `{ invite }` is for forms
   * with `data-invite`. A form with `data-once` keeps its text and its request id on the device until the server has
   * answered, so that nothing is created twice. Then it is emptied.
   */
  forms: (actions: Record<string, FormAction>) => void;
  /** Sends a form that is outside the body, for example in a dialog. */
  submit: (form: HTMLFormElement, action: FormAction) => Promise<void>;
  /** Sets what the buttons of the body do: `{ archive }` is called with the value of `data-archive`. */
  buttons: (actions: Record<string, ButtonAction>) => void;
}

export interface OwnPageOptions {
  /** The name under which the typed texts are stored. Pages with the same room share them. */
  room: string;
  /** The address that Back opens. */
  back: string;
  /**
   * Builds the page and returns the function that loads its data again. The frame calls it after each write, even a
   * failed one, which may have reached the server; when the network returns; and when the user comes back.
   */
  start: (page: OwnPage) => Promise<() => Promise<unknown>>;
}

/** Whether the server refuses this to people without a name. */
export const needsProfile = (error: unknown): boolean => error instanceof ApiError && error.code === "profile-needed";

const part = (id: string) => document.getElementById(id) as HTMLElement;

function status(text: string, isError = false): void {
  const line = part("status");
  line.className = isError ? "error" : "";
  // draws the ring beside the words
  (line.parentElement as HTMLElement).ariaBusy = text === loadingText ? "true" : null;
  // screen readers announce every change, so the same text isn't written twice
  if (line.textContent !== text) line.textContent = text;
}

const textsOf = (form: HTMLFormElement): Record<string, string> =>
  Object.fromEntries(
    [...new FormData(form)].flatMap(([name, value]) => (typeof value === "string" ? [[name, value]] : [])),
  );

async function openOwnPage({ room, start }: OwnPageOptions): Promise<void> {
  const life = createLifetime();
  endWithPage(life);
  const content = part("content");
  const [account] = await Promise.all([openPageAccount(), import("../offline/offline-client")]);
  const { owner } = account;
  const once = createOnceForms(owner, room);
  /** Whether something was written after the data were last loaded. */
  let isOld = false;
  /** How much the server has taken of this page. */
  let written = 0;
  /**
   * How much would be lost with the page: writes without an answer, and forms on their way, which may still read or wait for a
   * photo. What a form with a draft sends is there again when he comes back.
   */
  let atStake = 0;
  // what is written while the page still starts is followed when it has
  let reload: () => Promise<unknown> = async () => {
    isOld = true;
  };

  const api: PageAccount["api"] = async (path, body, expected, options) => {
    const stake = Number(body !== undefined && !options?.outlivesPage);
    atStake += stake;
    try {
      const reply = await account.api(path, body, expected, options);
      if (body !== undefined) written += 1;
      return reply;
    } finally {
      // not before: another action may end and load the data while this write is still on its way
      if (body !== undefined) isOld = true;
      atStake -= stake;
    }
  };

  /** Without a message when it fails: the shown data stay, and the status line keeps its text. */
  const reloadQuietly = () => void reload().catch(unheard);

  function reloadOld(): void {
    isOld = false;
    reloadQuietly();
  }

  async function guarded(action: () => Promise<unknown>, textOf = messageOf): Promise<boolean> {
    status("");
    const before = written;
    try {
      const text = await action();
      if (typeof text === "string") status(text);
      else if (written > before && !part("status").textContent) say("Готово");
      return true;
    } catch (error) {
      status(textOf(error), true);
      // the form of the profile is in the app, which leads back to this address when it was filled in
      const { pathname, search, hash } = location;
      if (needsProfile(error))
        location.assign(`/app?${new URLSearchParams({ "after-profile": pathname + search + hash })}`);
      return false;
    } finally {
      if (isOld) reloadOld();
    }
  }

  async function submit(form: HTMLFormElement, action: FormAction): Promise<void> {
    const button = form.querySelector("button");
    if (!button || button.disabled) return;
    const sent = { form, fields: textsOf(form) };
    const focused = document.activeElement;
    // the write that a form with a draft is about to send counts in `api`: this makes up for it
    const stake = form.matches("[data-draft], [role=search]") ? -1 : 1;
    atStake += stake;
    button.disabled = true;
    // text typed while the form is being sent would be missing in the request and lost afterwards
    form.inert = true;
    form.dataset.sending = "";
    const textOf = failureTextIn(form);
    const isDone = await guarded(async () => {
      if (!form.hasAttribute("data-once")) return action({ ...sent, requestId: "" });
      let text: unknown;
      await once.send(form, async (requestId) => {
        text = await action({ ...sent, requestId });
      });
      foldForm(form);
      return text;
    }, textOf);
    atStake -= stake;
    form.toggleAttribute("data-failed", !isDone);
    delete form.dataset.sending;
    form.inert = false;
    button.disabled = false;
    // gives the focus back, so that the user can create the next entry at once
    const isFree = document.activeElement === document.body;
    if (isFree && form.matches("[data-once], [data-kind]") && focused instanceof HTMLElement && form.contains(focused))
      focused.focus({ preventScroll: true });
  }

  async function press(button: HTMLButtonElement, value: string, action: ButtonAction): Promise<void> {
    button.disabled = true;
    await guarded(() => action(value, button), failureText);
    button.disabled = false;
  }

  const keepForm = (form: HTMLFormElement, place: string) => form.hasAttribute("data-once") && once.keep(form, place);

  const page: OwnPage = {
    ...account,
    api,
    life,
    content,
    status,
    submit,
    guarded: (action) => guarded(action),
    list: (options) => createServerList({ api, owner, isCurrent: () => !document.body.hidden, ...options }),
    draw: createKeptContent(content, keepForm),
    drawPart: (element) => createKeptContent(element, keepForm),
    forms(actions) {
      life.listen(content, "submit", (event) => {
        const form = event.target as HTMLFormElement;
        const mark = Object.keys(actions).find((name) => name in form.dataset);
        const action = actions[form.id] ?? actions[form.dataset.kind ?? mark ?? ""];
        if (!action) return;
        event.preventDefault();
        void submit(form, action);
      });
    },
    buttons(actions) {
      life.listen(content, "click", ({ target }) => {
        const button = target instanceof Element ? target.closest("button") : null;
        if (!button || button.disabled) return;
        for (const [name, action] of Object.entries(actions)) {
          const value = button.dataset[name];
          if (value !== undefined) void press(button, value, action);
        }
      });
    },
  };
  watchEditedForms();
  askBeforeLeaving(life, () => atStake > 0);
  serveByEar();
  life.listen(document, "keydown", ({ key }) => {
    if (key === "Escape" && !document.querySelector("dialog:modal")) foldOpenForm();
  });
  foldFormWithBack(life);
  reload = await start(page);
  if (isOld) reloadOld();
  // tells the service worker that the page has loaded, and that it may prepare offline data
  document.documentElement.dataset.quilbaSettled = "";
  window.addEventListener("quilba-online", reloadQuietly);
  // salons keep the page open all day while clients make bookings
  document.addEventListener("visibilitychange", () => document.hidden || reloadQuietly());
  // Back can restore the page from memory, with old data
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) reloadQuietly();
  });
}

/** Starts a page outside the app, and shows why when that fails. */
export function startOwnPage(options: OwnPageOptions): void {
  window.quilbaBack = async () => {
    if (!foldOpenForm()) location.replace(options.back);
  };
  openOwnPage(options).catch((error: unknown) => {
    if (statusOf(error) === 401) location.replace("/login");
    else status(messageOf(error, "Сначала войдите в QUILBA на главной странице."), true);
  });
}
