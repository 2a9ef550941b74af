import type { Api } from "../app/app";
import { openPageAccount, type PageAccount } from "../frame/page-account";
import { gameHere } from "../games/game-place";
import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { loadStyle } from "../kit/load-style";
import { messageOf, statusOf } from "../kit/records";
import { loading } from "../kit/screen-parts";

/** A page with three tabs: the assistant, games for children, the fortune box. Each loads its code when it is opened. */

const content = document.querySelector("#content") as HTMLElement;
const buttons = [...document.querySelectorAll<HTMLButtonElement>("[data-tab]")];

let opening: Promise<PageAccount> | undefined;

/** The account of the reader. Only a tab that talks to the server needs it. */
async function openAccount(): Promise<PageAccount> {
  opening ??= openPageAccount().catch((error: unknown) => {
    opening = undefined;
    if (statusOf(error) === 401) location.replace("/login");
    throw error;
  });
  return opening;
}
const api: Api = async (...call) => (await openAccount()).api(...call);

/** Each loads the code of a tab and gives the function that draws it. That one gives the function that ends it. */
const tabs: Record<string, () => Promise<() => () => void>> = {
  async adult() {
    const { renderHelper } = await import("./kvi-helper");
    const owner = openAccount().then((account) => account.owner);
    owner.catch(unheard);
    return () => renderHelper(content, api, owner);
  },
  async kids() {
    const [{ renderKids }] = await Promise.all([import("../games/kids-games"), loadStyle("games")]);
    return () => renderKids(content);
  },
  async magic() {
    const [{ renderMagic }] = await Promise.all([import("../games/magic-box"), loadStyle("magic-box")]);
    return () => {
      renderMagic(content);
      return () => undefined;
    };
  },
};

/** Only after this time a line says that the tab is loading. */
const patienceMs = 400;
let shown = createLifetime();

async function showTab(tab: string): Promise<void> {
  window.quilbaBack = async () => location.replace("/#more");
  shown.end();
  const life = createLifetime();
  shown = life;
  for (const button of buttons) button.ariaPressed = String(button.dataset.tab === tab);
  // a narrow phone has no room for all tabs
  buttons.find((button) => button.dataset.tab === tab)?.scrollIntoView({ block: "nearest", inline: "nearest" });
  // the games of the tab before must not go on while this one loads
  content.replaceChildren();
  const late = setTimeout(() => {
    if (!life.ended) fill(content, loading());
  }, patienceMs);
  try {
    const draw = await tabs[tab]?.();
    if (draw && !life.ended) life.own(draw());
  } catch (error) {
    const text = messageOf(error, "Не удалось загрузить. Проверьте интернет и обновите страницу.");
    if (!life.ended) fill(content, html`<p class="form-error error" role="alert">${text}</p>`);
  } finally {
    clearTimeout(late);
  }
}

for (const button of buttons) button.onclick = () => showTab(button.dataset.tab ?? "");
// a game goes on after a reload, also when its tab was opened by a button
const fromAddress = gameHere() ? "kids" : (new URLSearchParams(location.search).get("tab") ?? "");
// a tab that was pressed while the page still loaded has the focus
const wanted = buttons.find((button) => button === document.activeElement)?.dataset.tab ?? fromAddress;
void showTab(Object.hasOwn(tabs, wanted) ? wanted : "adult");
import("../offline/offline-client").catch(unheard);
