import type { App, CurrentAccount, OwnProfile, RouteOptions } from "../app/app";
import { announce } from "../kit/announce";
import { fill, html } from "../kit/html";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { createRounds } from "../kit/rounds";

export interface BootOptions {
  app: App;
  main: HTMLElement;
  /** What the account needs before its first screen. `worker`: the one that has heard the server's answer. */
  prepare: (account: CurrentAccount, worker?: ServiceWorker | null) => Promise<void>;
  /** The route and conversation to open first. */
  firstRoute: () => [name: string, options?: RouteOptions];
  /** What follows without anybody waiting for it. */
  settle: () => void;
  leave?: (address: string) => void;
}

const notLoaded = "Не удалось загрузить данные";

/** An answer that names nobody is none: it must not open an empty messenger. */
function readAccount(reply: unknown): CurrentAccount {
  if (!isRecord(reply) || typeof reply.id !== "string" || !reply.id) throw new Error(notLoaded);
  return { id: reply.id, profile: isRecord(reply.profile) ? (reply.profile as unknown as OwnProfile) : null };
}

/** Reads the signed-in account and draws its first screen. One boot at a time. */
export function createBoot({
  app,
  main,
  prepare,
  firstRoute,
  settle,
  leave = (url) => location.replace(url),
}: BootOptions) {
  /** Answers whether another try would change nothing. */
  async function bootOnce(): Promise<boolean> {
    try {
      // one that takes over meanwhile knows nothing of the answer
      const worker = navigator.serviceWorker?.controller;
      const account = readAccount(await app.api("me"));
      app.state.me = account;
      announce(window, "quilba-account-context-changed");
      await prepare(account, worker);
      await app.route(...firstRoute());
      settle();
      return true;
    } catch (error) {
      const status = statusOf(error);
      if (status === 401) {
        // a listing that somebody was sent opens after the sign-in
        leave(`/login${location.search}`);
        return true;
      }
      // before a worker runs nobody else has noticed: now its return is looked for, and brings the next boot
      if (!app.state.me && (status === 0 || status >= 500)) announce(window, "quilba-local-network", { offline: true });
      showFailure(messageOf(error, notLoaded));
      return app.state.me !== null;
    }
  }

  function showFailure(text: string): void {
    fill(
      main,
      html`<div class="empty" role="alert"><h2>Не удалось подключиться</h2><p>${text}</p>
        <button id="retryBoot" class="primary" type="button">Повторить</button></div>`,
    );
    const button = main.querySelector<HTMLButtonElement>("#retryBoot");
    if (button) button.onclick = () => boot();
  }

  const boots = createRounds<boolean>(async (isDone) => isDone || bootOnce());

  /** During a boot, as when the server answers again, it asks for one more, in case that one fails. */
  async function boot(): Promise<void> {
    await boots();
  }
  return boot;
}
