import type { Api } from "../app/app";
import { openPageAccount, type PageAccount } from "../frame/page-account";
import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { loadStyle } from "../kit/load-style";
import { messageOf, statusOf } from "../kit/records";
import { loading } from "../kit/screen-parts";

/** A page with tabs that have nothing in common but their place. The code of a tab comes with it. */

const content = document.querySelector("#content") as HTMLElement;
const buttons = [...document.querySelectorAll<HTMLButtonElement>("[data-tab]")];

let opening: Promise<PageAccount> | undefined;

/** Whoever has opened the page: only a tab that talks to the server asks for him. */
async function openAccount(): Promise<PageAccount> {
  opening ??= openPageAccount().catch((error: unknown) => {
    opening = undefined;
    if (statusOf(error) === 401) location.replace("/login");
    throw error;
  });
  return opening;
}
const api: Api = async (...call) => (await openAccount()).api(...call);

/** Each loads its code and answers what draws the tab; that answers what ends it. */
const tabs: Record<string, () => Promise<() => () => void>> = {
  async adult() {
    const { renderHelper } = await import("./kvi-helper");
    openAccount().catch(unheard);
    return () => renderHelper(content, api);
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

/** For so long nobody is told that he waits. */
const patienceMs = 400;
let shown = createLifetime();

async function show(tab: string): Promise<void> {
  window.quilbaBack = async () => location.replace("/#more");
  shown.end();
  const life = createLifetime();
  shown = life;
  for (const button of buttons) button.ariaPressed = String(button.dataset.tab === tab);
  // a narrow phone has no room for all of them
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

for (const button of buttons) button.onclick = () => show(button.dataset.tab ?? "");
const wanted = new URLSearchParams(location.search).get("tab") ?? "";
void show(Object.hasOwn(tabs, wanted) ? wanted : "adult");
import("../offline/offline-client").catch(unheard);
