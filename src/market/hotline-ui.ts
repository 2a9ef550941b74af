/*
 * Keeps one line on the market screen that shows either the advertisement whose turn it is or an
 * offer to place one. Everything goes through `drawBanner`: the timer, the pause button, a change
 * of page visibility and new placements all call it, and it works out the line afresh from the
 * clock and `rows`. While something is running, it sets one timer for the next possible change.
 * One lifetime owns the timer, listener, observer and element, and ends as soon as the banner
 * leaves the document.
 */
import type { App } from "../app/app";
import { openDialog } from "../kit/dialogs";
import { orElse } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { priceOf } from "../kit/money";
import { messageOf, recordsOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { hotlinePlacementAt, hotlinePolicy, isTime } from "./hotline-policy";

/** The hot line on the screen: the advertisement of the moment, or the offer to place one. */

const price = priceOf(hotlinePolicy.priceKopeks);

const line = html`<section class="hotline" aria-label="${hotlinePolicy.name}"><small>${hotlinePolicy.name}</small><button type="button"><b></b><span></span></button><button class="icon-only" type="button"></button></section>`;

export interface HotlineOptions {
  root: HTMLElement;
  /** The placements as the server sends them. */
  placements?: unknown;
  open?: (listingId: string) => void;
  /** Shows what a place costs. */
  offer?: () => void;
  clock?: () => number;
  document?: Document;
}

export interface HotlineBanner {
  dispose(): void;
  update(next: unknown): void;
}

export function mountHotline({
  root,
  placements = [],
  open,
  offer,
  clock = serverNow,
  document = root.ownerDocument,
}: HotlineOptions): HotlineBanner {
  const life = createLifetime();
  const banner = elementOf(line);
  // The order of the buttons in `line` matters here: the first is the line itself, the second the
  // pause.
  const [main, pause] = [...banner.querySelectorAll("button")] as [HTMLButtonElement, HTMLButtonElement];
  const [title, details] = [...main.children] as [HTMLElement, HTMLElement];
  let rows = recordsOf(placements);
  let isPaused = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function showLine(name: string, line: string, press?: () => void): void {
    title.textContent = name;
    details.textContent = line;
    // Assigning `onclick` replaces the handler of the previous advertisement, so a press opens
    // what is shown now.
    main.onclick = () => press?.();
  }

  /** Sets the timer for the next moment at which another advertisement may have its turn. */
  function planNext(now: number): void {
    const turns = rows
      .flatMap(({ startsAt, endsAt }) => [startsAt, endsAt])
      .filter((time) => isTime(time) && time > now);
    // Wakes at the end of the current slot or at a start or end that comes sooner. With 2300 ms of
    // a slot gone, 7700 remain; if a placement ends in 4000 ms, the timer takes 4000.
    const next = Math.min(
      hotlinePolicy.slotMs - (now % hotlinePolicy.slotMs),
      ...turns.map((time) => Number(time) - now),
    );
    timer = setTimeout(drawBanner, Math.max(1, next));
  }

  function drawBanner(): void {
    // Drawing can be set off by something other than the timer, so the old one is cleared first;
    // otherwise several chains of timers would run side by side.
    clearTimeout(timer);
    if (!banner.isConnected) life.end();
    if (life.ended) return;
    const now = clock();
    // True for placements that haven't begun as well, so the timer is already waiting for their
    // start.
    const isRunning = rows.some(({ endsAt }) => Number(endsAt) > now);
    const isStill = isPaused || document.hidden;
    // While paused or hidden the line holds the offer, not the last advertisement.
    const placement = isStill ? null : hotlinePlacementAt(rows, now);
    if (placement) {
      const { listingId, title: name = "", city, advertisingLabel } = placement;
      const shown = name || "Открыть объявление";
      // Empty parts are filtered out, so without a city the line has no stray dot. A missing
      // advertising label becomes «Реклама».
      showLine(shown, [city, advertisingLabel || "Реклама"].filter(Boolean).join(" · "), () => open?.(listingId));
    } else showLine("Разместиться в горящей строке", `${price} за 24 часа · оплата пока недоступна`, offer);
    pause.hidden = !isRunning;
    pause.textContent = isPaused ? "▶" : "Ⅱ";
    pause.dataset.icon = isPaused ? "play" : "pause";
    pause.ariaLabel = isPaused ? "Возобновить смену объявлений" : "Приостановить смену объявлений";
    // Without a timer the line rests until the pause button, the page's visibility or `update`
    // draws it again.
    if (isRunning && !isStill) planNext(now);
  }

  pause.onclick = () => {
    isPaused = !isPaused;
    drawBanner();
  };
  life.own(() => banner.remove());
  // Reads `timer` when the lifetime ends, so it stops the latest one and not the one that was set
  // at mounting.
  life.own(() => clearTimeout(timer));
  life.listen(document, "visibilitychange", drawBanner);
  // Must come before the first `drawBanner`, which ends the lifetime of a banner that isn't in the
  // document.
  root.append(banner);
  const changes = new MutationObserver(() => banner.isConnected || life.end());
  // Watches from the parent, so that the removal of `root` itself is noticed too, not only changes
  // inside it.
  changes.observe(root.parentElement ?? root, { childList: true, subtree: true });
  life.own(() => changes.disconnect());
  drawBanner();

  return {
    dispose: life.end,
    // An answer that comes after the banner is gone changes nothing on the screen: `drawBanner`
    // stops at the ended lifetime.
    update(next) {
      rows = recordsOf(next);
      drawBanner();
    },
  };
}

export function showHotlineTerms(): HTMLDialogElement {
  return openDialog(html`<dialog class="sheet" aria-label="${hotlinePolicy.name}"><h2>${hotlinePolicy.name}</h2>
    <p>${price} за 24 часа. Показ объявления — 10 секунд каждые 5 минут на открытой странице.</p>
    <p>В одной ротации не более ${hotlinePolicy.capacity} объявлений. Через сутки размещение прекращается; для продления нужна новая оплата. Автоматического списания нет.</p>
    <p>Число просмотров зависит от посещаемости. Оплата пока недоступна.</p>
    <form method="dialog"><button class="primary">Понятно</button></form></dialog>`);
}

/** Shows the hot line on the screen of the market. */
export async function openHotline({ api, press, notice }: App, root: HTMLElement, life: Lifetime): Promise<void> {
  const openListing = (listing: string) => press({ listing }).catch((error: unknown) => notice(messageOf(error)));
  const banner = mountHotline({ root, open: openListing, offer: showHotlineTerms });
  life.own(banner.dispose);
  // until there is an answer the line offers its place
  async function load(): Promise<void> {
    const placements = await api("listings/hotline").catch(orElse(null));
    // After a failed request the rows at hand stay, and the clock goes on choosing among them.
    if (placements) banner.update(placements);
  }
  // Registered before the first load, so that the event isn't missed while that request is still
  // under way.
  life.listen(window, "quilba-online", load);
  await load();
}
