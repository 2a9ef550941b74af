import type { App } from "../app/app";
import { orElse } from "../kit/faults";
import { fill, html } from "../kit/html";
import { awaitPhotos } from "../kit/late-photos";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { readListings } from "../model/listing";
import { mountChatPromotions, promotionOf } from "./chat-promotions";
import { createMarketPeek } from "./market-peek";

/** Offers above the chats: a card with the newest ones, and a strip of those nearby that can be switched on. */

/** Those of others: as many as the card can show before it asks for newer ones. */
const newest = "listings?limit=12&others=1";

const offers = html`<section id="chatPromotions" aria-label="Новые объявления" hidden></section>
  <button id="toggleMarketPeek" type="button" aria-controls="marketPeek"><span class="glyph">▱ </span>Предложения рядом · показать / скрыть</button>
  <div id="marketPeek" hidden></div>`;

async function openOffers(app: App, place: HTMLElement, life: Lifetime): Promise<void> {
  const owner = app.getOwner();
  if (!owner) return;
  fill(place, offers);
  awaitPhotos(place, life);
  const [element, toggle, strip] = [...place.children] as [HTMLElement, HTMLButtonElement, HTMLElement];
  const peek = createMarketPeek({ app, owner, strip, life });
  const showToggle = () => {
    toggle.ariaExpanded = String(!strip.hidden);
  };
  toggle.onclick = () => {
    void peek.toggle();
    showToggle();
  };
  void peek.renderMarketPeek();
  showToggle();

  const loadPromotions = async () => readListings(await app.api(newest, undefined, owner)).map(promotionOf);
  async function openListing(id: string): Promise<void> {
    await app.route("market");
    // another section or a form may have been opened while this one was loading
    if (app.state.route === "market" && !document.querySelector("dialog[open]")) await app.press({ listing: id });
  }
  const rows = await loadPromotions().catch(orElse([]));
  const card = mountChatPromotions({
    element,
    rows,
    current: () => !life.ended && app.getOwner() === owner,
    open: (_, id) => openListing(id).catch((error: unknown) => app.notice(messageOf(error))),
    load() {
      void peek.renderMarketPeek();
      return loadPromotions();
    },
  });
  life.own(card.dispose);
}

export function openSection(app: App): void {
  let place: HTMLElement | null = null;
  let life = createLifetime();

  /** The chat list is drawn anew when somebody comes back from another section: then the offers move to the new one. */
  function followChatList(): void {
    const now = app.main.querySelector<HTMLElement>(".inbox > .chat-offers");
    if (now === place) return;
    life.end();
    life = createLifetime();
    place = now;
    if (place) void openOffers(app, place, life);
  }
  new MutationObserver(followChatList).observe(app.main, { childList: true });
  followChatList();
}
