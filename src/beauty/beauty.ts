/*
 * Switches one page between three screens, each bound to a tab by the element id that equals its
 * name. A tab pressed early decides the first screen, then the one stored for this account, then
 * the catalogue. The screens share one `page` object whose `isOpen` reads the variable `shown`, so
 * an answer that comes late can be checked against the screen now open. Opening draws what is
 * known at once, and loading follows as a separate step.
 */
import { openMemberChat } from "../contacts/member-chat";
import { html } from "../kit/html";
import { messageOf } from "../kit/records";
import { loading } from "../kit/screen-parts";
import { type BeautyPage, startBeautyPage } from "./beauty-page";
import { createCatalog } from "./booking-catalog";
import { createManage } from "./booking-manage";
import { type BookingPage, type BookingScreen, lastScreen, rememberScreen, type ScreenName } from "./booking-screen";
import { createVisits } from "./booking-visits";

/** Booking, for both sides: clients find a master and an hour, masters open theirs. */

/** The class that the styles know each screen by. */
const looks: Record<ScreenName, string> = { catalog: "search", visits: "booked", manage: "master" };
const isScreen = (name: string | null): name is ScreenName => name !== null && Object.hasOwn(looks, name);

/** The tab that was pressed while the page still loaded: its link could only change the address. */
function takeEarlyPress(): ScreenName | null {
  const name = location.hash.slice(1);
  if (!isScreen(name)) return null;
  // A document that was itself opened with this hash has no extra step in the history, so only the
  // address is changed. Otherwise the press added a step, and going back removes it.
  const [opened] = performance.getEntriesByType("navigation");
  // the step of a press goes again, so that Back leaves the page at once
  if (opened?.name.endsWith(location.hash))
    history.replaceState(history.state, "", location.pathname + location.search);
  else history.back();
  return name;
}

async function start(base: BeautyPage): Promise<() => Promise<void>> {
  const { owner, content, guarded } = base;
  const main = content.parentElement as HTMLElement;
  const saved = lastScreen(owner);
  let shown: ScreenName = takeEarlyPress() ?? (isScreen(saved) ? saved : "catalog");

  const page: BookingPage = {
    ...base,
    isOpen: (screen) => screen === shown,
    open: openScreen,
    write: (peer, about) => openMemberChat(base, peer, about),
  };
  const screens: Record<ScreenName, BookingScreen> = {
    catalog: createCatalog(page),
    visits: createVisits(page),
    manage: createManage(page),
  };

  function openScreen(screen: ScreenName): void {
    shown = screen;
    rememberScreen(owner, screen);
    for (const name of Object.keys(looks)) {
      const tab = document.getElementById(name);
      if (name !== screen) tab?.removeAttribute("aria-current");
      else {
        tab?.setAttribute("aria-current", "page");
        tab?.scrollIntoView({ block: "nearest", inline: "center" });
      }
    }
    main.className = looks[screen];
    main.scrollTop = 0;
    // `draw` returns false while a screen has no data yet, and the loading view fills the gap
    // until `loadScreen` ends.
    if (!screens[screen].draw()) page.draw(loading(), screen);
  }

  async function loadScreen(): Promise<void> {
    // Kept from before the wait, because another tab may be pressed meanwhile: an error of the
    // screen that was left is then dropped.
    const screen = shown;
    try {
      await screens[screen].refresh();
    } catch (error) {
      if (screen !== shown) return;
      // Known data stays on view and the error goes on to `guarded`. Without data the error takes
      // the whole screen, and its button runs `loadScreen` again.
      if (screens[screen].draw()) throw error;
      page.draw(
        html`<div class="empty" role="alert"><h2>Не удалось загрузить</h2><p>${messageOf(error)}</p><button class="primary" type="button" data-again>Попробовать снова</button></div>`,
        screen,
      );
    }
  }

  page.buttons({ again: loadScreen });
  for (const name of Object.keys(looks).filter(isScreen))
    document.getElementById(name)?.addEventListener("click", (event) => {
      event.preventDefault();
      void guarded(async () => {
        openScreen(name);
        await loadScreen();
      });
    });
  openScreen(shown);
  await guarded(loadScreen);
  return loadScreen;
}

startBeautyPage({ back: "/app#beauty", start });
