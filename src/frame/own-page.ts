import { createKeptContent, foldForm, foldOpenForm } from "../forms/kept-content";
import { createOnceForms } from "../forms/once-form";
import { createServerList, type ServerList, type ServerListOptions } from "../forms/server-list";
import { watchEditedForms } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import type { Markup } from "../kit/html";
import { createLifetime, endWithPage, type Lifetime } from "../kit/lifetime";
import { messageOf, statusOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { openPageAccount, type PageAccount } from "./page-account";

/**
 * The frame of a page that stands beside the app page: the line that says how it went, one run of a button at a time, and
 * a body that is drawn anew without taking anybody's text. After each write the page reads what has become of it.
 */

export interface SentForm {
  form: HTMLFormElement;
  /** The texts of its fields. */
  fields: Record<string, string>;
  /** Stays the same until the server has answered for it: with `data-once` also after a reload. */
  requestId: string;
}

/** A sentence that it gives is told. */
export type FormAction = (sent: SentForm) => Promise<unknown>;
export type ButtonAction = (value: string, button: HTMLButtonElement) => Promise<unknown>;

export interface OwnPage extends PageAccount {
  life: Lifetime;
  /** The body of the page. */
  content: HTMLElement;
  status: (text: string, isError?: boolean) => void;
  /** Empties the line, and tells there what `action` gives or how it failed. Answers whether it went well. */
  guarded: (action: () => Promise<unknown>) => Promise<boolean>;
  /** Something of the server: the answer to the newest question is shown, never an older one or a copy in its place. */
  list: <Data>(
    options: Pick<ServerListOptions<Data>, "path" | "read" | "show"> & Partial<ServerListOptions<Data>>,
  ) => ServerList<Data>;
  /**
   * Draws the body. `place` names whose forms stand in it: organisation, branch, record. What was typed for a place stays
   * there, or comes back with it.
   */
  draw: (markup: Markup, place?: string) => void;
  /** Draws a part of the body by itself, in the same way: what stands around it is left alone. */
  drawPart: (element: HTMLElement) => (markup: Markup) => void;
  /**
   * What the forms of the body do, by `id`, by `data-kind`, or by a mark: `{ invite }` is for those with `data-invite`. One that carries `data-once` makes something once: its text and its
   * id stay on the device until the server has it, then the form is emptied.
   */
  forms: (actions: Record<string, FormAction>) => void;
  /** Runs one of them for a form that stands elsewhere, in a dialog. */
  submit: (form: HTMLFormElement, action: FormAction) => Promise<void>;
  /** What the buttons of the body do: `{ archive }` gets what stands in `data-archive`. */
  buttons: (actions: Record<string, ButtonAction>) => void;
}

export interface OwnPageOptions {
  /** The subject whose pages keep their forms together: the text of a form is stored under it. */
  room: string;
  /** Where Back leads. */
  back: string;
  /**
   * Puts the page together; gives what reads its data anew. That runs by itself after a write, also after one whose answer
   * was lost, when the network returns, and when somebody comes back to the page.
   */
  start: (page: OwnPage) => Promise<() => Promise<unknown>>;
}

const part = (id: string) => document.getElementById(id) as HTMLElement;

function status(text: string, isError = false): void {
  const line = part("status");
  line.className = isError ? "error" : "";
  // it is read aloud: only when it says something new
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
  let reload: () => Promise<unknown> = async () => undefined;
  /** Something was written since the page has last asked. */
  let isOld = false;

  const api: PageAccount["api"] = (path, body, expected, options) => {
    if (body !== undefined) isOld = true;
    return account.api(path, body, expected, options);
  };

  /** What stands on the screen holds, and what was told too: a failure here is no news. */
  const follow = () => void reload().catch(unheard);

  async function guarded(action: () => Promise<unknown>, textOf = messageOf): Promise<boolean> {
    status("");
    try {
      const text = await action();
      if (typeof text === "string") status(text);
      return true;
    } catch (error) {
      status(textOf(error), true);
      return false;
    } finally {
      if (isOld) {
        isOld = false;
        follow();
      }
    }
  }

  async function submit(form: HTMLFormElement, action: FormAction): Promise<void> {
    const button = form.querySelector("button");
    if (!button || button.disabled) return;
    const sent = { form, fields: textsOf(form) };
    const focused = document.activeElement;
    button.disabled = true;
    // a letter typed now would belong to neither
    form.inert = true;
    form.dataset.sending = "";
    // without a network the service worker speaks of a draft: not every form has one
    const textOf = "draft" in form.dataset ? messageOf : failureText;
    await guarded(async () => {
      if (!form.hasAttribute("data-once")) return action({ ...sent, requestId: "" });
      let text: unknown;
      await once.send(form, async (requestId) => {
        text = await action({ ...sent, requestId });
      });
      foldForm(form);
      return text;
    }, textOf);
    delete form.dataset.sending;
    form.inert = false;
    button.disabled = false;
    // whoever makes one thing may go on with the next
    const isFree = document.activeElement === document.body;
    if (isFree && form.matches("[data-once], [data-kind]") && focused instanceof HTMLElement && form.contains(focused))
      focused.focus({ preventScroll: true });
  }

  async function press(button: HTMLButtonElement, value: string, action: ButtonAction): Promise<void> {
    const wasFocused = document.activeElement === button;
    button.disabled = true;
    await guarded(() => action(value, button), failureText);
    button.disabled = false;
    // what is disabled loses the focus, and a question can't give it back
    if (wasFocused && document.activeElement === document.body) button.focus({ preventScroll: true });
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
  life.listen(document, "keydown", ({ key }) => {
    if (key === "Escape" && !document.querySelector("dialog:modal")) foldOpenForm();
  });
  reload = await start(page);
  // the service worker need not wait any longer
  document.documentElement.dataset.quilbaSettled = "";
  window.addEventListener("quilba-online", follow);
  // a salon has it open all day, and clients book meanwhile
  document.addEventListener("visibilitychange", () => document.hidden || follow());
  // Back can revive the page just as it was left
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) follow();
  });
}

/** The whole script of a page but its own part. */
export function startOwnPage(options: OwnPageOptions): void {
  window.quilbaBack = async () => {
    if (!foldOpenForm()) location.replace(options.back);
  };
  openOwnPage(options).catch((error: unknown) => {
    if (statusOf(error) === 401) location.replace("/login");
    else status(messageOf(error, "Сначала войдите в QUILBA на главной странице."), true);
  });
}
