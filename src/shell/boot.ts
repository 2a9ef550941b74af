import type { App, CurrentAccount, OwnProfile, RouteOptions } from "../app/app";
import { announce } from "../kit/announce";
import { fill, html } from "../kit/html";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { createRounds } from "../kit/rounds";

export interface BootOptions {
  app: App;
  main: HTMLElement;
  /** Prepares the device before the first screen. `worker` is the service worker that knows the account. */
  prepare: (account: CurrentAccount, worker?: ServiceWorker | null) => Promise<void>;
  /** Returns the route and the conversation to open first. */
  firstRoute: () => [name: string, options?: RouteOptions];
  /** Starts everything that can wait until the first screen is shown. */
  settle: () => void;
  leave?: (address: string) => void;
}

const notLoaded = "Не удалось загрузить данные";

/** Fails for an answer without an id, which would open an empty messenger. */
function readAccount(reply: unknown): CurrentAccount {
  if (!isRecord(reply) || typeof reply.id !== "string" || !reply.id) throw new Error(notLoaded);
  return { id: reply.id, profile: isRecord(reply.profile) ? (reply.profile as unknown as OwnProfile) : null };
}

/** Returns the function that loads the signed-in account and shows its first screen. */
export function createBoot({
  app,
  main,
  prepare,
  firstRoute,
  settle,
  leave = (url) => location.replace(url),
}: BootOptions) {
  /** Returns false if another attempt may succeed. */
  async function bootOnce(): Promise<boolean> {
    try {
      // taken before the request: a newer service worker wouldn't know the account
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
        // keeps the query, so that a shared listing opens after the sign-in
        leave(`/login${location.search}`);
        return true;
      }
      // on the first visit no service worker reports the lost connection; this event starts the checks that start the
      // app later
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

  /** Starts the app. A call during a start leads to another attempt if that one fails. */
  async function boot(): Promise<void> {
    await boots();
  }
  return boot;
}
