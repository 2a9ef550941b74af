import { orElse, reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { whenReachable } from "../offline/when-reachable";
import { createAccountRequest } from "./account-request";
import { mountPinSettings } from "./auth-pin-ui";
import { type AuthCall, authRequest } from "./auth-request";
import { type AuthRetryStorage, browserAuthRetryStorage } from "./auth-retry-storage";
import { readOwner } from "./auth-session";
import { type ContactFlow, createContactFlow } from "./contact-flow";
import type { ContactForm } from "./contact-form";
import { explainEndedSession } from "./ended-session";
import { part, report, say } from "./login-view";
import { createOwnCalls } from "./own-calls";
import { mountOwnContacts } from "./own-contacts";
import { mountRecentContacts } from "./recent-contacts";
import { currentOwner } from "./saved-accounts";
import { showSavedAccounts } from "./saved-accounts-ui";
import { leadLinksOn, wayOn } from "./way-in";

export interface AccountPageOptions {
  address?: URL;
  fetcher?: Fetcher;
  storage?: AuthRetryStorage;
  leavePage?: (address: string) => void;
  /** Like `leavePage`, but without an entry in the history. */
  replacePage?: (address: string) => void;
  reload?: () => void;
}

const modes = {
  login: { title: "Вход в QUILBA", status: "" },
  register: { title: "Регистрация в QUILBA", status: "Подтвердите телефон или почту, чтобы создать профиль." },
  recover: { title: "Восстановление доступа", status: "Укажите ранее подтверждённую резервную почту или телефон." },
};
type Mode = keyof typeof modes;

const noServer = "Не удалось связаться с сервером";

/** Names the step in its heading and in the page's title, which is what somebody hears first. */
function nameScreen(name: string): void {
  say("title", name);
  document.title = name;
}

/** Selects confirmation by a call for a registration, if that is offered. */
function preferCall(form: ContactForm): void {
  if (part("start").dataset.authMode === "register" && form.isOffered("callcheck")) form.choose("callcheck");
}

/**
 * Prepares the page for signing in, registration and recovery, which the user chooses with tabs. Returns the section
 * with earlier contacts.
 */
function openSignIn(flow: ContactFlow, isNew: boolean): HTMLElement {
  const { form } = flow;
  const start = part<HTMLFormElement>("start");
  const tabs = part("authTabs");

  function switchMode(mode: Mode): void {
    start.dataset.authMode = mode;
    form.purpose = mode === "recover" ? "recover" : "login";
    preferCall(form);
    flow.closeConfirmation();
    say("error", "");
    say("status", modes[mode].status);
    nameScreen(modes[mode].title);
    for (const button of tabs.querySelectorAll("button")) button.ariaPressed = String(button.dataset.authMode === mode);
    form.update();
  }

  start.querySelector('[name="purpose"] [value="link"]')?.remove();
  part("purposeLabel").hidden = true;
  tabs.onclick = ({ target }) => {
    const mode = target instanceof Element ? target.closest("button")?.dataset.authMode : undefined;
    if (mode && mode in modes) switchMode(mode as Mode);
  };
  const contacts = mountRecentContacts({
    start,
    isNew,
    onChoose({ channel, contact }) {
      form.purpose = "login";
      form.choose(channel, contact);
      form.focusContact();
    },
  });
  switchMode(isNew ? "register" : "login");
  return contacts;
}

const addAccount = () => html`<section class="add-account" aria-label="Переключение аккаунтов"><h2>Добавить аккаунт</h2>
  <a href="/login?switch=1">Войти в другой аккаунт</a><a href="/login?new=1">Создать новый аккаунт</a>
  <p class="hint">Для добавления другого аккаунта подтвердите его номер или почту один раз. Затем выбирайте сохранённый профиль выше без повторного кода.</p></section>`;

/** After a registration, the account page shows only the offer of a PIN. Answers false when that couldn't be loaded. */
async function offerPin(call: AuthCall): Promise<boolean> {
  nameScreen("Добавить защиту PIN?");
  document.body.classList.add("pin-offer-screen");
  try {
    const onSaved = () => nameScreen("Добровольный PIN");
    await mountPinSettings({ before: part("logout"), call, error: part("error"), onSaved });
    return true;
  } catch (error) {
    reportFault(error);
    document.body.classList.remove("pin-offer-screen");
    return false;
  }
}

/** Runs the server's pages "/login" and "/account". */
export async function startAccountPage({
  address = new URL(location.href),
  fetcher = createAccountRequest(),
  storage = browserAuthRetryStorage(),
  leavePage = (next) => location.assign(next),
  replacePage = (next) => location.replace(next),
  reload = () => location.reload(),
}: AccountPageOptions = {}): Promise<void> {
  const isSignIn = address.pathname === "/login";
  const browserCall: AuthCall = (action, data, options) => authRequest(action, data, { fetcher, ...options });
  const start = part("start");
  leadLinksOn(address);
  if (!isSignIn && address.searchParams.has("pin-offer") && (await offerPin(browserCall))) return;
  // nobody who signs in needs it
  const sessionsCode = isSignIn ? null : import("./active-sessions").catch(orElse(null));
  const { call, owner } = createOwnCalls(browserCall, async () => (isSignIn ? undefined : currentOwner(browserCall)));
  const leave = (next: string) => leavePage(wayOn(address, next));

  let showContacts: (() => Promise<void>) | undefined;
  const flow = createContactFlow({
    call,
    readOwner: () => readOwner(fetcher),
    storage,
    leavePage: leave,
    onLinked: () => void showContacts?.(),
  });
  // created before the channels are known, so that the form is usable on a slow line
  const contacts = isSignIn ? openSignIn(flow, address.searchParams.has("new")) : null;

  async function showAccounts(): Promise<void> {
    // the page also works without the list of accounts
    const list = await showSavedAccounts({ start, call: browserCall, report, fetcher, navigate: leave }).catch(
      orElse(null),
    );
    if (contacts && list) contacts.hidden = true;
  }

  const accountsShown = isSignIn && showAccounts();

  async function loadChannels(): Promise<void> {
    flow.form.setChannels(await browserCall("config"));
    if (!flow.form.isTouched) preferCall(flow.form);
  }

  /** Continues when the server can be reached again, with everything that was typed meanwhile. */
  async function goOn(): Promise<void> {
    await loadChannels();
    if (part("error").textContent === noServer) say("error", "");
    await accountsShown;
    if (!contacts?.hidden) await showAccounts();
  }

  function awaitServer(work: () => unknown): void {
    flow.form.setChannels(null);
    const life = createLifetime();
    endWithPage(life);
    whenReachable(life, work, { fetcher });
  }

  /** Browsers may remember a failed import, so the page is loaded again, but only once the file is there. */
  async function reloadWithSessions(): Promise<void> {
    const { ok } = await fetcher("/active-sessions.js");
    if (!ok) throw new Error(noServer);
    reload();
  }

  const isReached = await loadChannels().then(() => true, orElse(false));
  flow.bind();
  // the account page shows only data from the server, so it is loaded again
  if (!isReached) awaitServer(isSignIn ? goOn : reload);

  if (!isSignIn) {
    nameScreen("Вход и безопасность");
    part("authTabs").hidden = true;
    flow.form.purpose = "link";
    start.before(elementOf(addAccount()));
    showContacts = mountOwnContacts(start, call);
    const logout = part<HTMLButtonElement>("logout");
    const code = await sessionsCode;
    if (!code) {
      if (isReached) awaitServer(reloadWithSessions);
      return report(noServer);
    }
    const sessions = code.mountActiveSessions({ logout, call, readOwner: owner, report, leavePage: replacePage });
    const isSignedIn = await sessions.load();
    if (!isSignedIn) return;
    logout.hidden = false;
  }
  if (!isReached) report(noServer);

  if (isSignIn) {
    // reading the accounts has also told the device whether its session has ended
    await accountsShown;
    await explainEndedSession();
    return;
  }
  const others = Promise.all([showAccounts(), showContacts?.()]);

  try {
    await mountPinSettings({ before: part("logout"), call, error: part("error") });
  } catch (error) {
    report(messageOf(error));
  }
  await others;
}
