import { followAdultAge } from "../account/adult-age";
import type { App } from "../app/app";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";

/** The offer in the header leads to one section after another. */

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
  const tile = document.querySelector<HTMLAnchorElement>(".demo-ad-window");
  if (!tile) return {};
  const life = createLifetime();
  let shown = 0;
  /** Nobody is asked for his age before it matters. */
  let isAdult: boolean | undefined;

  function show(index: number): void {
    shown = index % offers.length;
    const offer = offers[shown];
    if (!tile || !offer) return;
    if (offer.isForAdults && !isAdult) {
      const isAsked = isAdult !== undefined;
      isAdult = false;
      show(shown + 1);
      if (!isAsked) followAdultAge(app, life, hearAge);
      return;
    }
    tile.href = `/app#${offer.route}`;
    tile.title = `Реклама · демо: ${offer.name}`;
  }

  function hearAge(answer: boolean): void {
    isAdult = answer;
    if (!answer && offers[shown]?.isForAdults) show(shown + 1);
  }

  tile.querySelector("small")?.replaceChildren("Акции");
  tile.querySelector("b")?.replaceChildren("Посмотреть");
  show(0);
  setInterval(() => {
    // an offer that somebody looks at stays
    if (!document.hidden && !tile.matches(":hover, :focus")) show(shown + 1);
  }, turnMs);

  tile.addEventListener("click", (event) => {
    // a new tab is the browser's business
    if (event.ctrlKey || event.metaKey || event.shiftKey) return;
    event.preventDefault();
    app.press({ route: offers[shown]?.route ?? "" }).catch((error: unknown) => app.notice(messageOf(error)));
  });
  return {};
}
