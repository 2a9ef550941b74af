import type { App } from "../app/app";
import { orElse } from "../kit/faults";
import { fill, html } from "../kit/html";
import { awaitPhotos } from "../kit/late-photos";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { readListings } from "../model/listing";
import { mountChatPromotions, promotionOf } from "./chat-promotions";
import { createMarketPeek } from "./market-peek";

/** What the market has above the chats: a card with the newest offers, and for who wants it a strip of those nearby. */

/** The card has shown each of them when it asks for newer ones. */
const newest = "listings?limit=12";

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

  const load = async () => readListings(await app.api(newest, undefined, owner)).map(promotionOf);
  async function open(id: string): Promise<void> {
    await app.route("market");
    // somebody may have gone on while it came
    if (app.state.route === "market") await app.press({ listing: id });
  }
  const rows = await load().catch(orElse([]));
  const card = mountChatPromotions({
    element,
    rows,
    current: () => !life.ended && app.getOwner() === owner,
    open: (_, id) => open(id).catch((error: unknown) => app.notice(messageOf(error))),
    load() {
      void peek.renderMarketPeek();
      return load();
    },
  });
  life.own(card.dispose);
}

export function openSection(app: App): void {
  let place: HTMLElement | null = null;
  let life = createLifetime();

  /** Whoever comes back to his chats from another section finds the list drawn anew. */
  function follow(): void {
    const now = app.main.querySelector<HTMLElement>(".inbox > .chat-offers");
    if (now === place) return;
    life.end();
    life = createLifetime();
    place = now;
    if (place) void openOffers(app, place, life);
  }
  new MutationObserver(follow).observe(app.main, { childList: true });
  follow();
}
