import { followAdultAge } from "../account/adult-age";
import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { loadStyle } from "../kit/load-style";
import { messageOf } from "../kit/records";

/**
 * The advertisement in the header, which shows another section every few seconds; and on the local review address the
 * bars of a phone above and below the app.
 */

const reviewOrigins = ["http://127.0.0.1:8769", "http://localhost:8769"];

const offers = [
  { name: "Rozo-vozide", route: "market" },
  { name: "Virbala", route: "vb" },
  { name: "Знакомства", route: "dating", isForAdults: true },
  { name: "Tovenza", route: "beauty" },
  { name: "Услуги", route: "market" },
  { name: "Бронирование", route: "bookings" },
];
const turnMs = 12_000;

export function openSection(app: App): object {
  if (reviewOrigins.includes(location.origin)) {
    document.documentElement.classList.add("demo-phone-reserve");
    loadStyle("demo-phone-reserve").catch(unheard);
  }
  const tile = document.querySelector<HTMLAnchorElement>(".demo-ad-window");
  if (!tile) return {};
  const life = createLifetime();
  let shown = 0;
  /** Whether the user is an adult. Undefined until the first offer that depends on it. */
  let isAdult: boolean | undefined;

  function showOffer(index: number): void {
    shown = index % offers.length;
    const offer = offers[shown];
    if (!tile || !offer) return;
    if (offer.isForAdults && !isAdult) {
      const isAsked = isAdult !== undefined;
      isAdult = false;
      showOffer(shown + 1);
      if (!isAsked) followAdultAge(app, life, hearAge);
      return;
    }
    tile.href = `/app#${offer.route}`;
    tile.title = `Реклама · демо: ${offer.name}`;
  }

  function hearAge(answer: boolean): void {
    isAdult = answer;
    if (!answer && offers[shown]?.isForAdults) showOffer(shown + 1);
  }

  tile.querySelector("small")?.replaceChildren("Акции");
  tile.querySelector("b")?.replaceChildren("Посмотреть");
  showOffer(0);
  setInterval(() => {
    // doesn't change while the user points at it
    if (!document.hidden && !tile.matches(":hover, :focus")) showOffer(shown + 1);
  }, turnMs);

  tile.addEventListener("click", (event) => {
    // lets the browser open a new tab
    if (event.ctrlKey || event.metaKey || event.shiftKey) return;
    event.preventDefault();
    app.press({ route: offers[shown]?.route ?? "" }).catch((error: unknown) => app.notice(messageOf(error)));
  });
  return {};
}
